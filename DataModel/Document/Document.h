#pragma once
// A document: one open design file, or a new one that was never saved. It belongs to the UI thread, which may hand it
// to another for a while (TransactionUtil::TxnMgrThreadScope). DocumentMgr makes, opens and owns documents; close()
// deletes one. A document owns its assets, its history and its links.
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
  // What description() answers for a document without a file. It is set before main() begins, so StringTable::add comes
  // too late to translate it.
  static const std::wstring defaultDescription;
  static unsigned latestPersistedVersion();  // of the manifests that are written
  DocumentImpl* impl() const { return m_pImpl; }

  // Identity and state
  // Null when the file's type is not registered.
  DocumentType* documentType() const;
  void documentType(DocumentType*);
  // The identifier stays through all saves. A save as gives a new one, and a file that saveCopyAs() has written gets
  // one each time it is opened. Without `updateRegistry` DocumentMgr goes on finding the document by the old one.
  const boost::uuids::uuid& identifier() const;
  void identifier(const boost::uuids::uuid&, bool updateRegistry);
  // The version names one state of the content. Each save adds it to the previously saved ones.
  const boost::uuids::uuid& currentVersion() const;
  const std::vector<boost::uuids::uuid>& previouslySavedVersions() const;
  bool isDescendedFrom(const boost::uuids::uuid& version) const;
  // The format of the file, and the software that wrote it; the latter is 0 before the first save.
  unsigned persistedVersion() const;
  std::uint64_t lastSavedSoftwareVersion() const;
  unsigned sessionWideID() const;  // its handle in text commands
  // False for XML. A file keeps its form; a new document takes it from the option `binaryPersistence`.
  bool isBinary() const;
  bool isTipVersion() const;
  // True after an open or a successful save.
  bool isOnDisk() const;
  void onDisk(bool);
  // True from the open of a crash-recovery copy until the next save.
  bool isRecoveredFile() const;
  void clearRecoveryFlag();
  // These four are true while an open, a close or a save of the document is running.
  bool documentOpening() const;
  bool documentClosing() const;
  bool isClosing() const;
  bool documentSaving() const;
  // Set once the document-management handlers have allowed an edit, so that they are not asked again.
  bool allowEditsToReadOnly() const;
  void allowEditsToReadOnly(bool);
  // The following flags are kept for the application. No file holds them.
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
  bool isNoUI() const;  // also true without graphics
  void isNoUI(bool);
  const std::wstring& description() const;
  void description(const std::wstring&);
  // One line for logs. `trimmed` shortens paths in the cloud cache.
  std::wstring toString(bool trimmed) const;

  // Change state. Dirty: the user has changed it. Smudged: it differs from its file, but nobody need be asked to save.
  // `newVersion` gives it a new currentVersion() when the state changes. To have entities saved, mark their asset.
  EChangeType changeType() const;
  void markChange(EChangeType, bool newVersion);
  void markDirty(bool newVersion);
  // Declares the document clean without a save. The next save that takes place still writes the changes.
  void clearChange(bool newVersion);
  // Also true when an asset is dirty, or, with `askAdapters`, when an asset's adapter says so.
  bool isDirty(bool askAdapters) const;
  bool isSmudge() const;
  bool needsAutoSave() const;
  bool needsManualAutoSave() const;
  void needsManualAutoSave(bool);

  // Named locks. A locked document refuses to close; the last release closes it, as close() does.
  void addLock(const std::wstring& name);
  void releaseLock(const std::wstring& name);
  unsigned lockCount() const;

  // Transactions. Each document has a history of its own.
  // Null between stopTransacting() and the next start.
  TransactionMgr* transactionMgr() const;
  bool isTransacting() const;
  // Making or loading an asset starts the history. Stopping deletes it. False: there is none, or it is in use.
  bool startTransacting();
  bool stopTransacting();

  // Assets: visible ones that the user works on, and hidden ones that other assets own
  unsigned assets() const;
  // An index must be below the count. The other lookups answer null when nothing fits, and ignore the letter case of
  // names.
  Asset* asset(unsigned index) const;
  Asset* asset(const boost::uuids::uuid&) const;
  Asset* asset(const std::wstring& name) const;
  unsigned hiddenAssets() const;
  Asset* hiddenAsset(unsigned index) const;
  Asset* hiddenAsset(const boost::uuids::uuid&) const;
  Asset* hiddenAsset(const std::wstring& name) const;
  unsigned allAssets() const;
  Asset* allAsset(unsigned index) const;  // the visible ones come first
  Asset* findInAllAsset(const boost::uuids::uuid&) const;
  // The visible asset of that name, else the first asset whose name begins so.
  Asset* bestAsset(const std::wstring& startOfName) const;
  // The searches by type look at the visible assets only.
  Asset* findAsset(const std::string& typeIdentifier) const;
  Asset* findAsset(const AssetType*) const;
  // The overloads with a plain pointer keep literals and pointers from being taken as a bool.
  std::vector<Asset*> findAssets(const std::string& typeIdentifier, const std::string& subTypeIdentifier) const;
  std::vector<Asset*> findAssets(const std::string& typeIdentifier, const char* subTypeIdentifier) const;
  std::vector<Asset*> findAssets(const std::string& typeIdentifier, bool includeSubTypes) const;
  std::vector<Asset*> findAssets(const std::vector<std::string>& typeIdentifiers, bool includeSubTypes) const;
  std::vector<Asset*> findAssets(const AssetType*, const std::shared_ptr<const AssetSubType>&) const;
  std::vector<Asset*> findAssets(const AssetType*, const AssetSubType*) const;
  std::vector<Asset*> findAssets(const AssetType*, bool includeSubTypes) const;
  // Looks in this document first, then in those that its assets reference.
  Asset* findAssetInRefdDocuments(const boost::uuids::uuid&) const;
  // The asset that the user works on. The file remembers it, and it cannot be erased. Setting it fires no event.
  Asset* activeAsset() const;
  bool activeAsset(Asset*);
  bool hasDirtyAsset(bool askAdapters) const;
  bool hasSmudgeAsset() const;
  // The name itself when it is free; else "Body_2", "Body_3" and so on.
  std::wstring uniqueAssetName(const std::wstring& name) const;
  std::wstring uniqueAssetName(const AssetType*) const;

  // Cloud identity and properties
  std::wstring lineageId() const;  // shared by every version of a design
  void resetLineageId();
  std::wstring lineageUrl() const;
  void lineageUrl(const std::wstring&);
  std::wstring url() const;  // the version URN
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
  bool isGated() const;  // never while dirty
  void setGated(bool);
  bool nonOrvidaCADFile() const;
  NonOrvidaDocumentType nonOrvidaCADFileType() const;
  const std::string& nonOrvidaCADFileMimeType() const;
  // Custom flags last until the document closes; a missing one reads as empty.
  const std::map<std::string, std::string>& customFlags() const;
  std::string getCustomFlag(const std::string& key) const;
  void setCustomFlag(const std::string& key, const std::string& value);
  void removeCustomFlag(const std::string& key);
  // The file holds both JSON blocks. Setting one doesn't mark the document, and invalidates the reference that its
  // getter has answered.
  const JSONNode& getPropertiesData() const;
  void setPropertiesData(const JSONNode&);
  void addPropertiesData(const JSONNode& object);  // takes over its members
  const JSONNode& getComponentReferenceData() const;
  void setComponentReferenceData(const JSONNode&);
  void resetComponentReferenceData();
  std::vector<std::string> getComponentReferencedUrns() const;
  // Asks DocumentMetaDataMgr anew for the cloud identity of the file. Call it when a copy in a context has been
  // published as a new version: else DocumentMgr::openForReferenceXA takes the copy for an old version, and opens
  // another one.
  void syncCloudDocProperties(const std::wstring& path);

  // Read-only status
  // The answers come from the document's inspectors (IROInspector). They are kept until updateReadOnlyFlag().
  bool isReadOnly() const;
  bool isReadOnly(ROType) const;
  std::map<ROType, bool> getReadOnlyStatus() const;
  bool isReadOnlyOnDisk() const;
  bool isReadOnlyCloudFile() const;
  bool isReadOnlyRefdDoc() const;  // No save writes it: it is a copy that others reference, or only an undo needs it.
  bool isReadOnlyInParentContext(const Document* parent) const;
  void updateReadOnlyFlag();
  bool openedForEdit() const;

  // Names and paths
  // The name follows the file's name until one is set. The silent setter fires no documentRenamed.
  std::wstring documentName() const;
  void documentName(const std::wstring&);  // the name stops following the file's
  void setDocumentNameSilently(const std::wstring&);
  // The name with the cloud version and the mark of a recovered file.
  std::wstring displayName() const;
  std::wstring displayNameWithoutVersion() const;
  std::wstring displayVersion() const;
  // The path, or the display name while there is none.
  std::wstring bestPath() const;
  const std::wstring& path() const;
  const std::wstring& absolutePath() const;  // where path() led when it was given, whatever the working folder is now
  // Tells where the next save writes, and marks the document and its assets dirty; no file is touched. False, with
  // nothing changed, when another open document has that path, during a save or the close of this one, and for a copy
  // that is open only because others reference its original: saveAs() makes that a document of its own.
  bool path(const std::wstring&);
  void clearPath();  // The document is unsaved and dirty afterwards. Refused in the same cases, with an alert.
  // For a document opened for reference, the file that its copy stands for; else path().
  const std::wstring& originalPath() const;
  // Empty until this object has been saved.
  const std::wstring& previousSavePath() const;

  // Opening and migration
  bool openedForReference() const;
  bool openedForReferenceinXA() const;  // in the context of another document, for editing
  void loadAllBlobFoldersAndParts(Status&);
  // Loads the entities for reading, and migrates what is older. Whoever edits them calls
  // Asset::fullyInitializeIfNeeded() before: until then no change is recorded for an undo, or told to observers.
  void loadAllPersistedSegments(Status&);
  static void loadAllPersistedSegments(const std::vector<Document*>&, Status&);
  // Call it while assets load, on any thread. Null when no class is registered under the name; null too, with an alert,
  // when the document's type doesn't declare the migrator.
  DocumentMigrator* documentMigrator(const std::string& name);
  bool isMigrated() const;
  const std::vector<std::string>& executedMigrators() const;

  // Saving and closing
  // On the UI thread. Writes the marked assets to path(), and the changed documents that this one references to theirs;
  // a document without marks that has a file is left alone. Whoever makes, erases or renames an asset, or gives the
  // document another name or active asset, marks the document, as after a change of entities: else nothing is written.
  // A file is replaced whole or not at all: after a failure the old one is as it was, and the document can be saved
  // again. The status of a success may hold warnings of what could not be stored. Refused in the middle of a save, a
  // copy, an undo or a close of the document, onto a file that it references, and for a changed copy that others
  // reference. A referenced document that a worker owns is left out.
  // False without an error: the file is read-only, as a warning says, or a handler of the application has cancelled it.
  // A receiver that cancels it gives the error (DocumentEvent::cancelSave). A file of an older version is only written
  // when a handler allows it (IDocMgmtHandler::onSavingMigratedFiles).
  bool save(Status&, std::shared_ptr<NWReqInfo> = {});
  // Saves an out-of-date cloud document as the newest version of its design. Any other document is left alone.
  bool saveAsLatest(Status&, std::shared_ptr<NWReqInfo>);
  // The document becomes the file at the path, with a new identifier. After a failure both old files are whole; the
  // document keeps the new path, and a save tries again. The path of another open document is refused, and so is that
  // of a file that this one references. A copy that was opened for reference ceases to be one.
  // Open documents that reference this one follow it to the new file. Their own files don't know that before they are
  // saved, so whoever wants it to last marks them (markDirty).
  void saveAs(const std::wstring& path, Status&);
  // Writes all assets as a new document, as DocumentMgr::writeToDiskAsANewDocument does. This one stays as it is. When
  // references are dropped, closed assets that refer to other documents are left out, with a warning.
  void saveCopyAs(const std::wstring& path, Status&, bool omitLinks, bool dropXAssetRefsOutsideSave);
  // The application calls it when the cloud has taken the saved version; links and the active asset's adapter are told.
  void finaliseSave(const std::wstring& lineageUrn);
  // Copies the active asset's preview to the active asset of the package at the path. Also false while a document is
  // open from that package.
  bool saveThumbnailToAutoVersionFile(const std::wstring& path);
  // Saves nothing. True: the document is deleted with its assets. So are the documents that it referenced, unless
  // something else locks them, even if the application has opened them.
  // False: the document is locked, or the call comes from a receiver of events inside a save, an undo and the like.
  // False also when the document has leaked: it is closed, but somebody still refers to its entities.
  // When only an undo in another document may need this one again, it stays in memory for that, but its changes are
  // given up and no save writes them. The first such close answers true, a later one false.
  bool close();

  // Contexts and read-write chains
  Document* contextDocumentForRWOpen() const;
  std::wstring contextFolderName() const;
  std::set<Document*> topLevelDocumentsContext() const;
  void updateContext();        // Notes the top-level documents that are being opened and reach this one.
  void recalculateRWChains();  // From the links; only for a document that transacts and is not open for reference.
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
