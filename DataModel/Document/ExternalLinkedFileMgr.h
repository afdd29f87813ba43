#pragma once
// Files outside a document's package that lose their use with its next save. They stay when it closes without one.
#include <map>
#include <mutex>
#include <set>
#include <string>

namespace Qv {
class Document;

class ExternalLinkedFileMgr {
public:
  bool registerFile(const Document*, const std::wstring& path);  // false: there is no such file, or it is registered
  bool unregisterFile(const Document*, const std::wstring& path);
  void deleteFiles(const Document*);  // and the folders that are empty then
  void forgetFiles(const Document*);

private:
  std::mutex m_mutex;
  std::map<const Document*, std::set<std::wstring>> m_files;
};
}
