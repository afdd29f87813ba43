#pragma once
// What the package holds of an external blob part. A record is relative to the path of a document file, its base.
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
  static std::optional<ExternalRecord> read(const ZipPart*);   // none for null, damage, or a place of another form
  static std::vector<ExternalRecord> allIn(const ZipFolder&);  // at any depth
  ZipPart* write(ZipFolder&, const std::wstring& name) const;

  // The file that the document's path leads to; in the temporary folder while it has no path.
  static std::wstring baseOf(const Document*);
  // The base of a record that the document has read from its file. For a copy, see FilesOfCopy.h and FilesOfRecovery.h.
  std::wstring storedBaseOf(const Document*) const;
  // Copies the closed document file `base` to a path where there is no file, with its files under the copy's own name.
  // They come first, so that a copy which is there is whole.
  static bool copyWithFiles(const std::wstring& base, const std::wstring& copy);
  static std::wstring blobsFolder(const std::wstring& base);
  static bool hasBlobsFolder(const std::wstring& base);  // and no symbolic link leads out of the base's folder

  ExternalRecord renamed() const;  // "ASSET-PART 1c0e4f92.png" for "ASSET-PART.png", each time another one

  const std::wstring& relativePlace() const { return m_place; }  // from the base's folder
  std::wstring folderName() const { return m_place.substr(0, m_place.find(L'/')); }
  const std::wstring& sourcePath() const { return m_sourcePath; }
  void sourcePath(const std::wstring& path) { m_sourcePath = path; }
  bool isBeside(const std::wstring& base) const;       // in the folder of blobs that has the base's name
  bool staysBeside(const std::wstring& base) const;    // no symbolic link leads out of the base's folder
  std::wstring place(const std::wstring& base) const;  // the full path
  std::wstring file(const std::wstring& base) const;   // the same when it stays there and a file exists, else empty

  // All replace their target whole or not at all. An empty target is the path that the file was stored from.
  bool copyIn(const std::wstring& source, const std::wstring& base) const;
  bool linkIn(const std::wstring& source, const std::wstring& base) const;  // A copy only when no link can be made.
  bool copyOut(const std::wstring& file, const std::wstring& target) const;

private:
  ExternalRecord() = default;
  std::wstring m_place;
  std::wstring m_sourcePath;
};

struct ExternalCopy {  // of an external file, to another place
  ExternalSource source;
  ExternalRecord record;
  std::wstring base;
};
using ExternalCopies = std::vector<ExternalCopy>;
}
