#include "Platform/Streams/Zip/AsideFile.h"
#include <fcntl.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <atomic>
#include <cerrno>
#include <charconv>
#include <filesystem>

namespace Qv::Zip {
namespace {
namespace fs = std::filesystem;

// Temporary files are called NAME.PROCESS-NUMBER.tmp; a name may have 255 bytes.
std::string temporaryPrefix(const fs::path& target) { return target.filename().string().substr(0, 220) + "."; }

// Nobody writes it any more: its process is gone, and no process of another machine or container holds its lock.
bool isAbandoned(const fs::path& path, const std::string& prefix) {
  const std::string name = path.filename().string();
  if (!name.starts_with(prefix) || !name.ends_with(".tmp")) return false;
  pid_t process = 0;
  const auto [end, error] = std::from_chars(name.data() + prefix.size(), name.data() + name.size(), process);
  if (error != std::errc{} || *end != '-' || process <= 0) return false;
  if (::kill(process, 0) == 0 || errno != ESRCH) return false;
  const File file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOFOLLOW));
  return file && ::flock(file.descriptor(), LOCK_EX | LOCK_NB) == 0;
}

void removeAbandoned(const fs::path& target) {
  std::error_code error;
  const std::string prefix = temporaryPrefix(target);
  for (fs::directory_iterator i(target.parent_path(), error), end; !error && i != end; i.increment(error)) {
    if (isAbandoned(i->path(), prefix)) ::unlink(i->path().c_str());
  }
}

}

AsideFile::AsideFile(const std::string& path) {
  std::error_code none;
  fs::path target = fs::canonical(path, none);  // of a link the file behind it is replaced
  if (none) target = fs::absolute(path);
  m_path = target.string();
  struct stat old;
  const bool exists = ::stat(m_path.c_str(), &old) == 0;
  if (exists && !S_ISREG(old.st_mode)) throw Error("It is no file");
  removeAbandoned(target);

  static std::atomic<unsigned> number = 0;
  const fs::path stem = target.parent_path() / (temporaryPrefix(target) + std::to_string(::getpid()) + "-");
  do {
    m_temporaryPath = stem.string() + std::to_string(++number) + ".tmp";
    m_file = File(::open(m_temporaryPath.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
  } while (!m_file && errno == EEXIST);
  if (!m_file) throwSystemError("Creating a file failed");
  ::flock(m_file.descriptor(), LOCK_EX | LOCK_NB);
  if (exists && ::fchmod(m_file.descriptor(), old.st_mode & 07777)) {
    ::unlink(m_temporaryPath.c_str());
    throwSystemError("Creating a file failed");
  }
}

AsideFile::~AsideFile() {
  if (!m_temporaryPath.empty()) ::unlink(m_temporaryPath.c_str());
}

void AsideFile::flush() {
  if (::fsync(m_file.descriptor())) throwSystemError("Writing to disk failed");
}

void AsideFile::replace() {
  if (::rename(m_temporaryPath.c_str(), m_path.c_str())) throwSystemError("Replacing the file failed");
  m_temporaryPath.clear();
  // The new name has to reach the disk too. The file is in place already: a failure here changes nothing.
  const File folder(::open(fs::path(m_path).parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (folder) ::fsync(folder.descriptor());
}
}
