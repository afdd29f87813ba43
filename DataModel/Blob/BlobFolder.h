#pragma once
// A folder with one blob, whose content is one file. The folder's name is the identifier of the blob's serializer.
//
//   NAME.BlobFolder/NAME     the file
#include "DataModel/Blob/IBlobFolder.h"

namespace Qv {
class BlobSerializer;
class Status;

class BlobFolder : public IBlobFolder {
public:
  // The asset or the cloning stream owns the new folder. Without a zip folder it can't store anything.
  // Asset::blobFolder makes both.
  static BlobFolder* make(Asset*, const std::wstring& name);
  static BlobFolder* make(Asset*, ZipFolder*, const std::wstring& name, bool lock);
  static BlobFolder* make(CloningStream*, ZipFolder*, const std::wstring& name, bool lock);
  static const std::wstring& folderSuffix();

  bool multiLevelFolder() const override { return true; }
  Blob* blob(const std::wstring&) const override { return m_pBlob; }
  void clearZipCaches() override { findZipFolderAgain(); }
  bool deleteFromDisk() override;

  const BlobSerializer* blobSerializer() const;
  void loadData(Status&);  // makes the blob, unless the folder has one

  // For serializers. After a failure, the package or the file is as it was.
  bool createZipArchiveFromFile(const std::wstring& path);
  bool extractZipArchiveToFile(const std::wstring& path) const;
  std::wstring toString() const;

private:
  friend class Blob;
  using IBlobFolder::IBlobFolder;
  ~BlobFolder() override;

  Blob* m_pBlob = nullptr;
};
}
