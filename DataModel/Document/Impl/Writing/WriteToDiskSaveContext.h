#pragma once
// Writes assets into a new package file, and leaves their documents as they were.
//
// Each asset goes one of two ways. A loaded one is written, its entities' hooks making its blobs anew. Any other is
// copied: its folder is shared with the stored package, and only its manifest is brought up to date. The steps are
// prepare, read and writePackage; after one that fails the others do nothing, and the target stays as it was.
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

  // A new document, which gets a new identifier each time it is opened, and has no name and no properties.
  WriteToDiskSaveContext(std::vector<Asset*> assets, DocumentType*, const std::wstring& path);
  ~WriteToDiskSaveContext() override;

  // The assets are all that the document has in memory. Its closed ones are copied with them.
  void copyWhole(const Document* document) { m_pWhole = document; }
  // Attaches the context, tells the receivers, copies folders, calls the entities' hooks and takes all that the
  // manifests say. Nothing else may change the documents meanwhile.
  void prepare(Status&);
  // Writes segments, blobs and the document's manifest into the package in memory, and external files beside the
  // target. Of the documents it reads only entities and blobs, and it holds no entity afterwards.
  void read(Status&);
  void writePackage(Status&);
  // Instead of writePackage: a function that owns the package and writes it after the context's end. It writes nothing
  // when a step has failed.
  std::function<void(Status&)> takePackageWriter();

  // Whether the asset's stored folder would be wrong in this package, so that the asset has to be loaded.
  bool needsLoading(const Asset*) const;

  ZipFolder* assetFolder(Asset*) override;
  const boost::uuids::uuid& documentIdentifier() const override { return m_documentIdentifier; }
  bool isCopyingAssetToDisk() const override { return true; }
  bool isWritten(const Asset* asset) const override { return m_written.contains(asset); }
  ExternalFiles& externalFiles() const override { return *m_pExternalFiles; }
  ZipPackage* package() const { return m_pPackage.get(); }
  Document* document() const { return m_pDocument; }  // null for a new document
  boost::uuids::uuid activeAssetGuid() const;
  ESaveState saveState() const { return m_saveState; }
  void setSaveState(ESaveState);

protected:
  WriteToDiskSaveContext(Document*, const std::wstring& path);  // the file stands for that very document
  virtual void initialize();
  // The stored folder that stands for the asset; null when the asset is to be written.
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
  const Document* m_pWhole = nullptr;  // the one whose assets all are copied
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
