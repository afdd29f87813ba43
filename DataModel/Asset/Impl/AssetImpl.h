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
  boost::uuids::uuid currentRevision() const;  // revisionGuid() for any thread
  unsigned sessionWideID() const { return m_sessionWideID; }
  const AssetType* assetType() const { return m_pAssetType; }
  const std::shared_ptr<const AssetSubType>& assetSubType() const { return m_pAssetSubType; }
  void assetSubType(std::shared_ptr<const AssetSubType> subType) { m_pAssetSubType = std::move(subType); }
  bool ignoreSubType() const { return m_bIgnoreSubType; }
  void ignoreSubType(bool ignore) { m_bIgnoreSubType = ignore; }
  AssetAdapter* adapter() const { return m_pAdapter; }
  void adapter(AssetAdapter*);
  std::wstring toString() const;

  // Creation and life cycle
  void postCreate();
  void loaded();  // clean and on disk
  void notifyOfHalfOpen();
  bool isOnDisk() const { return m_bOnDisk; }
  bool isSilent() const { return m_bSilent; }
  bool isAddInMissing() const { return m_bAddInMissing; }
  void isAddInMissing(bool missing) { m_bAddInMissing = missing; }
  bool fullyInitialized() const { return m_bFullyInitialized; }
  void fullyInitializeIfNeeded(Status&);
  void finalizeInitialization();
  void addEntityToInitializeLater(const PassiveRef<Entity>&);
  bool close();
  void erase(Status&);
  bool isClosing() const { return m_bClosing; }  // possible in any state
  bool isInUse() const { return m_nBusy != 0; }  // Occupation tells what that forbids
  bool hasUnwritableChanges() const {
    return m_bAddInMissing && m_bSegmentsLoaded && m_changeType == EChangeType::eDirty;
  }

  // Its state in the document, and the transitions. An asset has its name and the package folder of that name only as
  // long as it belongs to the document; another one may take them after it left.
  bool belongsToDocument() const { return m_state == EState::ePresent; }
  bool isListed() const { return m_state == EState::ePresent || m_state == EState::eLeaving; }
  bool isLeaving() const { return m_state == EState::eLeaving; }
  bool undone() const { return m_state == EState::eUndone; }
  bool isMarkedForDelete() const { return m_state == EState::eDeleted; }
  bool isLeaked() const { return m_state == EState::eLeaked; }
  void startLeaving();  // a replay begins that ends with setUndone, setAborted or deleteAgain
  bool setUndone();
  void setAborted();  // tells nobody, until it is marked for delete
  void markForDelete(Status&);
  void deleteAgain();
  void clearUndone();
  void clearMarkedForDelete();

  // Change state
  EChangeType changeType() const { return m_changeType; }
  void clearChange() { m_changeType = EChangeType::eClean; }
  void restoreChange(EChangeType);  // after a save that failed; nobody is told
  void markChange(EChangeType, bool newRevision);
  void markHardSmudge();
  void markMigrating();
  bool isDirty(bool askAdapter) const;
  bool canMarkDirty();
  bool needsAutoSave() const;
  void markNeedsAutoSave();  // and its document
  // Comes with each change of its entities or blobs, which the application marks later or not at all. The asset needs
  // a backup when a save would write the change, or when the last backup may now be out of date.
  void noteUnmarkedChange();
  bool isAutoSaving() const;
  bool isPendingSave() const { return m_bPendingSave; }
  void pendingSave(bool pending) { m_bPendingSave = pending; }
  void noteLastingChange();  // one that the stored manifest lacks and no undo takes back
  // Another program may have written into the file that holds the asset, instead of replacing it. Then the next save
  // writes anew what is loaded. Data that isn't loaded may be lost: no save can write such an asset, and each says so.
  void noteOverwrittenFile(bool isOverwritten);
  bool isLost() const { return m_bLost; }
  std::wstring lostText() const { return lostText(m_name, m_pDocument); }
  static std::wstring lostText(const std::wstring& name, const Document*);

  // Hidden assets
  bool isHidden() const { return m_bHidden; }
  void hidden(bool);
  Asset* parentAsset() const { return m_pParentAsset; }
  void parentAsset(Asset*);
  void parentAssetGuid(const std::wstring& guid) { m_parentAssetGuid = guid; }  // as stored; resolved at half-open
  void makeVisible();
  const std::vector<Asset*>& hiddenChildAssets() const { return m_hiddenChildAssets; }
  void hiddenAssets(std::vector<Asset*>&, bool directOnly) const;
  bool _addHiddenChild(Asset*);
  bool _removeHiddenChild(Asset*);

  // Segments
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
  ZipFolder* segmentFolder(const Segment*);  // where the segment is written
  void renumberSegmentFolders();             // before the asset is written
  bool segmentsLoaded() const { return m_bSegmentsLoaded; }
  void segmentsLoaded(bool loaded) { m_bSegmentsLoaded = loaded; }
  bool lacksSegments() const;  // also after a load of some of them
  // Whether segments that aren't loaded are stored in XML, where they have no table of the links that they use. The
  // document's own form doesn't tell: a copy in binary form takes over the folders of assets in XML that nobody has
  // loaded.
  bool hasUnreadXml() const;
  bool isLoadingCopiedAsset() const { return m_bLoadingCopiedAsset; }
  void isLoadingCopiedAsset(bool loading);
  Asset* sourceAsset() const { return m_pSourceAsset; }
  void sourceAsset(Asset* source) { m_pSourceAsset = source; }

  // Migration
  AssetMigrators& migrators() const { return *m_pMigrators; }
  bool isBehind();                           // what is still to load is older in some way, and can only be loaded whole
  void discardSegmentsFrom(unsigned index);  // closes those that migrators have made in a load that failed
  bool canInitializeNow() const;
  bool awaitsMigrators() const;
  void markChangedByMigration();
  bool isMigrating();
  bool isMigrated();
  void markMigrated();
  void clearMigrated();
  unsigned persistedVersion() const { return m_persistedVersion; }
  void persistedVersion(unsigned version) { m_persistedVersion = version; }

  // Blobs. While a save context is attached, those that are made and looked up by name are the context's.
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
  // The files of external parts follow the document to its path, or go with a copy of the asset's folder to another.
  void moveExternalFiles(Status&);
  void copyExternalRecords(const ZipFolder& copy, const std::wstring& path, std::vector<ExternalCopy>& toMake,
                           Status&) const;
  std::map<std::wstring, std::wstring> externalFileBases() const;  // of its records, by their relative places

  // References to other assets
  XAssetRef* addAssetRef(Asset* target, std::wstring& linkName, LinkMgmtType::ELinkType, LinkMgmtType::EPathType);
  XAssetRef* addAssetRef(Asset* target, const std::wstring& linkName, const boost::uuids::uuid& targetAsset,
                         const boost::uuids::uuid& savedTargetRevision, unsigned useCount, LinkMgmtType::ELinkType,
                         const boost::uuids::uuid& savedPhysicalChange);
  XAssetRef* addUnresolvedAssetRef(const std::wstring& versionUrn, const std::wstring& linkName,
                                   const boost::uuids::uuid& targetAsset, const boost::uuids::uuid& savedTargetRevision,
                                   const std::wstring& targetDocumentPath, unsigned useCount, LinkMgmtType::ELinkType,
                                   LinkMgmtType::EPathType, LinkMgmtType::ELinkStatus,
                                   const boost::uuids::uuid& savedPhysicalChange);
  bool bindAssetRef(XAssetRef*, Asset* target);  // a reference without a target; false when that would close a cycle
  bool removeAssetRef(const std::wstring& linkName);
  bool removeAssetRef(const Asset* target);
  bool removeAssetRef(const XAssetRef*, bool force);
  void clearAssetRefs();
  unsigned refdAssets() const { return static_cast<unsigned>(m_refdAssets.size()); }
  XAssetRef* xAssetRef(unsigned index) const;
  XAssetRef* xAssetRef(const Asset* target) const;
  XAssetRef* xAssetRef(const boost::uuids::uuid& targetAsset, const std::wstring& linkName) const;
  XAssetRef* xAssetRef(const XSegEntityRef*, const boost::uuids::uuid& targetAsset) const;
  void linkName(XAssetRef*, const std::wstring& name);  // of one that it owns, or of a copy for a save
  Asset* refdAsset(unsigned index) const;
  // These two may also be asked of an asset whose references another thread is changing. targets() leaves out those
  // that are missing.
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

  // Locks, package folders, saving
  void addLock() { ++m_nLockCount; }
  void releaseLock();
  int lockCount() const { return m_nLockCount; }
  SaveContext* saveContext() const {  // a backup's only on the threads of that backup
    AutoSaveGate::pass(m_pDocument);
    return m_pSaveContext;
  }
  void saveContext(SaveContext*);  // null detaches
  // The asset is written to another place, where its blobs go, or waits for the load that completes it as a copy.
  // Backups don't count.
  bool isBeingCopied() const { return m_bBeingCopied; }
  std::wstring folderName() const;
  ZipFolder* assetFolder(bool create);    // where the asset is written
  ZipFolder* packageAssetFolder() const;  // where it is stored; while it is deleted, that folder is out of the package
  void preSave();
  void fireSaving();
  void removeUnusedBlobsAfterSave(Status&);
  void leaveReplacedFile();  // the document's former one, which a deleted or undone asset would keep on the disk
  bool rename(Status&, const std::wstring& name);
  const std::unordered_map<std::string, std::wstring>& properties() const { return m_properties; }
  void properties(std::unordered_map<std::string, std::wstring>);
  std::optional<std::wstring> property(const std::string& key) const;  // for any thread
  bool property(const std::string& key, const std::wstring& value);    // false: it has that value already

private:
  // While one lives the asset and its document refuse to close. It is for calls of the add-in, the adapter and the
  // handlers; events about the asset guard themselves.
  class Busy {
  public:
    explicit Busy(AssetImpl*);
    ~Busy();
    Busy(const Busy&) = delete;
    Busy& operator=(const Busy&) = delete;

  private:
    AssetImpl* const m_pAsset;
  };
  void noteCopying();  // after each change that isBeingCopied() depends on
  class Initializing;
  struct DeferredEntities;
  enum class EState {
    ePresent,
    eLeaving,  // still listed, while a replay takes it out of the document
    eUndone,   // its creation was undone or aborted; a redo brings it back
    eDeleted,  // marked for delete; an undo brings it back
    eLeaked    // closed, but somebody holds entities of it: it is only fit for another close
  };

  LockWord& lockWord() const;        // the save context's while one is attached
  AddIn* addIn() const;              // of the sub-type, else of the type
  bool isBelow(const Asset*) const;  // it is that asset or one of its hidden descendants
  bool isBelowChildOf(const Asset*) const;
  std::wstring lockedText() const;
  std::wstring closeRefusal() const;
  bool outlivesClose() const;  // in the package
  bool canStayAsStored();      // false, with an alert, while the file needs a newer state of the asset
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

  // Identifies a reference into another document: the name of its link, whose text it owns, and the target's guid.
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
  std::multimap<LinkedAsset, XAssetRef*> m_refsByLink;  // into other documents
  std::wstring m_name;
  std::atomic<EChangeType> m_changeType = EChangeType::eClean;  // set by workers that load, as is m_bMigrating
  std::atomic<int> m_nLockCount = 0;                            // Any thread may ask DocumentMgr for this and m_state.
  std::atomic<unsigned> m_nBusy = 0;
  BackupMarks::Mark m_backupMark = 0;
  std::atomic<EState> m_state = EState::ePresent;
  bool m_bOnDisk = false;
  const bool m_bSilent;
  std::atomic<bool> m_bAddInMissing = false;  // set by whatever thread meets an unknown class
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
  std::set<Asset*> m_formerChildAssets;  // deleted or undone as its children; they may have ended since
  SaveContext* m_pSaveContext = nullptr;
  mutable LockWord m_lock;  // guards the revision, the properties and the references, which other threads look at
  unsigned m_sessionWideID;
  Asset* m_pSourceAsset = nullptr;
  ZipFolder* m_pDetachedFolder = nullptr;    // out of the package while the asset is deleted or undone
  DataModelUuidGenerator* m_pUuidGenerator;  // owned
  std::unordered_map<std::string, std::wstring> m_properties;
};
}
