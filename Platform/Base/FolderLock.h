#pragma once
// An exclusive lock on a folder. It keeps out other processes and other FolderLocks of this process. When a process
// ends, its locks end, too.
#include <boost/filesystem/path.hpp>
#include <chrono>
#include <sys/types.h>

namespace Qv {
class FolderLock {
public:
  // Tries for the given time at most, because the holder of the lock may be a stopped process. eFollow locks the folder
  // to which a symbolic link leads. eRefuse treats a link like a missing folder; use it where anybody may have put the
  // link.
  enum ELinks { eFollow, eRefuse };
  FolderLock(const boost::filesystem::path& folder, std::chrono::milliseconds patience, ELinks = eFollow);
  ~FolderLock() { release(); }
  FolderLock(const FolderLock&) = delete;
  FolderLock& operator=(const FolderLock&) = delete;

  bool isHeld() const { return m_folder >= 0; }  // false also when the folder is missing or has been removed meanwhile

private:
  void openFile(const boost::filesystem::path& folder);
  bool isTaken() const;
  void release();

  int m_folder;
  // On a network drive, a lock on the folder itself would count for this machine only. There a byte of the file ".lock"
  // beside the folder is locked instead, and the folder's name decides which byte. The file is never deleted, since
  // that isn't safe without a lock.
  int m_file = -1;
  off_t m_byte = 0;
};
}
