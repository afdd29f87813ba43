#pragma once
// A new folder. It is deleted with all it holds when the object ends.
#include <cstdlib>
#include <filesystem>
#include <string>
#include <unistd.h>

class TemporaryFolder {
public:
  TemporaryFolder() : TemporaryFolder(place()) {}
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
  // The folder lies in memory if the system has such a place, since flushing a busy disk can take minutes. All folders
  // lie in the first one of main() and go with it, even those of programs that a test starts and kills.
  static std::filesystem::path place() {
    if (const char* const first = std::getenv("QV_TEMPORARY_FOLDERS")) return first;
    return ::access("/dev/shm", W_OK) == 0 ? "/dev/shm" : std::filesystem::temp_directory_path();
  }

  std::filesystem::path m_path;
};

// Puts the program into a working folder that somebody has deleted. Absolute paths must work all the same.
class DeletedWorkingFolder {
public:
  DeletedWorkingFolder() { std::filesystem::current_path(TemporaryFolder().path()); }
  ~DeletedWorkingFolder() { std::filesystem::current_path(m_former); }
  DeletedWorkingFolder(const DeletedWorkingFolder&) = delete;
  DeletedWorkingFolder& operator=(const DeletedWorkingFolder&) = delete;

private:
  const std::filesystem::path m_former = std::filesystem::current_path();
};
