#pragma once
// The external files of packages that are going to be saved. No file that a package on disk names is ever written over:
// new bytes get a file of their own, and the record in the new package names that one. So whatever ends a save, each
// package has the files that it was saved with.
//
//   DOCUMENT.Blobs/ASSET-PART.png        a file; "ASSET-PART (2).png" where that name is taken
//   DOCUMENT.Blobs/ASSET-PART.png%wip    its mark, an empty file: the save that is coming gives the file its use, or
//                                        takes it away
//
// After the save a marked file goes unless a package in the folder names it: documents whose names differ only in the
// extension share a folder of blobs, and copies that users make by hand name the files of the original. The process
// that saves has its marks locked. Those of one that was killed are found by the next save, which does the same with
// them.
//
// Free for all threads.
#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "Platform/Streams/Zip/File.h"

#include <map>
#include <mutex>
#include <set>

namespace Qv {
class ExternalFiles {
public:
  ExternalFiles() = default;
  ~ExternalFiles();  // Deletes the files that no saved package has got.
  ExternalFiles(const ExternalFiles&) = delete;
  ExternalFiles& operator=(const ExternalFiles&) = delete;

  // Takes a free place for the bytes of a record, the wanted one if it can, and answers the record that names it.
  ExternalRecord reserve(const ExternalRecord& wanted, const std::wstring& base);
  bool store(const std::wstring& source, const ExternalRecord& reserved, const std::wstring& base);
  bool store(const ExternalCopy&, Status&);

  // The package that is going to be saved doesn't name the file any more. One that no saved package has got goes at
  // once.
  void release(const ExternalRecord&, const std::wstring& base);
  bool releaseUnsaved(const ExternalRecord&, const std::wstring& base);  // False: a saved package may have it.
  // The package at the base is going to be replaced by that of another document.
  void releaseAllOf(const std::wstring& base);

  void commit(const std::wstring& base);  // Called when the package has replaced the file at the base.

private:
  struct Marked {
    std::wstring base;
    Zip::File mark;  // None when somebody else has marked the file, or when no mark could be made.
    bool isNew = false;
  };
  using MarkedFiles = std::map<std::wstring, Marked>;  // By place, the full path.
  static void deleteUnused(const MarkedFiles&, const std::wstring& base);
  static MarkedFiles leftByKilledProcesses(const std::wstring& base);

  std::mutex m_mutex;
  MarkedFiles m_marked;
};
}
