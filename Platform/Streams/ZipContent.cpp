#include "Platform/Streams/ZipContent.h"

#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/Zip/Reader.h"
#include "Platform/Streams/ZipBlock.h"

#include <cstdio>
#include <new>

namespace Qv {
namespace {
constexpr unsigned long long largePart = 1ull << 30;

// Some parts honestly unpack to a thousand times their size, so no fixed limit tells a bomb. The system would hand out
// more memory than it has, and end the process when it is used.
void checkMemory(unsigned long long size) {
  if (size < largePart) return;
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> info(std::fopen("/proc/meminfo", "re"), std::fclose);
  char line[128];
  unsigned long long kilobytes = 0;
  while (info && std::fgets(line, sizeof line, info.get())) {
    if (std::sscanf(line, "MemAvailable: %llu", &kilobytes) == 1 && size / 1024 > kilobytes) throw std::bad_alloc();
  }
}
}

ZipContent ZipContent::ofEntry(std::shared_ptr<const Zip::Reader> file, const Zip::Entry& entry) {
  ZipContent content;
  content.file = std::move(file);
  content.entry = &entry;
  content.size = entry.size;
  return content;
}

bool ZipContent::sameAs(const ZipContent& other) const {
  if (file || other.file) return file == other.file && entry == other.entry;
  return block == other.block && size == other.size;
}

std::shared_ptr<ZipBlock> ZipContent::bytes() const {
  if (!file || block) return block;
  try {
    checkMemory(size);
    auto unpacked = std::make_shared<ZipBlock>(size);
    file->read(*entry, unpacked->bytes());
    return unpacked;
  } catch (const std::exception& error) {
    throwCorrupt(error.what());
  }
}
}
