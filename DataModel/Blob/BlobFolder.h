#pragma once
// A folder with one blob, whose content is one file. Its name is the identifier of the blob's serializer.
//
//   NAME.BlobFolder/NAME     the file
#include "DataModel/Blob/IBlobFolder.h"

namespace Qv {
class BlobSerializer;
class Status;

class BlobFolder : public IBlobFolder {
public:
  // The asset or the stream owns the result. Without a zip folder it can store nothing; Asset::blobFolder makes both.
  static BlobFolder* make(Asset*, const std::wstring& name);
  static BlobFolder* make(Asset*, ZipFolder*, const std::wstring& name, bool lock);
  static BlobFolder* make(CloningStream*, ZipFolder*, const std::wstring& name, bool lock);
  static const std::wstring& folderSuffix();

  bool multiLevelFolder() const override { return true; }
  Blob* blob(const std::wstring&) const override { return m_pBlob; }
  void clearZipCaches() override { findZipFolderAgain(); }
  bool deleteFromDisk() override;

  const BlobSerializer* blobSerializer() const;
  void loadData(Status&);  // makes the blob, unless there is one

  // For serializers. A failure leaves the package, or the file, as it was.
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
