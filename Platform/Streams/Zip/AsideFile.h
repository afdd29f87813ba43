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
  ~AsideFile();  // removes the new file, unless it has replaced the target
  AsideFile(const AsideFile&) = delete;
  AsideFile& operator=(const AsideFile&) = delete;

  // Makes a new file. It stays locked while the result is open, which tells others that its maker lives. The result is
  // empty when the name is taken.
  static File createLocked(const std::string& path, mode_t mode = 0666);
  // Makes a new file beside the target, and puts its name into `path`. Files that killed processes have left there are
  // removed.
  static File createBeside(const std::string& target, bool exists, mode_t mode, std::string& path);
  static File lockIfFree(const std::string& path);  // empty when somebody has locked the file, or there is none
  static bool isOne(const std::string& path);       // whether the path has the name of such a file
  // When a process is killed while it replaces a file, the file may be missing (see NetworkDrive.h). These functions
  // bring such files back. Call putBack() when there is no file at a path, and putBackAll() before you list the names
  // in a folder. putBack() returns whether the file is there now, or at the path that NetworkDrive::refreshName()
  // gives.
  static bool putBack(const std::string& path);
  static void putBackAll(const std::string& folder);
  static void removeIfAbandoned(const std::string& path);
  // Removes files that killed processes have left beside the target.
  static void removeAbandonedBeside(const std::string& target);

  File& file() { return m_file; }
  // The path of the target; if the target is a link, the path of the file to which it leads.
  const std::string& path() const { return m_path; }
  const std::string& temporaryPath() const { return m_temporaryPath; }
  void flush();  // when the disk is full, this may be the first call that fails
  // Puts the new file in the place of the target. The caller may have moved file() elsewhere before, but must not have
  // closed it. `before` runs under a lock that everybody takes who replaces this target. It runs a second time when
  // there was no target and somebody else has just made one.
  void replace(const std::function<void()>& before = {});
  void takeFreeName();  // used in place of replace(); throws EEXIST when somebody else has made the target meanwhile

private:
  void flushName() const;

  std::string m_path, m_temporaryPath;
  bool m_bExisted = false;  // whether there was a file at m_path when this object was made
  File m_file;
  int m_descriptor = -1;  // the descriptor of the new file, also when the file() object has been moved elsewhere
};
}
