#pragma once
// A new folder that goes with all it holds.
#include <filesystem>
#include <string>
#include <unistd.h>

class TemporaryFolder {
public:
  TemporaryFolder() {
    // In memory where there is such a folder: flushing a busy disk can take minutes.
    const std::filesystem::path memory = "/dev/shm";
    const auto parent = ::access(memory.c_str(), W_OK) == 0 ? memory : std::filesystem::temp_directory_path();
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
