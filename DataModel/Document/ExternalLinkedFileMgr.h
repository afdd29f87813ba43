#pragma once
// Files that an application keeps for a document outside its package, and that lose their use with a change. Once it
// has registered one, that goes with the next save of the document, or with the last one where several have registered
// it. It stays when the document is closed without a save, or saved elsewhere. The library knows the files of blobs by
// itself (Blob/Impl/ExternalFiles.h); nobody registers these.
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
  // Also the folders that are empty then. A file that somebody has written since it was registered stays.
  void deleteFiles(const Document*);
  void forgetFiles(const Document*);

private:
  std::mutex m_mutex;
  std::map<const Document*, std::set<std::wstring>> m_files;
};
}
