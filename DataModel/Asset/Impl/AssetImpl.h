#pragma once
#include "DataModel/Asset/Asset.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/AutoSave/BackupMarks.h"
#include "Platform/Events/Event.h"

#include <map>
#include <set>
#include <string_view>
#include <utility>

namespace Qv {
class AddIn;
class AssetMigrators;
class Blob;
class BlobHistory;
class BlobLists;
struct ExternalCopy;
class LinkInfo;
class SaveContext;

class AssetImpl {
public:
  AssetImpl(Asset*, Document*, const std::wstring& name, const AssetType*, const boost::uuids::uuid& guid, bool hidden,
            DataModelUuidGenerator*, std::shared_ptr<const AssetSubType>);
  ~AssetImpl();
  AssetImpl(const AssetImpl&) = delete;
  AssetImpl& operator=(const AssetImpl&) = delete;

  Document* document() const { return m_pDocument; }
  const std::wstring& name() const { return m_name; }
  const boost::uuids::uuid& guid() const { return m_guid; }
  const boost::uuids::uuid& revisionGuid() const { return m_revisionGuid; }
  void revisionGuid(const boost::uuids::uuid&);
  boost::uuids::uuid currentRevision() const;  // the same as revisionGuid(), but any thread may call it
  unsigned sessionWideID() const { return m_sessionWideID; }
  const AssetType* assetType() const { return m_pAssetType; }
  const std::shared_ptr<const AssetSubType>& assetSubType() const { return m_pAssetSubType; }
  void assetSubType(std::shared_ptr<const AssetSubType> subType) { m_pAssetSubType = std::move(subType); }
  bool ignoreSubType() const { return m_bIgnoreSubType; }
  void ignoreSubType(bool ignore) { m_bIgnoreSubType = ignore; }
  AssetAdapter* adapter() const { return m_pAdapter; }
  void adapter(AssetAdapter*);
  std::wstring toString() const;

  // ---- Creation and life cycle ----
  void postCreate();
  void loaded();  // marks the asset as clean and on disk
  void notifyOfHalfOpen();
  bool isOnDisk() const { return m_bOnDisk; }
  bool isSilent() const { return m_bSilent; }
  bool isAddInMissing() const { return m_bAddInMissing; }
  void isAddInMissing(bool missing) { m_bAddInMissing = missing; }
  bool fullyInitialized() const { return m_bFullyInitialized; }
  void fullyInitializeIfNeeded(Status&);
  // Loads the asset before an edit, since changes of an asset that isn't loaded are not recorded. Does nothing on a
  // worker. When the load fails, the edit goes on all the same, since it may be there to delete the asset. A migrator
  // may erase the asset during the load.
  void loadForEdit();
  void finalizeInitialization();
  void addEntityToInitializeLater(const PassiveRef<Entity>&);
  bool close();
  void erase(Status&);
  bool isClosing() const { return m_bClosing; }  // true as soon as the close has begun, whatever state the asset is in
  bool isInUse() const { return m_nBusy != 0; }  // Occupation lists what this forbids
  bool hasUnwritableChanges() const {
    return m_bAddInMissing && m_bSegmentsLoaded && m_changeType == EChangeType::eDirty;
  }

  // The asset's state in its document, and the transitions. An asset owns its name and the package folder of that name
  // only while it belongs to the document. After it has left, another asset may take both.
  bool belongsToDocument() const { return m_state == EState::ePresent; }
  bool isListed() const { return m_state == EState::ePresent || m_state == EState::eLeaving; }
  bool isLeaving() const { return m_state == EState::eLeaving; }
  bool undone() const { return m_state == EState::eUndone; }
  bool isMarkedForDelete() const { return m_state == EState::eDeleted; }
  bool isLeaked() const { return m_state == EState::eLeaked; }
  void startLeaving();  // begins an undo, redo or abort that will end with setUndone(), setAborted() or deleteAgain()
  bool setUndone();
  void setAborted();  // fires no event; deleteAgain() does that in a later task
  void markForDelete(Status&);
  void deleteAgain();
  void clearUndone();
  void clearMarkedForDelete();

  // ---- Change state ----
  EChangeType changeType() const { return m_changeType; }
  void clearChange() { m_changeType = EChangeType::eClean; }
  void restoreChange(EChangeType);  // puts the mark back after a failed save, without events
  void markChange(EChangeType, bool newRevision);
  void markHardSmudge();
  void markMigrating();
  bool isDirty(bool askAdapter) const;
  bool canMarkDirty();
  bool needsAutoSave() const;
  void markNeedsAutoSave();  // marks the asset and its document
  // Called for each change of the asset's entities or blobs. The application marks the asset later or not at all. The
  // asset needs a backup when a save would write the change, or when the last backup may now be out of date.
  void noteUnmarkedChange();
  // Whether the asset is clean though it has changed since the request with this number began.
  bool lacksMarkSince(std::uint64_t request) const {
    return m_changeType == EChangeType::eClean && m_unmarkedIn >= request;
  }
  bool isAutoSaving() const;
  bool isPendingSave() const { return m_bPendingSave; }
  void pendingSave(bool pending) { m_bPendingSave = pending; }
  void noteLastingChange();  // notes a change that the stored manifest lacks and that no undo takes back
  // Another program may have written into the file that holds the asset, instead of replacing the file. Then the next
  // save writes all loaded data anew. Data that isn't loaded may be lost. A save can't write an asset with lost data,
  // and says so.
  void noteOverwrittenFile(bool isOverwritten);
  bool isLost() const { return m_bLost; }
  std::wstring lostText() const { return lostText(m_name, m_pDocument); }
  static std::wstring lostText(const std::wstring& name, const Document*);

  // ---- Hidden assets ----
  bool isHidden() const { return m_bHidden; }
  void hidden(bool);
  Asset* parentAsset() const { return m_pParentAsset; }
  void parentAsset(Asset*);
  // The parent's guid from the file. notifyOfHalfOpen() uses it to find the parent.
  void parentAssetGuid(const std::wstring& guid) { m_parentAssetGuid = guid; }
  void makeVisible();
  const std::vector<Asset*>& hiddenChildAssets() const { return m_hiddenChildAssets; }
  void hiddenAssets(std::vector<Asset*>&, bool directOnly) const;
  bool _addHiddenChild(Asset*);
  bool _removeHiddenChild(Asset*);

  // ---- Segments ----
  void _add(Segment*);
  void _remove(Segment*);
  const std::vector<Segment*>& allSegments() const { return m_segments; }
  unsigned segments() const { return static_cast<unsigned>(m_segments.size()); }
  bool contains(const Segment*) const;
  Segment* segment(unsigned index) const;
  Segment* segment(const std::string& name) const;
  Segment* segment(const SegmentType*) const;
  Segment* segment(SegmentType::EVelkornType) const;
  Segment* segmentWithId(unsigned id) const;
  std::vector<Segment*> segmentsInOrder() const;
  void initDefaultSegments();
  unsigned nextAvailableSegmentId(bool increment);
  void nextAvailableSegmentId(unsigned id) { m_nextAvailableSegmentId = id; }
  ZipFolder* segmentFolder(const Segment*);  // the folder into which the segment is written
  void renumberSegmentFolders();             // call this before the asset is written
  bool segmentsLoaded() const { return m_bSegmentsLoaded; }
  void segmentsLoaded(bool loaded) { m_bSegmentsLoaded = loaded; }
  bool lacksSegments() const;  // also true after only some of the segments were loaded
  // Whether some segments aren't loaded yet and are stored in XML. Such segments have no table of the links that they
  // use. The form of the document doesn't show this: a copy in binary form keeps the folders of XML assets that were
  // never loaded.
  bool hasUnreadXml() const;
  bool isLoadingCopiedAsset() const { return m_bLoadingCopiedAsset; }
  void isLoadingCopiedAsset(bool loading);
  Asset* sourceAsset() const { return m_pSourceAsset; }
  void sourceAsset(Asset* source) { m_pSourceAsset = source; }

  // ---- Migration ----
  AssetMigrators& migrators() const { return *m_pMigrators; }
  bool isBehind();  // true when the data that isn't loaded yet needs a migration, and so can only be loaded as a whole
  void discardSegmentsFrom(unsigned index);  // closes the segments that migrators have made during a failed load
  bool canInitializeNow() const;
  bool awaitsMigrators() const;
  void markChangedByMigration();
  bool isMigrating();
  bool isMigrated();
  void markMigrated();
  void clearMigrated();
  unsigned persistedVersion() const { return m_persistedVersion; }
  void persistedVersion(unsigned version) { m_persistedVersion = version; }

  // Blobs. While a save context is attached, blobs are made in that context, and looked up by name there.
  BlobLists& blobLists() const;
  BlobLists& ownBlobLists() const { return *m_pBlobLists; }
  BlobHistory& blobHistory() const { return *m_pBlobHistory; }
  unsigned blobs() const;
  Blob* blob(unsigned index) const;
  unsigned blobFolders() const;
  IBlobFolder* blobFolder(unsigned index) const;
  IBlobFolder* blobFolder(const std::wstring& name, bool isBlobFolder, bool create);
  ZipFolder* blobZipFolder(const std::wstring& name, bool addSuffix, bool isBlobFolder, bool create);
  void clearBlobFolderZipCaches();
  void loadBlobFoldersAndParts();
  // Move the files of external parts to the document's path, or copy them along with the asset's folder.
  void moveExternalFiles(Status&);
  void copyExternalRecords(const ZipFolder& copy, const std::wstring& path, std::vector<ExternalCopy>& toMake,
                           Status&) const;
  // The keys are the relative places of the external records.
  std::map<std::wstring, std::wstring> externalFileBases() const;

  // ---- References to other assets ----
  XAssetRef* addAssetRef(Asset* target, std::wstring& linkName, LinkMgmtType::ELinkType, LinkMgmtType::EPathType);
  XAssetRef* addAssetRef(Asset* target, const std::wstring& linkName, const boost::uuids::uuid& targetAsset,
                         const boost::uuids::uuid& savedTargetRevision, unsigned useCount, LinkMgmtType::ELinkType,
                         const boost::uuids::uuid& savedPhysicalChange);
  XAssetRef* addUnresolvedAssetRef(const std::wstring& versionUrn, const std::wstring& linkName,
                                   const boost::uuids::uuid& targetAsset, const boost::uuids::uuid& savedTargetRevision,
                                   const std::wstring& targetDocumentPath, unsigned useCount, LinkMgmtType::ELinkType,
                                   LinkMgmtType::EPathType, LinkMgmtType::ELinkStatus,
                                   const boost::uuids::uuid& savedPhysicalChange);
  // Gives a reference its missing target. False when that would close a cycle.
  bool bindAssetRef(XAssetRef*, Asset* target);
  bool removeAssetRef(const std::wstring& linkName);
  bool removeAssetRef(const Asset* target);
  bool removeAssetRef(const XAssetRef*, bool force);
  void clearAssetRefs();
  unsigned refdAssets() const { return static_cast<unsigned>(m_refdAssets.size()); }
  XAssetRef* xAssetRef(unsigned index) const;
  XAssetRef* xAssetRef(const Asset* target) const;
  XAssetRef* xAssetRef(const boost::uuids::uuid& targetAsset, const std::wstring& linkName) const;
  XAssetRef* xAssetRef(const XSegEntityRef*, const boost::uuids::uuid& targetAsset) const;
  // Call this for a reference of this asset, or for its copy in a save.
  void linkName(XAssetRef*, const std::wstring& name);
  Asset* refdAsset(unsigned index) const;
  // Any thread may call these two, even while another thread changes the references. targets() leaves out missing
  // assets.
  std::vector<Asset*> targets(bool skipAuxiliary = false) const;
  bool lacksTargets() const;
  void refdAssets(std::vector<Asset*>&, bool direct, bool includeSelf, bool skipAuxiliary) const;
  void collectRefdAssets(std::vector<Asset*>&, bool skipAuxiliary) const;
  void collectRefdAssetsToLoad(std::vector<Asset*>&, bool skipAuxiliary) const;
  bool isRefdBy(const Asset*) const;
  bool isAssetRefd(const Asset*, bool directOnly, bool byDocument) const;
  bool isAssetRefdOnly(const Asset*, bool directOnly) const;
  bool needAudit() const;
  void markXAssetRefAsResolved(const Asset* target);
  void notifyOutOfContextChange();

  // ---- Locks, package folders, saving ----
  void addLock() { ++m_nLockCount; }
  void releaseLock();
  int lockCount() const { return m_nLockCount; }
  // Only the threads of a backup get the context of that backup.
  SaveContext* saveContext() const {
    AutoSaveGate::pass(m_pDocument);
    return m_pSaveContext;
  }
  void saveContext(SaveContext*);  // null detaches the context
  // True while the asset is written to another place, and for a new copy until it is loaded. Backups don't count.
  bool isBeingCopied() const { return m_bBeingCopied; }
  std::wstring folderName() const;
  ZipFolder* assetFolder(bool create);  // the folder into which the asset is written
  // The folder in which the asset is stored. While the asset is deleted, this folder is not part of the package.
  ZipFolder* packageAssetFolder() const;
  void preSave();
  void fireSaving();
  void removeUnusedBlobsAfterSave(Status&);
  // Releases the document's former file. Otherwise, a deleted or undone asset would keep it on the disk.
  void leaveReplacedFile();
  bool rename(Status&, const std::wstring& name);
  const std::unordered_map<std::string, std::wstring>& properties() const { return m_properties; }
  void properties(std::unordered_map<std::string, std::wstring>);
  std::optional<std::wstring> property(const std::string& key) const;  // any thread may call it
  bool property(const std::string& key, const std::wstring& value);    // false when the property had this value already

private:
  // While a Busy object lives, the asset and its document refuse to close. Calls of the add-in, the adapter and the
  // handlers need one. Events about the asset protect it by themselves.
  class Busy {
  public:
    explicit Busy(AssetImpl*);
    ~Busy();
    Busy(const Busy&) = delete;
    Busy& operator=(const Busy&) = delete;

  private:
    AssetImpl* const m_pAsset;
  };
  void noteCopying();  // call this after each change that isBeingCopied() depends on
  class Initializing;
  struct DeferredEntities;
  enum class EState {
    ePresent,
    eLeaving,  // the asset is still listed, while a replay takes it out of the document
    eUndone,   // The asset's creation was undone or aborted. A redo brings it back.
    eDeleted,  // The asset is marked for delete. An undo brings it back.
    eLeaked    // The asset was closed, but somebody still holds entities of it. It can only be closed again.
  };

  LockWord& lockWord() const;        // the lock of the save context, while one is attached
  AddIn* addIn() const;              // the add-in of the sub-type, or else of the type
  bool isBelow(const Asset*) const;  // true for the asset itself and its hidden descendants
  bool isBelowChildOf(const Asset*) const;
  std::wstring lockedText() const;
  std::wstring closeRefusal() const;
  bool outlivesClose() const;  // true when the package keeps the asset after its close
  bool canStayAsStored();      // returns false, with an alert, when the package can't keep the asset
  bool isNeededByClosedAsset(Status&) const;
  void leaveHistory();
  void reportUninitialized(Status&) const;
  static bool loadWithAddIns(const std::vector<Asset*>&, Status&);
  void completeByAddIn(Status&);
  boost::uuids::uuid newRevision();
  void fireDeleting(Event::ETiming);
  void setAside(EState);
  void activateAnother();
  void unlinkFromDocument();
  void detachFolder();
  void sweepBlobs();
  void deleteExternalFilesAfterSave() const;
  void relinkToDocument();
  XAssetRef* waitingRefTo(const Asset* target) const;
  XAssetRef* addReference(XAssetRef*);
  std::vector<Asset*> lastBelowFirst(bool skipAuxiliary) const;
  bool isTargetStillNeeded() const;
  void releaseRef(XAssetRef*);
  void resetDocTransactorEntityIfHere();
  std::vector<Segment*> segmentsToClose() const;
  bool closeSegments();
  void fireClosing(const std::vector<Segment*>& segments) const;

  // Identifies a reference into another document by the name of its link and the target's guid. The reference owns the
  // text of the name.
  using LinkedAsset = std::pair<std::wstring_view, boost::uuids::uuid>;
  static LinkedAsset linkedAsset(const XAssetRef*);

  Asset* const m_pAsset;
  const AssetType* const m_pAssetType;
  std::shared_ptr<const AssetSubType> m_pAssetSubType;
  AssetAdapter* m_pAdapter = nullptr;  // owned
  Document* const m_pDocument;
  std::vector<Segment*> m_segments;
  unsigned m_nextAvailableSegmentId = 0;
  const std::unique_ptr<BlobLists> m_pBlobLists;
  const std::unique_ptr<BlobHistory> m_pBlobHistory;
  const boost::uuids::uuid m_guid;
  boost::uuids::uuid m_revisionGuid;
  std::vector<XAssetRef*> m_refdAssets;  // owned
  std::multimap<const Asset*, XAssetRef*> m_refsByTarget;
  std::multimap<LinkedAsset, XAssetRef*> m_refsByLink;  // contains only references into other documents
  std::wstring m_name;
  std::atomic<EChangeType> m_changeType = EChangeType::eClean;  // workers that load set this and m_bMigrating
  std::atomic<int> m_nLockCount = 0;                            // any thread may ask DocumentMgr for this and m_state
  std::atomic<unsigned> m_nBusy = 0;
  BackupMarks::Mark m_backupMark = 0;
  std::atomic<std::uint64_t> m_unmarkedIn = 0;  // see DocumentImpl::noteUnmarkedChange
  std::atomic<EState> m_state = EState::ePresent;
  bool m_bOnDisk = false;
  const bool m_bSilent;
  std::atomic<bool> m_bAddInMissing = false;  // any thread may set it when it meets an unknown class
  bool m_bFullyInitialized = false;
  bool m_bFullyInitializing = false;
  bool m_bInitialized = false;
  bool m_bSegmentsLoaded = false;
  bool m_bLoadingCopiedAsset = false;
  bool m_bBeingCopied = false;
  bool m_bClosing = false;
  std::atomic<bool> m_bPendingSave = false;
  std::atomic<bool> m_bLost = false;
  std::atomic<bool> m_bMigrating = false;
  bool m_bMigrated = false;
  bool m_bIgnoreSubType = false;
  bool m_bHidden;
  std::unique_ptr<DeferredEntities> m_pEntitiesToInitializeLater;
  unsigned m_persistedVersion;
  const std::unique_ptr<AssetMigrators> m_pMigrators;
  Asset* m_pParentAsset = nullptr;
  std::wstring m_parentAssetGuid;
  std::vector<Asset*> m_hiddenChildAssets;
  std::set<Asset*> m_formerChildAssets;  // The children that were deleted or undone. They may have been closed since.
  SaveContext* m_pSaveContext = nullptr;
  mutable LockWord m_lock;  // guards the revision, the properties and the references, which other threads read
  unsigned m_sessionWideID;
  Asset* m_pSourceAsset = nullptr;
  // The package folder while the asset is deleted or undone. It is not part of the package then.
  ZipFolder* m_pDetachedFolder = nullptr;
  DataModelUuidGenerator* m_pUuidGenerator;  // owned
  std::unordered_map<std::string, std::wstring> m_properties;
};
}
