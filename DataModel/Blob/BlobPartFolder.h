#pragma once
// A folder with any number of blobs, each in a part of its own. The folder owns the parts. Paths and names of parts are
// compared without regard to letter case. Parts may be made and looked up from several threads at once.
//
//   NAME.BlobParts/PART        the file of a part; PART is the last element of its path
//   NAME.BlobParts/PART.lnk    the record of an external part
#include "DataModel/Blob/IBlobFolder.h"

#include <map>
#include <unordered_map>
#include <vector>

namespace Qv {
class BlobPart;
struct ExternalCopy;
class ExternalRecord;
class Status;

class BlobPartFolder : public IBlobFolder {
public:
  struct LessCaseInsensCompare {  // from the last character to the first
    bool operator()(const std::wstring&, const std::wstring&) const;
  };
  using Parts = std::map<std::wstring, BlobPart*, LessCaseInsensCompare>;  // by path

  // The asset or the stream owns the result. Without a zip folder it can store nothing; Asset::blobFolder makes both.
  static BlobPartFolder* make(Asset*, const std::wstring& name);
  static BlobPartFolder* make(Asset*, ZipFolder*, const std::wstring& name, bool lock);
  static BlobPartFolder* make(CloningStream*, ZipFolder*, const std::wstring& name, bool lock);
  static const std::wstring& partSuffix();
  static BlobPartFolder* from(IBlobFolder*);  // null for null and for the other kind

  bool multiLevelFolder() const override { return false; }
  Blob* blob(const std::wstring& name) const override;
  void clearZipCaches() override;
  bool deleteFromDisk() override;
  void markUnused() override;  // with its parts

  // The path is "BASE.UUID.EXTENSION", or with the exact name "BASE.EXTENSION". Those that make a part answer null,
  // after an alert, when another part has the same last element of its path.
  BlobPart* makeBlobPart(const std::wstring& baseName, const std::wstring& extension, bool external, bool owner,
                         bool exactName);
  BlobPart* makeBlobPart(const std::wstring& path, bool owner);
  BlobPart* blobPartByPath(const std::wstring& path, bool create, bool owner);
  // Finds a part by its path or the last element of that, which is all that a package keeps. Null when there is none.
  BlobPart* blobPart(const std::wstring& name) const;
  unsigned blobParts() const;
  Parts mapBlobParts() const;
  std::wstring toString() const;

  // For a package that goes to another path. The first copies the files of the external parts there and rewrites their
  // records. The second, for the asset's save context, writes such records into a copy of this folder and leaves the
  // files to the caller. A missing file is a warning.
  void moveExternalFiles(const std::wstring& documentPath, Status&);
  void copyExternalRecords(ZipFolder& copy, const std::wstring& documentPath, std::vector<ExternalCopy>& toMake,
                           Status&) const;
  // Adds the records of the external parts whose files lie beside the base.
  void addExternalRecords(const std::wstring& base, std::vector<ExternalRecord>&) const;
  void addExternalFileBases(std::map<std::wstring, std::wstring>&) const;  // by the relative places of the records

private:
  friend class BlobPart;
  using IBlobFolder::IBlobFolder;
  ~BlobPartFolder() override;
  static std::wstring lastElement(const std::wstring& path);
  BlobPart* _add(const std::wstring& path, bool owner);  // null when the name is taken
  BlobPart* _addNL(const std::wstring& path, bool owner);
  void _remove(BlobPart*);
  BlobPart* _blobPartByPath(const std::wstring& path) const;

  Parts m_blobParts;
  std::unordered_map<std::wstring, BlobPart*> m_partsByName;  // folded
};
}
