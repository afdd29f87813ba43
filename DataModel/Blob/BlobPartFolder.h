#pragma once
// A folder with any number of blobs, each in a part of its own. The folder owns the parts. Letter case doesn't matter
// in paths and names of parts. Several threads may make and look up parts at once.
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
  // Compares from the last character to the first.
  struct LessCaseInsensCompare {
    bool operator()(const std::wstring&, const std::wstring&) const;
  };
  using Parts = std::map<std::wstring, BlobPart*, LessCaseInsensCompare>;  // the keys are the paths of the parts

  // The asset or the cloning stream owns the new folder. Without a zip folder it can't store anything.
  // Asset::blobFolder makes both.
  static BlobPartFolder* make(Asset*, const std::wstring& name);
  static BlobPartFolder* make(Asset*, ZipFolder*, const std::wstring& name, bool lock);
  static BlobPartFolder* make(CloningStream*, ZipFolder*, const std::wstring& name, bool lock);
  static const std::wstring& partSuffix();
  static BlobPartFolder* from(IBlobFolder*);  // null when the folder is null or a BlobFolder

  bool multiLevelFolder() const override { return false; }
  Blob* blob(const std::wstring& name) const override;
  void clearZipCaches() override;
  bool deleteFromDisk() override;
  void markUnused() override;  // marks the folder and its parts as unused

  // These make parts. The path is "BASE.UUID.EXTENSION", or with the exact name "BASE.EXTENSION". Null, after an alert,
  // when another part has the same last element of its path.
  BlobPart* makeBlobPart(const std::wstring& baseName, const std::wstring& extension, bool external, bool owner,
                         bool exactName);
  BlobPart* makeBlobPart(const std::wstring& path, bool owner);
  BlobPart* blobPartByPath(const std::wstring& path, bool create, bool owner);
  // Finds a part by its path, or by the path's last element, which is all that a package keeps. Null when there is
  // none.
  BlobPart* blobPart(const std::wstring& name) const;
  unsigned blobParts() const;
  Parts mapBlobParts() const;
  std::wstring toString() const;

  // For a package that is written to another path. The first function copies the files of the external parts there and
  // rewrites their records. The second writes such records into a copy of this folder, and lists the files that the
  // caller has to copy. The save context of the asset uses it. A missing file causes a warning.
  void moveExternalFiles(const std::wstring& documentPath, Status&);
  void copyExternalRecords(ZipFolder& copy, const std::wstring& documentPath, std::vector<ExternalCopy>& toMake,
                           Status&) const;
  // Adds the records of the external parts whose files lie in the base's own folder of blobs.
  void addExternalRecords(const std::wstring& base, std::vector<ExternalRecord>&) const;
  // The keys are the relative places of the records.
  void addExternalFileBases(std::map<std::wstring, std::wstring>&) const;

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
  std::unordered_map<std::wstring, BlobPart*> m_partsByName;  // the names are in folded case
};
}
