#pragma once
// An exclusive lock on a folder, against other processes and other locks of this one. It ends with its process.
#include <boost/filesystem/path.hpp>
#include <chrono>
#include <sys/types.h>

namespace Qv {
class FolderLock {
public:
  // Tries for the given time at most, because the holder may be a stopped process. A symbolic link to a folder counts
  // as that folder. With eRefuse it counts as a missing one: that is for places where anybody may have put the link.
  enum ELinks { eFollow, eRefuse };
  FolderLock(const boost::filesystem::path& folder, std::chrono::milliseconds patience, ELinks = eFollow);
  ~FolderLock() { release(); }
  FolderLock(const FolderLock&) = delete;
  FolderLock& operator=(const FolderLock&) = delete;

  bool isHeld() const { return m_folder >= 0; }  // false also when the folder is missing or was removed meanwhile

private:
  void openFile(const boost::filesystem::path& folder);
  bool isTaken() const;
  void release();

  int m_folder;
  // On a network drive the lock of a folder counts for this machine only. There a byte of the file ".lock" beside the
  // folder is locked instead, and the folder's name decides which. The file stays, since it can't be deleted safely
  // without a lock.
  int m_file = -1;
  off_t m_byte = 0;
};
}
