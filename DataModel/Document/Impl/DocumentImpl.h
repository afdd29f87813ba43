#pragma once
#include "DataModel/AutoSave/BackupMarks.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/AssetList.h"
#include "DataModel/Document/Impl/AssetNames.h"
#include "DataModel/Document/Impl/DocumentUse.h"
#include "DataModel/Document/Impl/FileRequest.h"
#include "DataModel/Links/LinkMgmtType.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Refs/PassiveRef.h"
#include "Platform/Base/Status.h"
#include "Platform/Objects/Operations.h"
#include "Platform/Streams/Json.h"
#include "Platform/Streams/ZipPackage.h"

#include <atomic>
#include <functional>
#include <list>
#include <optional>
#include <set>

namespace Qv {
class ArchiveFolder;
class ClosedAssets;
class DataModelTransactor;
class DocTransactorEntity;
class DocumentMigrators;
class DocumentSaveContext;
class ExternalFiles;
class IROInspector;
class LinkMgr;
class Ownership;
struct Redirections;
class XMLNode;

// The data from which the displayed name of a document is made.
struct DocumentNames {
  std::wstring path, name;
  bool isCloud = false, isRecovered = false;

  std::wstring displayName() const;  // asks the application for the version of a cloud document
  std::wstring displayNameWithoutVersion() const;
};

class DocumentImpl {
public:
  DocumentImpl(Document*, DocumentType*, const std::wstring& path);
  ~DocumentImpl();
  DocumentImpl(const DocumentImpl&) = delete;
  DocumentImpl& operator=(const DocumentImpl&) = delete;

  // Make new documents, which aren't registered yet. The first returns null without an asset type or sub-type.
  static Document* make(const AssetType*, const AssetSubType*, Status&, const std::wstring& extension);
  static Document* make();

  // Opening. After a failure, nothing of the document is left.
  static Document* makeByOpen(const FileRequest&, Status&);  // the document isn't registered yet
  // Call this when the document has been registered. `isRoot` is false when it was opened because another document
  // references it.
  void postOpen(bool isRoot = true);
  // The time of a version in the past. Otherwise empty.
  static std::wstring timeStamp(const std::shared_ptr<DocumentNode>&);
  // The steps of a DocumentNest. readFile() reads a file without its references. The document is "opening" until one of
  // the other three is called. After the last two, nothing of the document is left.
  static Document* readFile(const FileRequest&, const std::wstring& realPath, Status&);
  void finishOpening();
  void failOpening(Status&, const std::wstring& timeStamp);  // the status has the reason, and gets further messages
  void discardOpening();                                     // for a document that wasn't needed after all

  // For threads that don't own the document. The owner changes the assets, names and paths under the lock, but reads
  // them without it. The question must not take the lock again or call the application.
  template <class Question>
  auto ask(Question question) const {
    const ScopedLock lock(m_lockWord, ScopedLock::eReader);
    return question(*this);
  }

  // ---- Identity and state ----
  DocumentType* documentType() const { return m_pDocumentType; }
  void documentType(DocumentType* type) {
    m_pDocumentType = type;
    m_unknownType.reset();
  }
  // The document type of the file, if it isn't registered here. It is written back unchanged.
  struct UnknownType {
    std::string identifier;
    std::wstring name, extension, description;
  };
  const std::optional<UnknownType>& unknownType() const { return m_unknownType; }
  void unknownType(UnknownType type) { m_unknownType = std::move(type); }
  const boost::uuids::uuid& identifier() const { return m_identifier; }
  void identifier(const boost::uuids::uuid&, bool updateRegistry);
  const boost::uuids::uuid& currentVersion() const { return m_currentVersion; }
  void currentVersion(const boost::uuids::uuid& version) { m_currentVersion = version; }
  std::vector<boost::uuids::uuid>& previouslySavedVersions() { return m_previouslySavedVersions; }
  // All backups between two saves have this version. The next save lists it among the earlier versions of the file.
  // That shows that the file contains everything that these backups contain.
  const boost::uuids::uuid& backupVersion();
  unsigned persistedVersion() const { return m_nPersistedVersion; }
  void persistedVersion(unsigned version) { m_nPersistedVersion = version; }
  std::uint64_t lastSavedSoftwareVersion() const { return m_nLastSavedSoftwareVersion; }
  void lastSavedSoftwareVersion(std::uint64_t version) { m_nLastSavedSoftwareVersion = version; }
  const std::string& geLibVersion() const { return m_geLibVersion; }
  void geLibVersion(const std::string& version) { m_geLibVersion = version; }
  unsigned sessionWideID() const { return m_nSessionWideID; }
  bool isBinary() const;
  bool isOnDisk() const { return m_bOnDisk; }
  void onDisk(bool onDisk) { m_bOnDisk = onDisk; }
  bool isRecoveredFile() const { return m_bRecovered; }
  void isRecoveredFile(bool recovered) { m_bRecovered = recovered; }
  // True for a recovered document that may have been edited or made in a context, but isn't in one yet.
  bool awaitsRecoveredContext() const;
  bool documentOpening() const { return m_bDocumentOpening; }
  void documentOpening(bool opening) { m_bDocumentOpening = opening; }
  bool isClosing() const { return m_bDocumentClosing; }
  bool documentSaving() const { return m_bDocumentSaving; }
  void documentSaving(bool saving) { m_bDocumentSaving = saving; }
  const std::wstring& description() const { return m_description; }
  void description(const std::wstring& description) { m_description = description; }
  std::wstring toString(bool trimmed) const;

  // Flags for the application and for other parts of the library.
  struct Flags {
    bool allowEditsToReadOnly = false;
    bool needsManualAutoSave = false;
    bool supportsMultiWindow = false;
    bool managedByCommand = false;
    bool openedForTranslation = false;
    std::atomic<bool> openedFromArchive = false;
    // The file is an export or a copy of another design, so the document has got a new identifier.
    bool openedAsCopy = false;
    bool skipLoadingRefedAssetInfo = false;
    bool unlockNeeded = false;
    bool noUI = false;
    bool noGraphics = false;
    bool xrefMissing = false;  // this flag and the next one are used only while there is no transactor entity
    bool buComputeNeeded = false;
    // The stored JSON could not be read. It stays in the package until it is replaced.
    bool propertiesUnreadable = false;
    bool referenceDataUnreadable = false;
  };
  Flags& flags() { return m_flags; }
  const Flags& flags() const { return m_flags; }

  // ---- Change state ----
  EChangeType changeType() const { return m_eChangeType; }
  void markChange(EChangeType, bool newVersion);
  void clearChange(bool newVersion);
  // Notes an asset of another document that was saved with a null reference, because the file of this document lacks
  // the target: an undo had removed it, or this document was not saved. When this document is changed or saved the next
  // time, that asset is marked dirty, so that it is saved again.
  void addUserToComplete(Asset*);
  // The stamp changes whenever the document is marked dirty or clean, but not when it is smudged. Undo and redo restore
  // the stamp of the state to which they lead. If it was renewed since the recorded state, they mark the document
  // dirty.
  std::uint64_t changeStamp() const { return m_changeStamp; }
  void changeStamp(std::uint64_t stamp) { m_changeStamp = stamp; }
  void renewChangeStamp() { m_changeStamp = ++m_lastChangeStamp; }
  // Counts the changes that no undo takes back. The document was renamed or its links were changed. An asset was
  // erased, renamed, made visible or given another parent, or its sub-type, properties or references have changed. Or
  // an open transaction has lost its records.
  unsigned lastingChanges() const { return m_nLastingChanges; }
  void noteLastingChange() {
    ++m_nLastingChanges;
    noteUnrecordedChange();
  }
  // Each run of a request gets a number. When a clean asset is changed, the asset and the document note the last
  // number. So a run can find the assets that it has changed and that still lack a mark.
  static std::uint64_t beginRequest() { return ++s_requests; }
  void noteUnmarkedChange(std::atomic<std::uint64_t>& ofAsset) {
    const std::uint64_t request = s_requests;
    if (ofAsset != request) ofAsset = m_unmarkedIn = request;
  }
  bool lacksMarksSince(std::uint64_t request) const { return m_unmarkedIn >= request; }
  void noteUnrecordedChange() { m_unrecordedIn = s_requests.load(); }  // a change that no transaction records
  bool hasUnrecordedChangeSince(std::uint64_t request) const { return m_unrecordedIn >= request; }
  void markUpdatedFromOlderVersion();    // marks the document as smudged, without events
  bool updatedFromOlderVersion();        // also true while an asset is migrating
  bool isDirty(bool askAdapters) const;  // without the adapters, any thread may ask this
  bool isSmudge() const;
  void endUpdateFromOlderVersion();  // from now on the document counts as migrated
  bool isMigrated() const;           // true if the document was migrated since the last save
  void markMigrated() { m_bMigrated = true; }
  BackupMarks& backupMarks() { return m_backupMarks; }
  void markNeedsAutoSave() { m_backupMarks.mark(); }
  void clearNeedsAutoSave() { m_backupMarks.clear(); }  // also clears the marks of the assets
  bool needsAutoSave() const;

  // ---- Closing ----
  DocumentUse& use() { return m_use; }
  const DocumentUse& use() const { return m_use; }
  // For DocumentUse::close, which also closes the documents that lose their last lock by it.
  bool closeAlone();
  bool addCloseDelay();  // false when the document is closing already
  void removeCloseDelay();
  bool isInUse() const { return m_nBusy != 0; }  // Occupation lists what this forbids
  void enterBusy() { ++m_nBusy; }
  void leaveBusy() { --m_nBusy; }
  // While a Busy object lives, the document can't be closed. Operations that call the application need one. Events
  // about this document don't, since they refuse a close by themselves.
  class Busy {
  public:
    explicit Busy(DocumentImpl* document) : m_pDocument(document) { document->enterBusy(); }
    ~Busy() { m_pDocument->leaveBusy(); }
    Busy(const Busy&) = delete;
    Busy& operator=(const Busy&) = delete;

  protected:
    DocumentImpl* const m_pDocument;
  };
  // Like Busy, for the time while an asset closes. The last hooks of the asset run when the document doesn't list it
  // any more.
  class LosingAsset : public Busy {
  public:
    explicit LosingAsset(DocumentImpl* document) : Busy(document) { ++document->m_nLosing; }
    ~LosingAsset() { --m_pDocument->m_nLosing; }
  };
  bool isLosingAsset() const { return m_nLosing != 0; }
  bool isAnyAssetCopied() const { return m_nCopied != 0; }
  void countCopied(int change) { m_nCopied += change; }  // called by the assets
  // Like Busy, for the time while a save or a copy reads the document. Another thread that wants to take the document
  // has to wait.
  class Writing : public Busy {
  public:
    explicit Writing(DocumentImpl* document);
    ~Writing();
  };

  // ---- Transactions ----
  const std::shared_ptr<Ownership>& ownership() const { return m_pOwnership; }
  TransactionMgr* transactionMgr() const { return m_pTxnMgr; }
  DataModelTransactor* dataModelTransactor() const { return m_pDataModelTransactor; }
  bool isTransacting() const;
  bool startTransacting();
  bool stopTransacting();
  void resetDocTransactorEntity();  // moves the entity to another visible asset
  const StrongRef<DocTransactorEntity>& docTransactorEntity() const { return m_docTransactorEntity; }
  void docTransactorEntity(const StrongRef<DocTransactorEntity>& entity) { m_docTransactorEntity = entity; }

  // ---- Assets ----
  const std::vector<Asset*>& assets() const { return m_assets; }
  const std::vector<Asset*>& hiddenAssets() const { return m_hiddenAssets; }
  AssetList assetList(bool hidden) const;
  std::vector<Asset*> collectAllAssets() const;  // only assets in memory; first the visible ones, then the hidden ones
  // The closed assets, which belong to the document too.
  ClosedAssets& closedAssets() const { return *m_pClosedAssets; }
  // Calls `step`, which may call the application, for each asset that is still open at its turn.
  void forEachAsset(const std::function<void(Asset*)>& step) const;
  Asset* allAsset(unsigned index) const;
  Asset* asset(const boost::uuids::uuid&, bool hidden) const;
  Asset* activeAsset() const { return m_pActiveAsset; }
  bool activeAsset(Asset*);
  void addAsset(Asset*, bool hidden);
  void removeAsset(Asset*);
  // Removes an asset whose creation was undone or that is marked for delete. It is kept for the transactions.
  void detachAsset(Asset*);
  // Call this when the asset is brought back or finally closed.
  void forgetDetachedAsset(Asset* asset) { m_detachedAssets.erase(asset); }
  const std::set<Asset*>& detachedAssets() const { return m_detachedAssets; }
  std::vector<Asset*> findAssets(const AssetType*, const AssetSubType*, bool includeSubTypes) const;
  Asset* findAssetInRefdDocuments(const boost::uuids::uuid&) const;
  bool hasDirtyAsset(bool askAdapters) const;
  bool hasSmudgeAsset() const;
  bool hasAssetNamed(const std::wstring& name) const { return m_assetNames.contains(name); }
  std::wstring uniqueAssetName(const std::wstring& name) const { return m_assetNames.firstFree(name); }
  // Includes the names of closed assets, whose folders stay in the package.
  AssetNames& assetNames() { return m_assetNames; }
  Segment* docDataSegment();  // The document type's provider chooses it. Null without a provider.
  ZipPackage* zipPackage() const { return m_pZipPackage.get(); }
  void zipPackage(std::unique_ptr<ZipPackage>);
  // Tells the assets whether another program has overwritten the file. Each save, copy and backup calls it first.
  void noteOverwrittenFile() const;
  ExternalFiles& externalFiles() const { return *m_pExternalFiles; }
  ZipFolder* assetZipFolder(const std::wstring& name, bool create) const;

  // ---- Data that comes from the readers of a package ----
  // A stored reference to another asset. It is kept until the target's document is open.
  struct PendingRefdAssetInfo {
    boost::uuids::uuid physicalChange;
    LinkMgmtType::ELinkType linkType;
    unsigned useCount;
    boost::uuids::uuid targetRevision;
    boost::uuids::uuid targetAsset;
    std::wstring linkName;  // empty when both assets are in the same document
    Asset* source;
  };
  void addPersistedXAssetRefInfo(PendingRefdAssetInfo info) {
    if (!m_flags.skipLoadingRefedAssetInfo) m_pendingRefdAssetInfos.push_back(std::move(info));
  }
  std::vector<PendingRefdAssetInfo>& pendingRefdAssetInfos() { return m_pendingRefdAssetInfos; }
  void loadRedirectionsStream(const IBinaryReadStream*, Status&);
  const Redirections* redirections() const { return m_pRedirections.get(); }  // null when there are none
  void redirections(std::shared_ptr<const Redirections> redirections) { m_pRedirections = std::move(redirections); }
  void takeRedirectedIdentity();
  void loadPropertiesData(const IBinaryReadStream*);
  // The stream begins with the flag that tells whether there are links.
  void loadLinks(const IBinaryReadStream*, unsigned version, Status&);
  void loadLinks(const XMLNode& links, Status&);
  // These two put assets that aren't listed after the others.
  void orderAssetsByName(const std::vector<std::wstring>& names, bool hidden);
  void orderAssets(const std::vector<Asset*>& visible, const std::vector<Asset*>& hidden);
  const boost::uuids::uuid& activeAssetGuid() const { return m_activeAssetGuid; }
  void activeAssetGuid(const boost::uuids::uuid& guid) { m_activeAssetGuid = guid; }

  // Saving. save() writes the file, and any thread may call it. Call preSave(), postSave() and cancelSave() only on the
  // UI thread.
  void followPath();  // call this when a symbolic link in the path may have changed since the last save
  void preSave(Status&, DocumentSaveContext*, const std::shared_ptr<NWReqInfo>&);
  void save(Status&, DocumentSaveContext*);  // never throws
  void postSave(Status&, DocumentSaveContext*, const std::shared_ptr<NWReqInfo>&, bool inBackground);
  void cancelSave(Status& contextStatus, const Status& saveStatus, DocumentSaveContext*);
  void notifySaveFailed(const Status&);
  bool saveLinks(IBinaryWriteStream*, unsigned version, Status&);  // false when a receiver has cancelled the save
  bool saveLinks(const XMLNode& links, Status&);
  Asset* toBeSavedActiveAsset() const;  // always a visible asset
  static const std::string& docSaveCancelKey();

  // ---- Cloud identity and properties ----
  std::wstring lineageId() const;
  void lineageId(const std::wstring&);  // registers the document under the new id, and tells the receivers
  std::wstring lineageUrl() const;
  void lineageUrl(const std::wstring&);
  std::wstring url() const;
  void url(const std::wstring&);
  bool isCloud() const { return m_bCloud; }
  void isCloud(bool cloud) { m_bCloud = cloud; }
  std::wstring parentFolderUrn() const;
  void parentFolderUrn(const std::wstring&);
  void syncCloudDocProperties(const std::wstring& path);
  NonOrvidaDocumentType nonOrvidaCADFileType() const { return m_eNonOrvidaCADFileType; }
  const std::string& nonOrvidaCADFileMimeType() const { return m_nonOrvidaCADFileMimeType; }
  std::map<std::string, std::string>& customFlags() { return m_customFlags; }
  // The document's history shares these two objects. So they are replaced, never changed.
  const std::shared_ptr<const JSONNode>& properties() const { return m_pProperties; }
  void properties(JSONNode data) { m_pProperties = std::make_shared<const JSONNode>(std::move(data)); }
  void properties(std::shared_ptr<const JSONNode> data) { m_pProperties = std::move(data); }
  const std::shared_ptr<const JSONNode>& componentReferenceData() const { return m_pComponentReferenceData; }
  void componentReferenceData(std::shared_ptr<const JSONNode>);

  // ---- Values that the document's lock guards ----
  struct Guarded {
    std::string sourceVersionUrn;
    std::string sourceLineageUrn;
    std::string newRootPartNumber;
    std::string resolutionTime = "NOW";
    eComposition composition = eComposition::eAsSaved;
    bool configMember = false;
    bool gated = false;
  };
  template <class T>
  T get(T Guarded::*value) const {
    ScopedLock lock(m_lockWord, ScopedLock::eReader);
    return m_guarded.*value;
  }
  template <class T>
  void set(T Guarded::*value, const std::type_identity_t<T>& newValue) {
    ScopedLock lock(m_lockWord, ScopedLock::eWriter);
    m_guarded.*value = newValue;
  }

  // ---- Read-only status ----
  std::list<std::unique_ptr<IROInspector>>& readOnlyInspectors() { return m_readOnlyInspectors; }
  bool isReadOnly() const;
  bool isReadOnly(ROType) const;  // the first inspector of that type decides
  std::map<ROType, bool> getReadOnlyStatus() const;
  void updateReadOnlyFlag();
  bool openedForEdit() const;

  // ---- Names and paths ----
  const std::wstring& documentName() const { return m_documentName; }
  void documentName(const std::wstring&);
  void setDocumentNameSilently(const std::wstring&);
  bool nameFromPath() const { return m_bNameFromPath; }
  void nameFromPath(bool follows) { m_bNameFromPath = follows; }
  DocumentNames names() const { return {m_path, m_documentName, m_bCloud, m_bRecovered}; }
  // This is quick, since many events need the name.
  std::wstring displayName() const { return m_bCloud || m_bRecovered ? names().displayName() : m_documentName; }
  std::wstring displayNameWithoutVersion() const { return names().displayNameWithoutVersion(); }
  std::wstring displayVersion() const;
  const std::wstring& path() const { return m_path; }
  const std::wstring& absolutePath() const { return m_absolutePath; }
  bool isPathNew() const { return m_bPathNew; }  // true while neither an open nor a save has used the file at the path
  void path(const std::wstring&, bool dirtying);
  void clearPath();
  // Null unless the document's file is in an archive folder.
  ArchiveFolder* archiveFolder() const { return m_pArchiveFolder.get(); }
  const std::wstring& originalPath() const { return openedForReference() ? m_originalPath : m_path; }
  void originalPath(const std::wstring&);
  const std::wstring& previousSavePath() const { return m_previousSavePath; }
  void previousSavePath(const std::wstring& path) { m_previousSavePath = path; }
  void ceaseToBeCopy();  // Called before the document gets a path of its own. From then on it is not a copy any more.
  // If the context of a document has ended, the document gets a path beside its original before it is saved again,
  // since the folder of the context will be deleted. A document that was recovered without its context gets such a path
  // at once. True when it has a new path to which it hasn't been saved yet.
  bool leaveEndedContext();
  void updatePaths(const std::wstring& originalPath, const std::wstring& path, bool dirtying);

  // ---- References and contexts ----
  bool openedForReference() const { return !m_originalPath.empty() || !m_contextFolderName.empty(); }
  bool openedForReferenceinXA() const;
  Document* contextDocumentForRWOpen() const { return m_pContextDocumentForRWOpen; }
  // A document that is edited in a context has no transactor entity of its own.
  void contextDocumentForRWOpen(Document*);
  const std::wstring& contextFolderName() const { return m_contextFolderName; }
  void contextFolderName(const std::wstring& name) { setText(m_contextFolderName, name); }
  // Add the top-level documents that are being opened to the contexts of the document. Do nothing when there are none.
  void updateContext();
  void updateContextsBelow();                             // includes this document
  void addToRefdRWDocChain(Document*, Document* parent);  // call this for the context document
  void removeFromRefdRWDocChain(Document*, Document* parent);
  void recalculateRWChains();
  const std::set<Document*>& topLevelDocumentsContext() const { return m_topLevelDocumentsContext; }
  LinkMgr* linkMgr() const { return m_pLinkMgr; }
  void linkMgr(LinkMgr* linkMgr) { m_pLinkMgr = linkMgr; }  // takes ownership

  // Migration
  DocumentMigrators& migrators() const { return *m_pMigrators; }
  static void loadAllPersistedSegments(const std::vector<Document*>&, Status&);  // also migrates older documents

private:
  void markUsersToComplete();

  // Keeps the answer to a question until forget() is called. Any thread may ask, even while another changes the data
  // that the answer depends on.
  class KeptAnswer {
  public:
    void forget() { ++m_changes; }
    template <class Question>
    bool get(Question question) {
      const std::uint64_t now = m_changes;
      if (const std::uint64_t kept = m_kept; kept / 2 == now) return kept % 2 != 0;
      const bool answer = question();
      m_kept = now * 2 + answer;
      return answer;
    }

  private:
    std::atomic<std::uint64_t> m_changes = 1;
    std::atomic<std::uint64_t> m_kept = 0;  // twice the value of m_changes at the time of the answer, plus 1 for yes
  };

  // For texts that other threads read.
  void setText(std::wstring& text, std::wstring value) {
    const ScopedLock lock(m_lockWord, ScopedLock::eWriter);
    text.swap(value);
  }
  void markUpToDate();
  void createTransactionMgr();
  void syncFromMetaData(const std::wstring& path);
  void syncUrls(const std::wstring& path);
  void takeOver(const DocumentNode&);
  void startOpening(const std::wstring& originalPath, const std::wstring& timeStamp);
  void readPackage(Status&);
  void noteOrigin();
  void openFailed(const Status&, const std::wstring& timeStamp);
  bool startClosing();
  bool isLocked();
  void startClosingOperation();
  void endOperation(bool failed);
  void fireClosed() const;
  void leaveArchive();
  void resolveLinksInArchive();
  void waitForCloseDelays();
  void nameContextDocument(Document*);
  std::set<Document*> topLevelDocumentsAbove() const;
  void updateContext(const std::set<Document*>& tops);
  void leaveChains();
  void leaveContexts();
  bool finalClose();
  bool closeAssets();
  void stayInMemory(bool failed);
  void leaked();

  bool prepareParentFolder(Status&) const;
  void prepareAssetFolders();
  void markSaved();
  bool canChangeForm() const;
  void forgetGuidOf(const Asset*);
  bool notifyOfLinksToSave(Status&) const;  // false when a receiver has cancelled the save
  void _loadLinks(Status&);
  void followReplacement();
  void dropUnregistered();

  Document* const m_pDocument;
  DocumentType* m_pDocumentType;
  std::optional<UnknownType> m_unknownType;
  StrongRef<DocTransactorEntity> m_docTransactorEntity;
  Document* m_pContextDocumentForRWOpen = nullptr;
  std::wstring m_contextFolderName;
  std::set<Document*> m_topLevelDocumentsContext;
  // The documents whose context document or top-level document is this document.
  std::set<DocumentImpl*> m_namedBy;
  std::wstring m_path;
  std::wstring m_absolutePath;
  std::wstring m_originalPath;  // the original of a document that was opened for reference
  std::wstring m_previousSavePath;
  std::wstring m_documentName;
  std::wstring m_description;
  std::atomic<bool> m_bRecovered = false;  // true when the document was opened from a crash-recovery copy
  bool m_bNameFromPath = true;
  bool m_bPathNew = false;
  // The path was chosen when the context had ended. Other documents may have taken it since.
  bool m_bPathOfEndedContext = false;
  boost::uuids::uuid m_identifier;
  std::shared_ptr<const boost::uuids::uuid> m_pIdentifierOfCopy;  // kept as long as the document belongs to that file
  boost::uuids::uuid m_currentVersion;
  std::vector<boost::uuids::uuid> m_previouslySavedVersions;
  boost::uuids::uuid m_backupVersion{};  // nil when there was no backup since the last save
  std::atomic<EChangeType> m_eChangeType = EChangeType::eClean;
  std::uint64_t m_changeStamp = 0;
  std::atomic<unsigned> m_nLastingChanges = 0;  // atomic, since any thread may make a link
  std::uint64_t m_lastChangeStamp = 0;
  bool m_bOnDisk;
  mutable bool m_bMigrated = false;
  bool m_bUpdatedFromOlderVersion = false;
  std::uint64_t m_nLastSavedSoftwareVersion = 0;
  unsigned m_nPersistedVersion;
  std::string m_geLibVersion;
  unsigned m_nSessionWideID;
  BackupMarks m_backupMarks;
  static inline std::atomic<std::uint64_t> s_requests = 0;
  std::atomic<std::uint64_t> m_unmarkedIn = 0;
  std::atomic<std::uint64_t> m_unrecordedIn = 0;
  DocumentUse m_use{m_pDocument};
  std::atomic<unsigned> m_nBusy = 0;
  std::atomic<unsigned> m_nLosing = 0;
  std::atomic<int> m_nCopied = 0;
  Flags m_flags;
  std::shared_ptr<ArchiveFolder> m_pArchiveFolder;  // set until the document is saved

  std::vector<Asset*> m_assets;
  std::vector<Asset*> m_hiddenAssets;
  // The same lists in the form that the history uses. They are made when the history first asks for them.
  mutable std::optional<AssetList> m_assetList, m_hiddenAssetList;
  std::multimap<boost::uuids::uuid, Asset*> m_assetsByGuid;  // the assets of both lists
  std::set<Asset*> m_detachedAssets;
  Asset* m_pActiveAsset = nullptr;
  AssetNames m_assetNames;
  mutable KeptAnswer m_hasDirtyAsset;      // doesn't include the answers of adapters, which are asked each time
  boost::uuids::uuid m_activeAssetGuid{};  // the stored guid of the active asset
  std::vector<PendingRefdAssetInfo> m_pendingRefdAssetInfos;
  std::unique_ptr<ZipPackage> m_pZipPackage;
  const std::unique_ptr<ClosedAssets> m_pClosedAssets;
  const std::unique_ptr<ExternalFiles> m_pExternalFiles;
  std::unique_ptr<DocumentMigrators> m_pMigrators;

  bool m_bDocumentOpening = false;
  std::atomic<bool> m_bDocumentClosing = false;
  std::atomic<bool> m_bDocumentSaving = false;
  std::optional<OperationContextSetter> m_operation;  // exists while the document is being opened or closed
  std::atomic<bool> m_bHasUsersToComplete = false;
  bool m_bKeepsForm = false;  // The package stays binary or XML. The option for new documents is ignored.

  const std::shared_ptr<Ownership> m_pOwnership;
  TransactionMgr* m_pTxnMgr = nullptr;
  DataModelTransactor* m_pDataModelTransactor = nullptr;  // the transaction manager owns it
  std::atomic<LinkMgr*> m_pLinkMgr = nullptr;             // this object owns it
  std::shared_ptr<const Redirections> m_pRedirections;
  std::list<std::unique_ptr<IROInspector>> m_readOnlyInspectors;

  std::atomic<bool> m_bCloud = false;
  std::wstring m_parentFolderUrn;
  NonOrvidaDocumentType m_eNonOrvidaCADFileType{};
  std::string m_nonOrvidaCADFileMimeType;
  std::map<std::string, std::string> m_customFlags;
  std::shared_ptr<const JSONNode> m_pProperties = std::make_shared<const JSONNode>();

  mutable LockWord m_lockWord;  // guards the members below
  unsigned m_nActiveUses = 0;   // The number of threads that use the document. A close waits for them.
  std::wstring m_lineageUrl;
  std::wstring m_lineageId;
  std::wstring m_url;
  Guarded m_guarded;
  Segment* m_pDocDataSegment = nullptr;
  unsigned m_nDocDataSegmentID = 0;  // the session-wide id, since a later segment may have the address of a closed one
  std::shared_ptr<const JSONNode> m_pComponentReferenceData = std::make_shared<const JSONNode>();
  std::set<Asset*> m_usersToComplete;  // some of these may have been closed
};
}
