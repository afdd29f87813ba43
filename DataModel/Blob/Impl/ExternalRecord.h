#pragma once
// The package's record of an external blob part: it tells the place of the external file. The place is relative to the
// folder of a document file, the base of the record.
//
//   record = place wstr ("DOCUMENT.Blobs/ASSET-PART"), path that the file was stored from wstr
//            in documents of version 3 or lower: the same as two lines of text
#include "DataModel/Blob/Impl/HeldFile.h"

#include <optional>
#include <string>
#include <vector>

namespace Qv {
class Document;
class Status;
class ZipFolder;
class ZipPart;

class ExternalRecord {
public:
  ExternalRecord(const std::wstring& base, const std::wstring& assetName, const std::wstring& partName,
                 std::wstring sourcePath);
  // Empty when the part is null or damaged, or names no valid place.
  static std::optional<ExternalRecord> read(const ZipPart*);
  static std::vector<ExternalRecord> allIn(const ZipFolder&);  // the records in the folder and in all folders below it
  ZipPart* write(ZipFolder&, const std::wstring& name) const;

  // The base for new records of the document: the file to which its path leads. Without a path, a file in the temporary
  // folder.
  static std::wstring baseOf(const Document*);
  // The base of a record that the document has read from its file. FilesOfCopy.h and FilesOfRecovery.h explain why
  // copies have another one.
  std::wstring storedBaseOf(const Document*) const;
  // Copies the closed document file `base` together with its external files, which get names for the copy. There must
  // be no file at the path `copy`. The external files are copied first, so the copy is complete as soon as it appears.
  static bool copyWithFiles(const std::wstring& base, const std::wstring& copy);
  static std::wstring blobsFolder(const std::wstring& base);
  // False also when a symbolic link leads out of the base's folder.
  static bool hasBlobsFolder(const std::wstring& base);

  // A record with another file name each time, such as "ASSET-PART 1c0e4f92.png" for "ASSET-PART.png".
  ExternalRecord renamed() const;

  const std::wstring& relativePlace() const { return m_place; }  // the place, relative to the base's folder
  std::wstring folderName() const { return m_place.substr(0, m_place.find(L'/')); }
  const std::wstring& sourcePath() const { return m_sourcePath; }
  void sourcePath(const std::wstring& path) { m_sourcePath = path; }
  bool isBeside(const std::wstring& base) const;       // true when the file lies in the base's own folder of blobs
  bool staysBeside(const std::wstring& base) const;    // false when a symbolic link leads out of the base's folder
  std::wstring place(const std::wstring& base) const;  // the full path of the place
  // The full path, if a file exists there and no symbolic link leads out of the base's folder. Otherwise empty.
  std::wstring file(const std::wstring& base) const;

  // These replace the whole target file, or leave it as it was. With an empty target, copyOut() writes to the path from
  // which the file was stored.
  bool copyIn(const std::wstring& source, const std::wstring& base) const;
  // Makes a hard link, or a copy where no link is possible.
  bool linkIn(const std::wstring& source, const std::wstring& base) const;
  bool copyOut(const std::wstring& file, const std::wstring& target) const;

private:
  ExternalRecord() = default;
  std::wstring m_place;
  std::wstring m_sourcePath;
};

// An external file to copy to another place.
struct ExternalCopy {
  ExternalSource source;
  ExternalRecord record;
  std::wstring base;
};
using ExternalCopies = std::vector<ExternalCopy>;
}
