#pragma once
// Writes assets into a new package file. Their documents stay as they were.
//
// A loaded asset is written, and the hooks of its entities make its blobs anew. Any other asset is copied: the new
// package shares the stored folder, and only the manifest changes. The steps are prepare, read and writePackage. When
// one of them fails, the later ones do nothing, and an existing target file stays as it was.
#include "DataModel/Asset/Impl/ClosedAssets.h"
#include "DataModel/Blob/Impl/ExternalFiles.h"
#include "DataModel/Document/Impl/Package/DocumentManifest.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"

#include <functional>
#include <unordered_map>

namespace Qv {
class DocumentType;
class SegmentSaver;
class Status;
class ZipPackage;

class WriteToDiskSaveContext : public SaveContext {
public:
  enum ESaveState { eWritePending = 1, eStepFailed = 4 };

  // Writes the assets as a new document. It has no name and no properties, and gets a new identifier each time it is
  // opened.
  WriteToDiskSaveContext(std::vector<Asset*> assets, DocumentType*, const std::wstring& path);
  ~WriteToDiskSaveContext() override;

  // Call this when the assets are all assets that the document has in memory. Then its closed assets are copied, too.
  void copyWhole(const Document* document) { m_pWhole = document; }
  // Attaches the context, tells receivers of events, copies folders, calls the hooks of entities and makes the
  // manifests. Nothing else may change the documents meanwhile.
  void prepare(Status&);
  // Writes segments, blobs and the document's manifest into the package in memory. External files are written beside
  // the target. This step reads only entities and blobs of the documents. When it has ended, this object holds no
  // entity.
  void read(Status&);
  void writePackage(Status&);
  // Use this instead of writePackage. The returned function owns the package and writes it, even after the context was
  // deleted. It writes nothing if a step has failed.
  std::function<void(Status&)> takePackageWriter();

  // Whether the asset must be loaded first, because its stored folder would be wrong in the new package.
  bool needsLoading(const Asset*) const;

  ZipFolder* assetFolder(Asset*) override;
  const boost::uuids::uuid& documentIdentifier() const override { return m_documentIdentifier; }
  bool isCopyingAssetToDisk() const override { return true; }
  bool isWritten(const Asset* asset) const override { return m_written.contains(asset); }
  ExternalFiles& externalFiles() const override { return *m_pExternalFiles; }
  ZipPackage* package() const { return m_pPackage.get(); }
  Document* document() const { return m_pDocument; }  // null when a new document is written
  boost::uuids::uuid activeAssetGuid() const;
  ESaveState saveState() const { return m_saveState; }
  void setSaveState(ESaveState);

protected:
  WriteToDiskSaveContext(Document*, const std::wstring& path);  // the file will represent the same document
  virtual void initialize();
  // The stored folder that is copied instead of writing the asset. Null when the asset must be written.
  virtual const ZipFolder* folderToCopy(const Asset*) const;
  static bool canBeWritten(const Asset*);

private:
  void runStep(Status&, const std::function<void(Status&)>& step);
  void leaveOutLost(Status&);
  void chooseClosedAssets(Status&);
  void copyLinksOfClosedAssets();
  void placeClosedAsset(const ClosedAssets::One&);
  void checkAssets(Status&) const;
  void placeAsset(Asset*, Status&);
  std::wstring folderName(const Asset*) const;
  bool staysHidden(const Asset*) const;
  void saveAssetManifest(Asset*, Status&);
  void saveRootParts(Status&);
  DocumentManifest documentManifest() const;
  void saveDocumentManifest(Status&);
  void savePreviews() const;

  DocumentType* const m_pDocumentType;
  Document* const m_pDocument = nullptr;
  const Document* m_pWhole = nullptr;  // The document of which all assets are copied. Null if only some are copied.
  std::vector<const ClosedAssets::One*> m_closedAssets;
  const boost::uuids::uuid m_documentIdentifier;
  ESaveState m_saveState = eWritePending;
  std::shared_ptr<ZipPackage> m_pPackage;
  const std::shared_ptr<ExternalFiles> m_pExternalFiles = std::make_shared<ExternalFiles>();
  const Asset* m_pActiveAsset = nullptr;
  std::unordered_map<const Asset*, ZipFolder*> m_folders;
  std::unordered_set<const Asset*> m_written;
  std::unique_ptr<SegmentSaver> m_pSegmentSaver;
  DocumentManifest m_manifest;
  ExternalCopies m_externalCopies;
};
}
