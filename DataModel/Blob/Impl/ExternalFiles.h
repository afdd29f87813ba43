#pragma once
// The external files of a package that is going to be saved. The package file that is on disk keeps its own until it
// has been replaced: a file that would overwrite one waits beside it, and takes its place at the commit.
// A process that is killed between the two leaves the new package with the old file, and the new bytes in "NAME%new".
// No open takes them: nothing in a record tells them from those of a save that was killed before its package was whole.
//
// Documents whose names differ only in the extension share one folder of blobs, and the names of two assets and their
// parts can add up to the same file name. A file whose place belongs to another record therefore gets a number.
// Free for all threads.
#include "DataModel/Blob/Impl/ExternalRecord.h"

#include <map>
#include <memory>
#include <mutex>
#include <set>

namespace Qv {
class TemporaryFile;

class ExternalFiles {
public:
  using Places = std::set<std::wstring>;  // Full paths.

  // The document is the one whose own package is saved; a copy or a backup has none.
  explicit ExternalFiles(const Document* document = nullptr);
  ~ExternalFiles();  // Deletes the files that still wait.
  ExternalFiles(const ExternalFiles&) = delete;
  ExternalFiles& operator=(const ExternalFiles&) = delete;

  // Answers the wanted record, or one with a number where that place is taken.
  ExternalRecord reserve(const ExternalRecord& wanted, const std::wstring& base);
  // Whether a part may write over the file of its own record: no other package beside the base names that file.
  bool mayReplace(const ExternalRecord&, const std::wstring& base);
  bool store(const std::wstring& source, const ExternalRecord&, const std::wstring& base);
  bool store(const ExternalCopy&, Status&);
  // The file that holds the record's newest bytes; empty when there is none.
  std::wstring file(const ExternalRecord&, const std::wstring& base) const;

  // A base in a temporary folder, which goes with this object.
  std::wstring temporaryBase();

  void startSave();  // Other programs may have written files since the folder was last looked at.
  void commit(const std::wstring& base, Status&);  // Called when the package has replaced the file at the base.

  // What the other packages name that share the base's folder of blobs.
  static Places placesOfNeighbours(const std::wstring& base);

private:
  struct Survey {
    std::wstring base;
    Places ofOthers;
    Places ofOwnFile;
  };
  const Survey& survey(const std::wstring& base);

  const Document* const m_pDocument;
  mutable std::mutex m_mutex;
  Survey m_survey;
  Places m_reserved;                                  // Since the last commit.
  std::map<std::wstring, std::wstring> m_waitingFor;  // The place of each waiting file, with its base.
  std::unique_ptr<TemporaryFile> m_pTemporaryFolder;
};
}
