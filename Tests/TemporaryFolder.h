#pragma once
// A new folder that goes with all it holds.
#include <filesystem>
#include <string>
#include <unistd.h>

class TemporaryFolder {
public:
  // In memory where there is such a folder: flushing a busy disk can take minutes.
  TemporaryFolder()
      : TemporaryFolder(::access("/dev/shm", W_OK) == 0 ? "/dev/shm" : std::filesystem::temp_directory_path()) {}
  explicit TemporaryFolder(const std::filesystem::path& parent) {
    std::string pattern = (parent / "qvtests-XXXXXX").string();
    m_path = ::mkdtemp(pattern.data());
  }
  ~TemporaryFolder() { std::filesystem::remove_all(m_path); }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  const std::filesystem::path& path() const { return m_path; }
  long files() const { return std::distance(std::filesystem::directory_iterator(m_path), {}); }

private:
  std::filesystem::path m_path;
};
