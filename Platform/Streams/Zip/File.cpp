/*
 * Opens regular files and reads, writes and copies bytes at given offsets, with failed system
 * calls turned into exceptions. Offsets are passed with each call, so the descriptor's own
 * position is neither used nor moved. Reads and writes loop until the whole count is done, and
 * copying falls back on them where the kernel's own copy stops. The exceptions take their reason
 * from errno, so nothing that changes it may come between a failed call and the throw.
 */
#include "Platform/Streams/Zip/File.h"

#include "Platform/Base/NetworkDrive.h"
#include "Platform/Streams/Zip/AsideFile.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <system_error>
#include <unistd.h>
#include <vector>

namespace Qv::Zip {
void throwSystemError(const std::string& what) { throw std::system_error(errno, std::generic_category(), what); }

// Compares only the number, not the category of the error. A full disk (ENOSPC) gives false.
bool isOfLostDisk(const std::system_error& error) {
  constexpr int reasons[] = {EIO, ENXIO, ENODEV, ENOTCONN, ESTALE};
  return std::ranges::count(reasons, error.code().value()) > 0;
}

File::~File() {
  if (m_descriptor >= 0) ::close(m_descriptor);
}

File File::openToRead(const std::string& path) {
  struct stat info;
  return openToRead(path, info);
}

File File::openToRead(const std::string& path, struct stat& info) {
  // Without O_NONBLOCK, opening a named pipe would wait for a writer, before the check below can
  // refuse it.
  constexpr int flags = O_RDONLY | O_CLOEXEC | O_NONBLOCK;
  File file(NetworkDrive::open(path, flags));
  if (!file && errno == ENOENT && AsideFile::putBack(path))
    file = File(NetworkDrive::open(NetworkDrive::refreshName(path), flags));
  if (!file || ::fstat(file.descriptor(), &info)) throwSystemError("Opening failed");
  if (!S_ISREG(info.st_mode)) throw Error("It is no file");
  return file;
}

std::uint64_t File::size() const {
  struct stat info;
  if (::fstat(m_descriptor, &info)) throwSystemError("Opening failed");
  return static_cast<std::uint64_t>(info.st_size);
}

bool File::isAt(const std::string& path) const {
  struct stat info;
  return isAt(path, info);
}

bool File::isAt(const std::string& path, struct stat& info) const {
  struct stat there;
  // Inode numbers are unique only within one device, so both must match. `info` describes the open
  // file even when another one is at the path; lockForReplace() reads its number of links.
  return ::fstat(m_descriptor, &info) == 0 && ::stat(NetworkDrive::refreshName(path).c_str(), &there) == 0 &&
         info.st_dev == there.st_dev && info.st_ino == there.st_ino;
}

void File::readAt(void* to, std::size_t count, std::uint64_t at) const {
  int tries = 0;
  for (char* next = static_cast<char*>(to); count;) {
    // May return less than asked: if 60 of 100 bytes come, the next round asks for 40, starting 60
    // further on.
    const ssize_t done = ::pread(m_descriptor, next, count, static_cast<off_t>(at));
    if (done < 0 && (errno == EINTR || NetworkDrive::mayWorkSoon(m_descriptor, tries))) continue;
    if (done < 0) throwSystemError("Reading failed");
    // Zero means the end of the file while bytes are still wanted; another round would get no
    // further.
    if (done == 0) throw Error("The file is truncated");
    next += done;
    count -= static_cast<std::size_t>(done);
    at += static_cast<std::uint64_t>(done);
  }
}

void File::writeAt(const void* from, std::size_t count, std::uint64_t at) const {
  for (const char* next = static_cast<const char*>(from); count;) {
    const ssize_t done = ::pwrite(m_descriptor, next, count, static_cast<off_t>(at));
    if (done < 0 && errno == EINTR) continue;
    if (done < 0) throwSystemError("Writing failed");
    next += done;
    count -= static_cast<std::size_t>(done);
    at += static_cast<std::uint64_t>(done);
  }
}

void copyBytes(const File& from, std::uint64_t fromAt, const File& to, std::uint64_t toAt, std::uint64_t count) {
  auto source = static_cast<off_t>(fromAt), target = static_cast<off_t>(toAt);
  while (count) {
    // The call moves both offsets forward itself, so only the count is lowered here, and the loop
    // below goes on exactly where this one stops.
    const ssize_t done = ::copy_file_range(from.descriptor(), &source, to.descriptor(), &target, count, 0);
    if (done < 0 && errno == EINTR) continue;
    // The kernel can't copy between some file systems. The loop below can, and it also finds the reason of any other
    // failure.
    if (done <= 0) break;
    count -= static_cast<std::uint64_t>(done);
  }
  // Holds at most 1 MiB, and nothing when the kernel has copied everything. If the source ended
  // early, readAt() throws.
  std::vector<char> buffer(std::min<std::uint64_t>(count, 1 << 20));
  while (count) {
    const std::size_t size = std::min<std::uint64_t>(count, buffer.size());
    from.readAt(buffer.data(), size, static_cast<std::uint64_t>(source));
    to.writeAt(buffer.data(), size, static_cast<std::uint64_t>(target));
    source += static_cast<off_t>(size);
    target += static_cast<off_t>(size);
    count -= size;
  }
}
}
