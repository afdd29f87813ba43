#pragma once
// The external files of a document that was opened from a recovery copy. The next backup, a save, or the close of
// another document may delete that copy's files at any time. So the document gets hard links to them, or plain copies
// where no link can be made. These lie in a folder of their own in the recovery folder. The folder is locked like a
// context folder, and if the process is killed, the next clean-up deletes it.
#include <memory>
#include <string>
#include <vector>

namespace Qv {
class ExternalRecord;
class FolderLock;

class FilesOfRecovery {
public:
  FilesOfRecovery(const std::vector<ExternalRecord>&, const std::wstring& copy);
  ~FilesOfRecovery();
  FilesOfRecovery(const FilesOfRecovery&) = delete;
  FilesOfRecovery& operator=(const FilesOfRecovery&) = delete;

  const std::wstring& base() const { return m_base; }  // the records of the document are relative to this path

private:
  const std::wstring m_folder, m_base;
  std::unique_ptr<FolderLock> m_pLock;
};
}
