#pragma once
// Files to delete after the next save of a document. An application that keeps files for it outside the package
// registers those that a change has made useless. They stay when the document is closed without a save, and when it
// gets another path, even its first one: the old package still needs them. A file that several documents have
// registered goes with the last of their saves. No undo brings it back: an application unregisters what an undo needs
// again, and keeps what an undo may need after a save in a blob. Files of blobs are not registered here:
// Blob/Impl/ExternalFiles.h finds out by itself which ones are useless.
//
// Free for all threads.
#include <map>
#include <mutex>
#include <set>
#include <string>

namespace Qv {
class Document;

class ExternalLinkedFileMgr {
public:
  static ExternalLinkedFileMgr* get();
  bool registerFile(const Document*, const std::wstring& path);  // false: there is no such file, or it is registered
  bool unregisterFile(const Document*, const std::wstring& path);
  // Also deletes their folders when these are empty then. A file that somebody has written to since it was registered
  // stays.
  void deleteFiles(const Document*);
  void forgetFiles(const Document*);  // they stay

private:
  std::mutex m_mutex;
  std::map<const Document*, std::set<std::wstring>> m_files;
};
}
