/*
 * Loads, unpacks, moves and extracts the bytes of a part, which lie either in an entry of an open
 * file or in a block in memory. An entry stays packed until bytes() unpacks it. detached() and
 * spooled() put the bytes elsewhere so that their old place can be given up, and return the
 * content as it is when that fails. bytes() throws on damage, while ofFile() and extractTo() turn
 * exceptions into an empty or false result.
 */
#include "Platform/Streams/ZipContent.h"

#include "Platform/Base/NetworkDrive.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/Zip/Extract.h"
#include "Platform/Streams/Zip/Reader.h"
#include "Platform/Streams/Zip/Spool.h"
#include "Platform/Streams/ZipBlock.h"

#include <cstdio>
#include <filesystem>
#include <new>
#include <system_error>

namespace Qv {
namespace {
constexpr unsigned long long smallPart = 1 << 15, largePart = 1ull << 30;

// Throws when a large part needs more memory than is free. Otherwise the system would hand it out, and end the process
// when it is used. A fixed limit can't tell a zip bomb, since some honest parts unpack to a thousand times their size.
void checkMemory(unsigned long long size) {
  if (size < largePart) return;
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> info(std::fopen("/proc/meminfo", "re"), std::fclose);
  char line[128];
  unsigned long long kilobytes = 0;
  while (info && std::fgets(line, sizeof line, info.get())) {
    // The system counts in units of 1024 bytes, so a part of 3 GiB is compared as 3145728. If the
    // file can't be opened or lacks this line, the size passes unchecked.
    if (std::sscanf(line, "MemAvailable: %llu", &kilobytes) == 1 && size / 1024 > kilobytes) throw std::bad_alloc();
  }
}
}

ZipContent ZipContent::ofEntry(std::shared_ptr<const Zip::Reader> file, const Zip::Entry& entry) {
  ZipContent content;
  content.file = std::move(file);
  // This is a bare pointer, so `file` has to keep the owner of the entry alive.
  content.entry = &entry;
  content.size = entry.size;
  return content;
}

std::optional<ZipContent> ZipContent::ofFile(const std::wstring& path, const std::function<bool()>& stop) {
  try {
    const Zip::File file = Zip::File::openToRead(ToHString(path));
    ZipContent content;
    content.size = file.size();
    // A file of 32768 bytes still goes into a block, and one more byte sends it to the spool. Only
    // this path asks `stop`.
    if (content.size > smallPart) return Zip::spoolFile(file, stop);
    content.block = std::make_shared<ZipBlock>(content.size);
    file.readAt(content.block->bytes(), content.size, 0);
    return content;
  } catch (const std::exception&) {
    return std::nullopt;
  }
}

ZipContent ZipContent::detached() const {
  try {
    if (file && file->isSpool()) return *this;
    if (file && size > smallPart) return Zip::spoolEntry(*file, *entry);
    // For bytes in memory this shares the block, and a small entry is unpacked, so the result no
    // longer refers to the package.
    return {nullptr, nullptr, bytes(), size, failure};
  } catch (const std::exception&) {
    return *this;  // it is better to keep the package file than to lose the bytes
  }
}

ZipContent ZipContent::spooled() const {
  if (file || !block || failure) return *this;
  try {
    return Zip::spoolBytes(block->bytes(), size);
  } catch (const std::exception&) {
    return *this;
  }
}

bool ZipContent::extractTo(const std::wstring& path) const {
  std::error_code error;
  std::filesystem::path target = ToHString(path);
  // A link stays a link, because the file it points to is replaced. When that can't be resolved,
  // the path comes back empty and the next line gives up.
  if (std::filesystem::is_symlink(target, error)) target = std::filesystem::canonical(target, error);
  if (target.empty()) return false;
  const std::filesystem::path aside = target.parent_path() / HStringfromUuid(UuidGenerator::generateRandomUuid());
  try {
    Zip::extractToNewFile(*this, aside);
    if (!NetworkDrive::replace(aside, target)) Zip::throwSystemError("Replacing a file failed");
    return true;
  } catch (const std::exception&) {
    std::filesystem::remove(aside, error);
    return false;
  }
}

// Compares the place of the bytes, not their values: two blocks with equal bytes count as
// different.
bool ZipContent::sameAs(const ZipContent& other) const {
  if (file || other.file) return file == other.file && entry == other.entry;
  return block == other.block && size == other.size;
}

bool ZipContent::isLost() const {
  if (!file || !file->changedByOthers()) return false;
  try {
    checkMemory(size);
    // The unpacked bytes are dropped at once, since it only matters whether reading them throws.
    file->read(*entry, ZipBlock(size).bytes());
    return false;
  } catch (const Zip::Error&) {
    return true;
  } catch (const std::system_error& error) {
    return Zip::isOfLostDisk(error);
  } catch (const std::exception&) {
    return false;  // there was no memory, which doesn't mean that the bytes are damaged
  }
}

std::shared_ptr<ZipBlock> ZipContent::bytes() const {
  if (!file || block) return block;
  try {
    checkMemory(size);
    // The result isn't stored in this content, so a further call unpacks the entry again.
    auto unpacked = std::make_shared<ZipBlock>(size);
    file->read(*entry, unpacked->bytes());
    return unpacked;
  } catch (const std::exception& error) {
    throwCorrupt(error.what());
  }
}
}
