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

// What a document is called, for whoever makes the name that is shown.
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

  // New documents, not registered yet; null without a type or sub-type.
  static Document* make(const AssetType*, const AssetSubType*, Status&, const std::wstring& extension);
  static Document* make();

  // Opening. On failure nothing is left of it.
  static Document* makeByOpen(const FileRequest&, Status&);  // not registered yet
  // Call it once the document is registered. A document that is opened because another refers to it is no root.
  void postOpen(bool isRoot = true);
  static std::wstring timeStamp(const std::shared_ptr<DocumentNode>&);  // of a version in the past; else empty
  // The steps of a DocumentNest. A file is read without its references, and is opening until one of the other three
  // ends that. After the last two, nothing of the document is left.
  static Document* readFile(const FileRequest&, const std::wstring& realPath, Status&);
  void finishOpening();
  void failOpening(Status&, const std::wstring& timeStamp);  // for the reason in the status, to which it adds
  void discardOpening();                                     // it turned out not to be needed

  // For threads other than the document's own: that one changes the assets, names and paths under the lock, and reads
  // them without it. A question may ask nothing that takes the lock or calls the application.
  template <class Question>
  auto ask(Question question) const {
    const ScopedLock lock(m_lockWord, ScopedLock::eReader);
    return question(*this);
  }

  // Identity and state
  DocumentType* documentType() const { return m_pDocumentType; }
  void documentType(DocumentType* type) {
    m_pDocumentType = type;
    m_unknownType.reset();
  }
  struct UnknownType {  // of a file whose document type is not registered here: written back as it was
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
  // All backups between two saves carry this version. The next save lists it among the earlier versions of its file,
  // and so shows that the file has everything that those backups hold.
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
  // Whether it is recovered, may have been edited or made in a context, and is in none yet.
  bool awaitsRecoveredContext() const;
  bool documentOpening() const { return m_bDocumentOpening; }
  void documentOpening(bool opening) { m_bDocumentOpening = opening; }
  bool isClosing() const { return m_bDocumentClosing; }
  bool documentSaving() const { return m_bDocumentSaving; }
  void documentSaving(bool saving) { m_bDocumentSaving = saving; }
  const std::wstring& description() const { return m_description; }
  void description(const std::wstring& description) { m_description = description; }
  std::wstring toString(bool trimmed) const;

  struct Flags {  // kept for the application and for other parts of the library
    bool allowEditsToReadOnly = false;
    bool needsManualAutoSave = false;
    bool supportsMultiWindow = false;
    bool managedByCommand = false;
    bool openedForTranslation = false;
    std::atomic<bool> openedFromArchive = false;
    bool openedAsCopy = false;  // its file is an export or a copy of another design, and it got a new identifier
    bool skipLoadingRefedAssetInfo = false;
    bool unlockNeeded = false;
    bool noUI = false;
    bool noGraphics = false;
    bool xrefMissing = false;  // these two count while there is no transactor entity
    bool buComputeNeeded = false;
    // The stored JSON could not be read. It stays in the package as long as nothing is set in its place.
    bool propertiesUnreadable = false;
    bool referenceDataUnreadable = false;
  };
  Flags& flags() { return m_flags; }
  const Flags& flags() const { return m_flags; }

  // Change state
  EChangeType changeType() const { return m_eChangeType; }
  void markChange(EChangeType, bool newVersion);
  void clearChange(bool newVersion);
  // For an asset of another document that was saved with a null reference, because this document's file lacks the
  // target: an undo had taken that away, or this document was not saved. At the next change or save of this document,
  // the asset is marked dirty, so that it is saved again.
  void addUserToComplete(Asset*);
  // The stamp changes whenever the document is marked dirty or clean; a smudge leaves it alone. Undo and redo put back
  // the stamp of the state they go to.
  std::uint64_t changeStamp() const { return m_changeStamp; }
  void changeStamp(std::uint64_t stamp) { m_changeStamp = stamp; }
  // Counts the changes that no undo takes back: the document was renamed or relinked, an asset was erased, renamed,
  // shown or moved to another parent, its properties or references have changed, or an open transaction has forgotten
  // what it had recorded.
  unsigned lastingChanges() const { return m_nLastingChanges; }
  void noteLastingChange() { ++m_nLastingChanges; }
  void markUpdatedFromOlderVersion();    // smudged, without events
  bool updatedFromOlderVersion();        // also when an asset is migrating
  bool isDirty(bool askAdapters) const;  // without the adapters any thread may ask
  bool isSmudge() const;
  void endUpdateFromOlderVersion();  // from now on it counts as migrated
  bool isMigrated() const;           // since the last save
  void markMigrated() { m_bMigrated = true; }
  BackupMarks& backupMarks() { return m_backupMarks; }
  void markNeedsAutoSave() { m_backupMarks.mark(); }
  void clearNeedsAutoSave() { m_backupMarks.clear(); }  // also the marks of its assets
  bool needsAutoSave() const;

  // Closing
  DocumentUse& use() { return m_use; }
  const DocumentUse& use() const { return m_use; }
  bool close();          // DocumentUse::close calls it
  bool addCloseDelay();  // false: it is closing already
  void removeCloseDelay();
  bool isInUse() const { return m_nBusy != 0; }  // Occupation tells what that forbids
  void enterBusy() { ++m_nBusy; }
  void leaveBusy() { --m_nBusy; }
  // While one lives, a close is refused. For operations that call the application: its events about this document
  // refuse a close by themselves, other calls don't.
  class Busy {
  public:
    explicit Busy(DocumentImpl* document) : m_pDocument(document) { document->enterBusy(); }
    ~Busy() { m_pDocument->leaveBusy(); }
    Busy(const Busy&) = delete;
    Busy& operator=(const Busy&) = delete;

  protected:
    DocumentImpl* const m_pDocument;
  };
  // The same for the close of an asset, whose last hooks run when the document doesn't list it any more.
  class LosingAsset : public Busy {
  public:
    explicit LosingAsset(DocumentImpl* document) : Busy(document) { ++document->m_nLosing; }
    ~LosingAsset() { --m_pDocument->m_nLosing; }
  };
  bool isLosingAsset() const { return m_nLosing != 0; }
  bool isAnyAssetCopied() const { return m_nCopied != 0; }
  void countCopied(int change) { m_nCopied += change; }  // by its assets
  // The same for a save or a copy, which reads the document: another thread that wants to take the document waits.
  class Writing : public Busy {
  public:
    explicit Writing(DocumentImpl* document);
    ~Writing();
  };

  // Transactions
  const std::shared_ptr<Ownership>& ownership() const { return m_pOwnership; }
  TransactionMgr* transactionMgr() const { return m_pTxnMgr; }
  DataModelTransactor* dataModelTransactor() const { return m_pDataModelTransactor; }
  bool isTransacting() const;
  bool startTransacting();
  bool stopTransacting();
  void resetDocTransactorEntity();  // moves it to another visible asset
  const StrongRef<DocTransactorEntity>& docTransactorEntity() const { return m_docTransactorEntity; }
  void docTransactorEntity(const StrongRef<DocTransactorEntity>& entity) { m_docTransactorEntity = entity; }

  // Assets
  const std::vector<Asset*>& assets() const { return m_assets; }
  const std::vector<Asset*>& hiddenAssets() const { return m_hiddenAssets; }
  AssetList assetList(bool hidden) const;
  std::vector<Asset*> collectAllAssets() const;  // the visible ones, then the hidden ones; those in memory
  ClosedAssets& closedAssets() const { return *m_pClosedAssets; }  // the others that belong to the document
  // For steps that tell the application of something: an asset that a receiver has closed meanwhile is left out.
  void forEachAsset(const std::function<void(Asset*)>& step) const;
  Asset* allAsset(unsigned index) const;
  Asset* asset(const boost::uuids::uuid&, bool hidden) const;
  Asset* activeAsset() const { return m_pActiveAsset; }
  bool activeAsset(Asset*);
  void addAsset(Asset*, bool hidden);
  void removeAsset(Asset*);
  void detachAsset(Asset*);  // its creation was undone, or it is marked for delete: kept for the transactions
  void forgetDetachedAsset(Asset* asset) { m_detachedAssets.erase(asset); }  // it is brought back, or gone for good
  const std::set<Asset*>& detachedAssets() const { return m_detachedAssets; }
  std::vector<Asset*> findAssets(const AssetType*, const AssetSubType*, bool includeSubTypes) const;
  Asset* findAssetInRefdDocuments(const boost::uuids::uuid&) const;
  bool hasDirtyAsset(bool askAdapters) const;
  bool hasSmudgeAsset() const;
  bool hasAssetNamed(const std::wstring& name) const { return m_assetNames.contains(name); }
  std::wstring uniqueAssetName(const std::wstring& name) const { return m_assetNames.firstFree(name); }
  AssetNames& assetNames() { return m_assetNames; }  // also those of closed assets, whose folders stay in the package
  Segment* docDataSegment();                         // as the provider of its type answers; null without one
  ZipPackage* zipPackage() const { return m_pZipPackage.get(); }
  void zipPackage(std::unique_ptr<ZipPackage>);
  void noteOverwrittenFile() const;  // tells the assets; each save, copy and backup begins with it
  ExternalFiles& externalFiles() const { return *m_pExternalFiles; }
  ZipFolder* assetZipFolder(const std::wstring& name, bool create) const;

  // What the readers of a package hand over
  struct PendingRefdAssetInfo {  // a stored reference to another asset, until the target's document is open
    boost::uuids::uuid physicalChange;
    LinkMgmtType::ELinkType linkType;
    unsigned useCount;
    boost::uuids::uuid targetRevision;
    boost::uuids::uuid targetAsset;
    std::wstring linkName;  // empty inside one document
    Asset* source;
  };
  void addPersistedXAssetRefInfo(PendingRefdAssetInfo info) {
    if (!m_flags.skipLoadingRefedAssetInfo) m_pendingRefdAssetInfos.push_back(std::move(info));
  }
  std::vector<PendingRefdAssetInfo>& pendingRefdAssetInfos() { return m_pendingRefdAssetInfos; }
  void loadRedirectionsStream(const IBinaryReadStream*, Status&);
  const Redirections* redirections() const { return m_pRedirections.get(); }  // null without any
  void redirections(std::shared_ptr<const Redirections> redirections) { m_pRedirections = std::move(redirections); }
  void takeRedirectedIdentity();
  void loadPropertiesData(const IBinaryReadStream*);
  void loadLinks(const IBinaryReadStream*, unsigned version, Status&);  // begins at the flag whether there are any
  void loadLinks(const XMLNode& links, Status&);
  // These two put assets that aren't listed behind the others.
  void orderAssetsByName(const std::vector<std::wstring>& names, bool hidden);
  void orderAssets(const std::vector<Asset*>& visible, const std::vector<Asset*>& hidden);
  const boost::uuids::uuid& activeAssetGuid() const { return m_activeAssetGuid; }
  void activeAssetGuid(const boost::uuids::uuid& guid) { m_activeAssetGuid = guid; }

  // Saving. Any thread may call save(), which writes the file. preSave(), postSave() and cancelSave() are for the UI
  // thread.
  void followPath();  // when a symbolic link in it may have been changed since the last save
  void preSave(Status&, DocumentSaveContext*, const std::shared_ptr<NWReqInfo>&);
  void save(Status&, DocumentSaveContext*);  // never throws
  void postSave(Status&, DocumentSaveContext*, const std::shared_ptr<NWReqInfo>&, bool inBackground);
  void cancelSave(Status& contextStatus, const Status& saveStatus, DocumentSaveContext*);
  void notifySaveFailed(const Status&);
  bool saveLinks(IBinaryWriteStream*, unsigned version, Status&);  // false: a receiver cancelled the save
  bool saveLinks(const XMLNode& links, Status&);
  Asset* toBeSavedActiveAsset() const;  // a visible one
  static const std::string& docSaveCancelKey();

  // Cloud identity and properties
  std::wstring lineageId() const;
  void lineageId(const std::wstring&);  // files the document under it and tells receivers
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
  // These two are shared with the document's history: replaced, never changed.
  const std::shared_ptr<const JSONNode>& properties() const { return m_pProperties; }
  void properties(JSONNode data) { m_pProperties = std::make_shared<const JSONNode>(std::move(data)); }
  void properties(std::shared_ptr<const JSONNode> data) { m_pProperties = std::move(data); }
  const std::shared_ptr<const JSONNode>& componentReferenceData() const { return m_pComponentReferenceData; }
  void componentReferenceData(std::shared_ptr<const JSONNode>);

  // Values under the document's lock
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

  // Read-only status
  std::list<std::unique_ptr<IROInspector>>& readOnlyInspectors() { return m_readOnlyInspectors; }
  bool isReadOnly() const;
  bool isReadOnly(ROType) const;  // by the first inspector of that type
  std::map<ROType, bool> getReadOnlyStatus() const;
  void updateReadOnlyFlag();
  bool openedForEdit() const;

  // Names and paths
  const std::wstring& documentName() const { return m_documentName; }
  void documentName(const std::wstring&);
  void setDocumentNameSilently(const std::wstring&);
  bool nameFromPath() const { return m_bNameFromPath; }
  void nameFromPath(bool follows) { m_bNameFromPath = follows; }
  DocumentNames names() const { return {m_path, m_documentName, m_bCloud, m_bRecovered}; }
  std::wstring displayName() const {  // many events ask for it
    return m_bCloud || m_bRecovered ? names().displayName() : m_documentName;
  }
  std::wstring displayNameWithoutVersion() const { return names().displayNameWithoutVersion(); }
  std::wstring displayVersion() const;
  const std::wstring& path() const { return m_path; }
  const std::wstring& absolutePath() const { return m_absolutePath; }
  bool isPathNew() const { return m_bPathNew; }  // neither an open nor a save has used the file there
  void path(const std::wstring&, bool dirtying);
  void clearPath();
  ArchiveFolder* archiveFolder() const { return m_pArchiveFolder.get(); }  // null unless its file lies in one
  const std::wstring& originalPath() const { return openedForReference() ? m_originalPath : m_path; }
  void originalPath(const std::wstring&);
  const std::wstring& previousSavePath() const { return m_previousSavePath; }
  void previousSavePath(const std::wstring& path) { m_previousSavePath = path; }
  void ceaseToBeCopy();  // It is about to get a path of its own, and stands for no other file any more.
  // A document that has outlived its context gets a path beside its original before it is saved again, since the folder
  // of the context doesn't last. One that was recovered without its context gets it at once.
  bool leaveEndedContext();  // True when it has got a new path, to which it has not been saved yet.
  void updatePaths(const std::wstring& originalPath, const std::wstring& path, bool dirtying);

  // References and contexts
  bool openedForReference() const { return !m_originalPath.empty() || !m_contextFolderName.empty(); }
  bool openedForReferenceinXA() const;
  Document* contextDocumentForRWOpen() const { return m_pContextDocumentForRWOpen; }
  void contextDocumentForRWOpen(Document*);  // a document in a context has no transactor entity of its own
  const std::wstring& contextFolderName() const { return m_contextFolderName; }
  void contextFolderName(const std::wstring& name) { setText(m_contextFolderName, name); }
  // Both take the top-level documents that are being opened, and do nothing without any.
  void updateContext();
  void updateContextsBelow();                             // of this document too
  void addToRefdRWDocChain(Document*, Document* parent);  // called on the context document
  void removeFromRefdRWDocChain(Document*, Document* parent);
  void recalculateRWChains();
  const std::set<Document*>& topLevelDocumentsContext() const { return m_topLevelDocumentsContext; }
  LinkMgr* linkMgr() const { return m_pLinkMgr; }
  void linkMgr(LinkMgr* linkMgr) { m_pLinkMgr = linkMgr; }  // takes ownership

  // Migration
  DocumentMigrators& migrators() const { return *m_pMigrators; }
  static void loadAllPersistedSegments(const std::vector<Document*>&, Status&);  // and migrates what is older

private:
  void markUsersToComplete();

  // The answer to a question, until it is forgotten. Any thread may ask, also while another changes what it is about.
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
    std::atomic<std::uint64_t> m_kept = 0;  // twice the changes that it has seen, and one more for yes
  };

  void setText(std::wstring& text, std::wstring value) {  // for a text that other threads ask for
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
  bool notifyOfLinksToSave(Status&) const;  // false: a receiver cancelled the save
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
  std::set<DocumentImpl*> m_namedBy;  // who name this one as their context document, or as a top-level one
  std::wstring m_path;
  std::wstring m_absolutePath;
  std::wstring m_originalPath;  // what a document opened for reference stands for
  std::wstring m_previousSavePath;
  std::wstring m_documentName;
  std::wstring m_description;
  std::atomic<bool> m_bRecovered = false;  // from a crash-recovery copy
  bool m_bNameFromPath = true;
  bool m_bPathNew = false;
  bool m_bPathOfEndedContext = false;  // chosen when the context had ended, so others may have taken it since
  boost::uuids::uuid m_identifier;
  std::shared_ptr<const boost::uuids::uuid> m_pIdentifierOfCopy;  // as long as the document stands for that file
  boost::uuids::uuid m_currentVersion;
  std::vector<boost::uuids::uuid> m_previouslySavedVersions;
  boost::uuids::uuid m_backupVersion{};  // nil: there has been no backup since the last save
  std::atomic<EChangeType> m_eChangeType = EChangeType::eClean;
  std::uint64_t m_changeStamp = 0;
  std::atomic<unsigned> m_nLastingChanges = 0;  // any thread may make a link
  std::uint64_t m_lastChangeStamp = 0;
  bool m_bOnDisk;
  mutable bool m_bMigrated = false;
  bool m_bUpdatedFromOlderVersion = false;
  std::uint64_t m_nLastSavedSoftwareVersion = 0;
  unsigned m_nPersistedVersion;
  std::string m_geLibVersion;
  unsigned m_nSessionWideID;
  BackupMarks m_backupMarks;
  DocumentUse m_use{m_pDocument};
  std::atomic<unsigned> m_nBusy = 0;
  std::atomic<unsigned> m_nLosing = 0;
  std::atomic<int> m_nCopied = 0;
  Flags m_flags;
  std::shared_ptr<ArchiveFolder> m_pArchiveFolder;  // until it is saved

  std::vector<Asset*> m_assets;
  std::vector<Asset*> m_hiddenAssets;
  mutable std::optional<AssetList> m_assetList, m_hiddenAssetList;  // the same for the history; none until it asks
  std::multimap<boost::uuids::uuid, Asset*> m_assetsByGuid;         // those of both lists
  std::set<Asset*> m_detachedAssets;
  Asset* m_pActiveAsset = nullptr;
  AssetNames m_assetNames;
  mutable KeptAnswer m_hasDirtyAsset;      // adapters are asked each time
  boost::uuids::uuid m_activeAssetGuid{};  // as stored
  std::vector<PendingRefdAssetInfo> m_pendingRefdAssetInfos;
  std::unique_ptr<ZipPackage> m_pZipPackage;
  const std::unique_ptr<ClosedAssets> m_pClosedAssets;
  const std::unique_ptr<ExternalFiles> m_pExternalFiles;
  std::unique_ptr<DocumentMigrators> m_pMigrators;

  bool m_bDocumentOpening = false;
  std::atomic<bool> m_bDocumentClosing = false;
  std::atomic<bool> m_bDocumentSaving = false;
  std::optional<OperationContextSetter> m_operation;  // its opening or its close
  std::atomic<bool> m_bHasUsersToComplete = false;
  bool m_bKeepsForm = false;  // The package stays binary or XML, whatever the option says for new documents.

  const std::shared_ptr<Ownership> m_pOwnership;
  TransactionMgr* m_pTxnMgr = nullptr;
  DataModelTransactor* m_pDataModelTransactor = nullptr;  // owned by the manager
  std::atomic<LinkMgr*> m_pLinkMgr = nullptr;             // owned
  std::shared_ptr<const Redirections> m_pRedirections;
  std::list<std::unique_ptr<IROInspector>> m_readOnlyInspectors;

  std::atomic<bool> m_bCloud = false;
  std::wstring m_parentFolderUrn;
  NonOrvidaDocumentType m_eNonOrvidaCADFileType{};
  std::string m_nonOrvidaCADFileMimeType;
  std::map<std::string, std::string> m_customFlags;
  std::shared_ptr<const JSONNode> m_pProperties = std::make_shared<const JSONNode>();

  mutable LockWord m_lockWord;  // guards what follows
  unsigned m_nActiveUses = 0;   // a close waits for them
  std::wstring m_lineageUrl;
  std::wstring m_lineageId;
  std::wstring m_url;
  Guarded m_guarded;
  Segment* m_pDocDataSegment = nullptr;
  unsigned m_nDocDataSegmentID = 0;  // session-wide: a later segment may have the address of one that has closed
  std::shared_ptr<const JSONNode> m_pComponentReferenceData = std::make_shared<const JSONNode>();
  std::set<Asset*> m_usersToComplete;  // some may have closed
};
}
