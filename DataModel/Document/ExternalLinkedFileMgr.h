#pragma once
// Deletes files after the next save of a document. If an application keeps files outside the package, it can register
// those that the document no longer needs.
//
// The files stay if the document is closed without a save. They also stay if the document gets another path, even its
// first one, since the old package still needs them. If several documents have registered a file, it is deleted after
// the last of their saves. No undo brings a file back. So unregister files that an undo needs again. Data that an undo
// may need after a save belongs in a blob.
//
// Don't register the files of blobs. Blob/Impl/ExternalFiles.h finds out by itself which ones are no longer needed.
//
// Any thread may use this class.
#include <map>
#include <mutex>
#include <set>
#include <string>

namespace Qv {
class Document;

class ExternalLinkedFileMgr {
public:
  static ExternalLinkedFileMgr* get();
  // False when there is no such file, or it is registered already.
  bool registerFile(const Document*, const std::wstring& path);
  bool unregisterFile(const Document*, const std::wstring& path);
  // Also deletes the folders of the files if they become empty. If somebody has written into a file since it was
  // registered, it stays.
  void deleteFiles(const Document*);
  void forgetFiles(const Document*);  // the files stay

private:
  std::mutex m_mutex;
  std::map<const Document*, std::set<std::wstring>> m_files;
};
}
