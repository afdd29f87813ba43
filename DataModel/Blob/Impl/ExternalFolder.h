#pragma once
// A folder of external files. Whoever needs a file in it holds the folder, together with others. Only one who holds it
// alone may delete something there. The lock counts between processes and within one, and ends with its holder.
//
// The lock is that of the file ".lock" in the folder. It stays while the folder does, since those who may only read
// the folder can lock it but not make it.
#include "Platform/Streams/Zip/File.h"

#include <chrono>
#include <string>

namespace Qv {
class ExternalFolder {
public:
  using Time = std::chrono::steady_clock::time_point;
  static Time endOfPatience();                                                    // some seconds from now
  explicit ExternalFolder(const std::wstring& path, Time end = endOfPatience());  // waits when somebody has it alone
  // False when the folder is missing or was replaced, when its lock can't be made, or when somebody else kept it for
  // too long.
  bool isHeld() const;

  // False, at once, when others hold it. On a file system without locks nobody ever has it alone.
  bool takeAlone();
  void shareAgain();
  bool removeIfEmpty();  // after takeAlone(); true: the folder isn't held any more

private:
  enum EByte { eFolder, eTurn };  // of the file
  bool lock(short kind, EByte = eFolder) const;

  const std::string m_path;
  Zip::File m_lock;
};
}
