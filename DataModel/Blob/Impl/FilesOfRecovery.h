#pragma once
// The external files of a document that is opened from a recovery copy. The next backup, a save or the close of another
// document may delete that copy at any time, so the document gets links to them, or plain copies where no link can be
// made. They lie in a folder of their own among the copies, which is locked like a context folder there: when the
// process was killed, the next clean-up deletes it.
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

  const std::wstring& base() const { return m_base; }  // The records are relative to it.

private:
  const std::wstring m_folder, m_base;
  std::unique_ptr<FolderLock> m_pLock;
};
}
