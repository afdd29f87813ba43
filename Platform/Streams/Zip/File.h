#pragma once
// An open file, and the errors of the zip container.
#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <sys/stat.h>
#include <system_error>
#include <utility>

namespace Qv::Zip {
struct Error : std::runtime_error {
  using std::runtime_error::runtime_error;
};
[[noreturn]] void throwSystemError(const std::string& what);  // adds the reason that errno holds
// Whether a read has failed because the disk is gone, or because NFS has deleted a file that another machine has
// replaced.
bool isOfLostDisk(const std::system_error&);

class File {
public:
  explicit File(int descriptor = -1) : m_descriptor(descriptor) {}
  File(File&& other) noexcept : m_descriptor(std::exchange(other.m_descriptor, -1)) {}
  File& operator=(File&& other) noexcept {
    std::swap(m_descriptor, other.m_descriptor);
    return *this;
  }
  ~File();
  // These open regular files only. `info` is that of the opened file.
  static File openToRead(const std::string& path);
  static File openToRead(const std::string& path, struct stat& info);

  int descriptor() const { return m_descriptor; }
  explicit operator bool() const { return m_descriptor >= 0; }
  std::uint64_t size() const;
  bool isAt(const std::string& path) const;  // whether the file hasn't been replaced or deleted since it was opened
  bool isAt(const std::string& path, struct stat& info) const;       // `info` is that of this file
  void readAt(void* to, std::size_t count, std::uint64_t at) const;  // all of it, or throws
  void writeAt(const void* from, std::size_t count, std::uint64_t at) const;

private:
  int m_descriptor;
};

// Copies inside the kernel where the file system can do that.
void copyBytes(const File& from, std::uint64_t fromAt, const File& to, std::uint64_t toAt, std::uint64_t count);
}
