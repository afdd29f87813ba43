#pragma once
// A document: an open design file, or a new document that was never saved. DocumentMgr makes, opens and owns documents.
// close() deletes one. A document owns its assets, its history and its links.
//
// Use documents only on the UI thread. It may give a document to another thread for a while
// (TransactionUtil::TxnMgrThreadScope).
#include "DataModel/Document/ROType.h"
#include "DataModel/Request/ChangeType.h"
#include "Platform/Graph/Cloud.h"
#include "Platform/Graph/Graph.h"
#include "Platform/Objects/ApiObjects.h"
#include "Platform/Objects/Locks.h"
#include "Platform/Objects/Object.h"

#include <boost/uuid/uuid.hpp>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace Qv {
class Asset;
class AssetSubType;
class AssetType;
class DocumentImpl;
class DocumentMigrator;
class DocumentType;
class JSONNode;
class Status;
class TransactionMgr;

class Document : public VelkornObjectsCounter<Document>, public Jf::imp::IJoinface {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  static int getObjectCount();
  // The description of a document without a file. It can't be translated by StringTable::add, since it is set before
  // main() begins.
  static const std::wstring defaultDescription;
  static unsigned latestPersistedVersion();  // the version of the manifests that are written now
  DocumentImpl* impl() const { return m_pImpl; }

  // ---- Identity and state ----
  // Null when no type is registered for the file.
  DocumentType* documentType() const;
  void documentType(DocumentType*);
  // All saves keep the identifier. saveAs() gives the document a new one. A file that saveCopyAs() has written gets a
  // new one each time it is opened. Without `updateRegistry`, DocumentMgr still finds the document by its former
  // identifier.
  const boost::uuids::uuid& identifier() const;
  void identifier(const boost::uuids::uuid&, bool updateRegistry);
  // The version identifies one state of the content. Each save adds it to the previously saved versions.
  const boost::uuids::uuid& currentVersion() const;
  const std::vector<boost::uuids::uuid>& previouslySavedVersions() const;
  bool isDescendedFrom(const boost::uuids::uuid& version) const;
  // The version of the file's format, and of the software that has written it. The software version is 0 before the
  // first save.
  unsigned persistedVersion() const;
  std::uint64_t lastSavedSoftwareVersion() const;
  unsigned sessionWideID() const;  // the number by which text commands name the document
  // False for XML. A file keeps its form. The option `binaryPersistence` decides about a new document.
  bool isBinary() const;
  bool isTipVersion() const;
  // True after an open or a successful save.
  bool isOnDisk() const;
  void onDisk(bool);
  // True after a crash-recovery copy was opened, until the next save.
  bool isRecoveredFile() const;
  void clearRecoveryFlag();
  // These four are true while an open, a close or a save of the document is running.
  bool documentOpening() const;
  bool documentClosing() const;
  bool isClosing() const;
  bool documentSaving() const;
  // True when the document-management handlers have allowed an edit. Then they aren't asked again.
  bool allowEditsToReadOnly() const;
  void allowEditsToReadOnly(bool);
  // The following flags are for the application. They are not saved.
  bool supportsMultiWindow() const;
  void supportsMultiWindow(bool);
  bool managedByCommand() const;
  void managedByCommand(bool);
  bool openedForTranslation() const;
  void openedForTranslation(bool);
  bool isSkipLoadingRefedAssetInfo() const;
  void isSkipLoadingRefedAssetInfo(bool);
  bool isUnlockNeeded() const;
  void isUnlockNeeded(bool);
  bool isNoGraphics() const;
  void isNoGraphics(bool);
  bool isNoUI() const;  // also true when isNoGraphics() is true
  void isNoUI(bool);
  const std::wstring& description() const;
  void description(const std::wstring&);
  // One line for logs. With `trimmed`, paths in the cloud cache are shortened.
  std::wstring toString(bool trimmed) const;

  // Change state. "Dirty" means that the user has changed the document. "Smudged" means that it differs from its file,
  // but that the user need not be asked to save it. With `newVersion`, the document gets a new currentVersion() when
  // its state changes. To have changed entities saved, mark their asset instead.
  EChangeType changeType() const;
  void markChange(EChangeType, bool newVersion);
  void markDirty(bool newVersion);
  // Marks the document as clean without a save. If it is saved later, the changes are still written.
  void clearChange(bool newVersion);
  // Also true when an asset is dirty. With `askAdapters`, the adapters of the assets are asked too.
  bool isDirty(bool askAdapters) const;
  bool isSmudge() const;
  bool needsAutoSave() const;
  bool needsManualAutoSave() const;
  void needsManualAutoSave(bool);

  // Named locks. A locked document can't be closed by close(). When its last lock is released, it closes.
  void addLock(const std::wstring& name);
  void releaseLock(const std::wstring& name);
  unsigned lockCount() const;

  // Transactions. Each document has its own history.
  // Null after stopTransacting(), until the history is started again.
  TransactionMgr* transactionMgr() const;
  bool isTransacting() const;
  // The history starts when an asset is made or loaded. stopTransacting() deletes it, and returns false when there is
  // none or it is in use.
  bool startTransacting();
  bool stopTransacting();

  // Assets. The user works on visible assets. Hidden assets belong to other assets.
  unsigned assets() const;
  // An index must be less than the count. The other functions return null when there is no such asset. Letter case in
  // names doesn't matter.
  Asset* asset(unsigned index) const;
  Asset* asset(const boost::uuids::uuid&) const;
  Asset* asset(const std::wstring& name) const;
  unsigned hiddenAssets() const;
  Asset* hiddenAsset(unsigned index) const;
  Asset* hiddenAsset(const boost::uuids::uuid&) const;
  Asset* hiddenAsset(const std::wstring& name) const;
  unsigned allAssets() const;
  Asset* allAsset(unsigned index) const;  // visible assets come first
  Asset* findInAllAsset(const boost::uuids::uuid&) const;
  // The visible asset with this name. Otherwise the first asset whose name begins with it.
  Asset* bestAsset(const std::wstring& startOfName) const;
  // These search only the visible assets, by their type.
  Asset* findAsset(const std::string& typeIdentifier) const;
  Asset* findAsset(const AssetType*) const;
  // The overloads with a plain pointer exist so that a literal or pointer isn't converted to bool.
  std::vector<Asset*> findAssets(const std::string& typeIdentifier, const std::string& subTypeIdentifier) const;
  std::vector<Asset*> findAssets(const std::string& typeIdentifier, const char* subTypeIdentifier) const;
  std::vector<Asset*> findAssets(const std::string& typeIdentifier, bool includeSubTypes) const;
  std::vector<Asset*> findAssets(const std::vector<std::string>& typeIdentifiers, bool includeSubTypes) const;
  std::vector<Asset*> findAssets(const AssetType*, const std::shared_ptr<const AssetSubType>&) const;
  std::vector<Asset*> findAssets(const AssetType*, const AssetSubType*) const;
  std::vector<Asset*> findAssets(const AssetType*, bool includeSubTypes) const;
  // Searches this document first, and then the documents that its assets reference.
  Asset* findAssetInRefdDocuments(const boost::uuids::uuid&) const;
  // The asset that the user works on. It is saved in the file, and can't be erased. Setting it fires no event.
  Asset* activeAsset() const;
  bool activeAsset(Asset*);
  bool hasDirtyAsset(bool askAdapters) const;
  bool hasSmudgeAsset() const;
  // The name itself if it is free. Otherwise "Body_2", "Body_3" and so on.
  std::wstring uniqueAssetName(const std::wstring& name) const;
  std::wstring uniqueAssetName(const AssetType*) const;

  // ---- Cloud identity and properties ----
  std::wstring lineageId() const;  // all versions of a design have the same lineage id
  void resetLineageId();
  std::wstring lineageUrl() const;
  void lineageUrl(const std::wstring&);
  std::wstring url() const;  // the version URN of the document
  void url(const std::wstring&);
  bool isCloud() const;
  void isCloud(bool);
  bool isCloudTipVersion() const;
  std::wstring factoryLineageUrl() const;
  std::wstring factoryVersionUrl() const;
  std::wstring factoryLocalPath() const;
  unsigned localFileVersion() const;
  std::wstring configRowID() const;
  std::wstring projectId() const;
  std::wstring projectName() const;
  std::wstring parentFolderUrn() const;
  void parentFolderUrn(const std::wstring&);
  std::string sourceLineageUrn() const;
  void sourceLineageUrn(const std::string&);
  std::string sourceVersionUrn() const;
  void sourceVersionUrn(const std::string&);
  std::string resolutionTime() const;
  void setResolutionTime(const std::string&);
  bool openedAtHistoricalTime() const;
  std::string newRootPartNumber() const;
  void newRootPartNumber(const std::string&);
  eComposition composition() const;
  void setComposition(eComposition);
  bool isConfigMember() const;
  void setIsConfigMember(bool);
  bool isConfiguredDesign(bool) const;
  bool isGated() const;  // always false while the document is dirty
  void setGated(bool);
  bool nonOrvidaCADFile() const;
  NonOrvidaDocumentType nonOrvidaCADFileType() const;
  const std::string& nonOrvidaCADFileMimeType() const;
  // Custom flags exist until the document is closed. An unknown flag is read as empty.
  const std::map<std::string, std::string>& customFlags() const;
  std::string getCustomFlag(const std::string& key) const;
  void setCustomFlag(const std::string& key, const std::string& value);
  void removeCustomFlag(const std::string& key);
  // Both JSON blocks are saved in the file. Setting a block doesn't mark the document as changed. A reference that the
  // getter has returned before becomes invalid.
  const JSONNode& getPropertiesData() const;
  void setPropertiesData(const JSONNode&);
  void addPropertiesData(const JSONNode& object);  // copies the members of `object` into the properties
  const JSONNode& getComponentReferenceData() const;
  void setComponentReferenceData(const JSONNode&);
  void resetComponentReferenceData();
  std::vector<std::string> getComponentReferencedUrns() const;
  // Asks DocumentMetaDataMgr again for the cloud identity of the file. Call it when a copy in a context has been
  // published as a new version. Otherwise DocumentMgr::openForReferenceXA takes the copy for an old version, and opens
  // another one.
  void syncCloudDocProperties(const std::wstring& path);

  // ---- Read-only status ----
  // The document's inspectors (IROInspector) decide. Their answers are kept until updateReadOnlyFlag() is called.
  bool isReadOnly() const;
  bool isReadOnly(ROType) const;
  std::map<ROType, bool> getReadOnlyStatus() const;
  bool isReadOnlyOnDisk() const;
  bool isReadOnlyCloudFile() const;
  // True when no save writes the document: because it is a copy that others reference, or because only an undo needs
  // it.
  bool isReadOnlyRefdDoc() const;
  bool isReadOnlyInParentContext(const Document* parent) const;
  void updateReadOnlyFlag();
  bool openedForEdit() const;

  // ---- Names and paths ----
  // The document has the name of its file until another name is set. The silent setter doesn't fire documentRenamed.
  std::wstring documentName() const;
  void documentName(const std::wstring&);  // from now on, the name no longer changes with the file's name
  void setDocumentNameSilently(const std::wstring&);
  // The name with the cloud version, and with a mark if the document was recovered.
  std::wstring displayName() const;
  std::wstring displayNameWithoutVersion() const;
  std::wstring displayVersion() const;
  // The path. Without a path, the display name.
  std::wstring bestPath() const;
  const std::wstring& path() const;
  // The absolute form of path(). A later change of the current folder doesn't matter.
  const std::wstring& absolutePath() const;
  // Sets the path for the next save, and marks the document and its assets dirty. Doesn't touch any file. The result is
  // false, and nothing changes, when another open document has the path, and while this document is being saved or
  // closed. It is also false for a copy that is open only because others reference its original. saveAs() makes such a
  // copy an independent document.
  bool path(const std::wstring&);
  // Afterwards the document is unsaved and dirty. Refused, with an alert, while it is being saved or closed, and for a
  // copy that is open only because others reference its original.
  void clearPath();
  // If the document was opened for reference, the file of which it is a copy. Otherwise path().
  const std::wstring& originalPath() const;
  // Empty until the document has been saved since it was opened.
  const std::wstring& previousSavePath() const;

  // ---- Opening and migration ----
  bool openedForReference() const;
  // True when the document was opened to be edited in the context of another document.
  bool openedForReferenceinXA() const;
  void loadAllBlobFoldersAndParts(Status&);
  // Loads the entities for reading, and migrates older ones. Call Asset::fullyInitializeIfNeeded() before you change
  // them. Until then, changes are not recorded for an undo, nor reported to observers.
  void loadAllPersistedSegments(Status&);
  static void loadAllPersistedSegments(const std::vector<Document*>&, Status&);
  // Call this while assets are being loaded, on any thread. Null when no class is registered under the name. Also null,
  // with an alert, when the document's type doesn't declare the migrator.
  DocumentMigrator* documentMigrator(const std::string& name);
  bool isMigrated() const;
  const std::vector<std::string>& executedMigrators() const;

  // ---- Saving and closing ----
  // Writes the marked assets to path(). Changed documents that this one references are saved to their own paths. Only
  // for the UI thread.
  // A document without marks that has a file isn't written. So mark the document after you have made, erased or renamed
  // an asset, or changed the document's name or active asset, as you mark assets after a change of entities.
  // A file is either replaced as a whole, or stays as it was. After a failure, the document can be saved again. After a
  // success, the status may contain warnings about data that could not be stored.
  // A save is refused during another save, a copy, an undo or a close of the document. It is also refused when the
  // document references the file at path(), and for a changed copy that others reference. Referenced documents that a
  // worker owns are left out.
  // False without an error means that the file is read-only, which a warning tells, or that a handler of the
  // application has cancelled the save. If the receiver of an event cancels it, there is an error
  // (DocumentEvent::cancelSave). A file of an older version is written only when a handler allows it
  // (IDocMgmtHandler::onSavingMigratedFiles).
  bool save(Status&, std::shared_ptr<NWReqInfo> = {});
  // Saves an out-of-date cloud document as the latest version of its design. Does nothing for other documents.
  bool saveAsLatest(Status&, std::shared_ptr<NWReqInfo>);
  // Saves the document as the file at the path, and gives it a new identifier. From now on it belongs to that file.
  // After a failure, both old files are unchanged. The document keeps the new path, and a save tries again.
  // The path must not be that of another open document, or of a file that this document references. A copy that was
  // opened for reference becomes an independent document.
  // Open documents that reference this one now reference the new file. That is stored in their own files only when they
  // are saved. So call markDirty() for them if it has to last.
  void saveAs(const std::wstring& path, Status&);
  // Writes all assets as a new document, like DocumentMgr::writeToDiskAsANewDocument. This document doesn't change.
  // When references are dropped, closed assets that refer to other documents are left out, with a warning.
  void saveCopyAs(const std::wstring& path, Status&, bool omitLinks, bool dropXAssetRefsOutsideSave);
  // The application calls this when the cloud has received the saved version. It updates links and informs the adapter
  // of the active asset.
  void finaliseSave(const std::wstring& lineageUrn);
  // Copies the preview of the active asset to the active asset of the package at the path. Also false while a document
  // is open from that package.
  bool saveThumbnailToAutoVersionFile(const std::wstring& path);
  // Closes the document without saving. After it has returned true, the document and its assets are deleted. The
  // documents that it referenced are deleted too, unless something else locks them, even if the application has opened
  // them. False when the document is locked, or when a receiver of events calls this during a save, an undo or
  // something similar. Also false when somebody still refers to entities of the document. Then it is closed, but stays
  // in memory as leaked.
  // If an undo in another document may need this one again, it stays in memory for that. But its changes are discarded,
  // and no save writes them. The first such close returns true, later ones false.
  bool close();

  // ---- Contexts and read-write chains ----
  Document* contextDocumentForRWOpen() const;
  std::wstring contextFolderName() const;
  std::set<Document*> topLevelDocumentsContext() const;
  void updateContext();  // notes which of the top-level documents that are being opened reference this document
  // Finds the chains by the links. Only for a document that has a history and isn't open for reference.
  void recalculateRWChains();
  const std::set<std::vector<Document*>>& refdRWDocChains() const;

private:
  friend class DocumentImpl;
  friend class DocumentMgrImpl;
  friend class VelkornObjectsCounter<Document>;
  explicit Document(DocumentType* = nullptr, const std::wstring& path = {});
  virtual ~Document();
  Document(const Document&) = delete;
  Document& operator=(const Document&) = delete;
  const char* factoryId() const override;

  static std::atomic<std::int32_t> s_nObjectCount;
  DocumentImpl* m_pImpl = nullptr;
};
}
