#pragma once
// A new file beside its target that takes the target's place when it is whole and on disk. A process killed at any
// moment leaves the old file or the new one.
#include "Platform/Streams/Zip/File.h"

#include <functional>
#include <string>
#include <sys/types.h>

namespace Qv::Zip {
class AsideFile {
public:
  explicit AsideFile(const std::string& target);
  ~AsideFile();  // nothing remains, unless the file has replaced the target
  AsideFile(const AsideFile&) = delete;
  AsideFile& operator=(const AsideFile&) = delete;

  // A new file, locked while the result is open: that tells others that its maker lives. None when the name is taken.
  static File createLocked(const std::string& path, mode_t mode = 0666);
  // One beside the target, whose name goes to `path`. What killed processes have left there is removed.
  static File createBeside(const std::string& target, bool exists, mode_t mode, std::string& path);
  static File lockIfFree(const std::string& path);  // none when somebody has it locked, and when there is no such file
  static bool isOne(const std::string& path);       // by its name
  // For a missing file that a process may have been replacing when it was killed (see NetworkDrive.h). Call the first
  // when there is no file of a name, and the second before you list the names in a folder.
  static bool putBack(const std::string& path);  // whether it is now there, or where NetworkDrive::refreshName() tells
  static void putBackAll(const std::string& folder);
  static void removeIfAbandoned(const std::string& path);
  static void removeAbandonedBeside(const std::string& target);  // the files that were to take its place

  File& file() { return m_file; }
  const std::string& path() const { return m_path; }  // of the target, behind a link
  const std::string& temporaryPath() const { return m_temporaryPath; }
  void flush();  // here a full disk may show first
  // The caller may have moved file() elsewhere by then, but must not have closed it. `before` runs under a lock that
  // all who replace this target share. It runs again when there was no target, and somebody has just made one.
  void replace(const std::function<void()>& before = {});
  void takeFreeName();  // in place of replace(): throws, with EEXIST, when anybody has made the target meanwhile

private:
  void flushName() const;

  std::string m_path, m_temporaryPath;
  bool m_bExisted = false;  // There was a file at m_path when this began.
  File m_file;
  int m_descriptor = -1;  // of the file, wherever it has been moved to
};
}
