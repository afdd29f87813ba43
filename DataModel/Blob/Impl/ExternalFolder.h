#pragma once
// The lock of a folder of external files. While somebody needs files there, he holds the folder, together with others.
// Files may be deleted only by somebody who holds the folder alone. The lock works between processes and within one. It
// ends when its holder is destroyed or its process ends.
//
// Technically it is a lock on the file ".lock" in the folder. That file stays as long as the folder: users who may only
// read the folder can lock the file, but not create it.
#include "Platform/Streams/Zip/File.h"

#include <chrono>
#include <string>

namespace Qv {
class ExternalFolder {
public:
  using Time = std::chrono::steady_clock::time_point;
  static Time endOfPatience();  // the usual time limit for a wait: some seconds from now
  // Waits while somebody else holds the folder alone.
  explicit ExternalFolder(const std::wstring& path, Time end = endOfPatience());
  // False when the folder is missing or was replaced, when its lock file can't be made, or when the wait took too long.
  bool isHeld() const;

  // Doesn't wait: false when others hold the folder. Always false on a file system without locks.
  bool takeAlone();
  void shareAgain();
  bool removeIfEmpty();  // Call this after takeAlone(). If it returns true, the folder is deleted, and no longer held.

private:
  enum EByte { eFolder, eTurn };  // the bytes of the lock file that are locked
  bool lock(short kind, EByte = eFolder) const;

  const std::string m_path;
  Zip::File m_lock;
};
}
