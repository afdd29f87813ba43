#pragma once
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/FileRequest.h"
#include "DataModel/MemberSet/ScopedLock.h"

#include <deque>
#include <list>
#include <map>
#include <unordered_map>

namespace Qv {
class XRefContext;
class AutoSaveContext;
class WriteToDiskSaveContext;

// A set of pointers that keeps the order of insertion. Inserting and searching stay quick when there are many.
template <class T>
class OrderedPointers {
public:
  bool insert(T* pointer) {
    const auto [place, isNew] = m_places.try_emplace(pointer);
    if (isNew) place->second = m_order.insert(m_order.end(), pointer);
    return isNew;
  }
  bool erase(const T* pointer) {
    const auto found = m_places.find(pointer);
    if (found == m_places.end()) return false;
    m_order.erase(found->second);
    m_places.erase(found);
    return true;
  }
  bool contains(const T* pointer) const { return m_places.count(pointer) != 0; }
  const std::list<T*>& order() const { return m_order; }

private:
  std::list<T*> m_order;
  std::unordered_map<const T*, typename std::list<T*>::iterator> m_places;
};

// One lock guards all members. It also guards the lives of documents and assets, since they are removed from the
// registry before they are destroyed. It is taken before the lock of a document. Nobody may hold it while he fires
// events, uses files, calls the application, or asks a document for something that may lead back here.
class DocumentMgrImpl {
public:
  DocumentMgrImpl();
  ~DocumentMgrImpl();
  DocumentMgrImpl(const DocumentMgrImpl&) = delete;
  DocumentMgrImpl& operator=(const DocumentMgrImpl&) = delete;

  // Registration. With `newIdentity`, the document becomes an unsaved one without a path.
  void addDocument(Document*, const std::wstring* path, bool newIdentity, const std::wstring& timeStamp);
  void remove(const Document*);
  // Documents that are kept open by others are closed together with the last of these. False when some documents are
  // still in use.
  bool closeAll();
  struct Paths {
    std::wstring path, file;  // the absolute path, and the real path of the file to which it leads
  };
  void addOpeningDocument(Document*, Paths);
  void removeOpeningDocument(Document*);
  // With an empty path, the document can't be found by a path any more.
  void fixDocumentByPath(Document*, const std::wstring& newPath);
  // These two deal with documents that only an undo needs. Such a document may have to step aside, so that its file can
  // be opened again. unlessOutdated() does that when the found document differs from its files. Then it returns null.
  // makeRoomAt() does it when another document needs the path. It returns false when the present document can't step
  // aside.
  static Document* unlessOutdated(Document* found);
  bool makeRoomAt(const std::wstring& path, const Document* newcomer) const;
  void fixDocumentByLineageId(Document*, const std::wstring& newId);
  void fixDocumentByUrl(Document*);  // call this after the document's URL has changed
  void fixDocumentByIdentifier(Document*, const boost::uuids::uuid& newIdentifier);

  // The tag is the lineage URL with which an opening document was saved. It tells whether the file is a copy of another
  // design. It can be asked only once.
  void setDocumentTag(const Document*, const std::wstring& tag);
  // True when the document needs a new identifier.
  bool consumeDocumentTag(const Document*, const std::wstring& lineageUrl);
  void removeDocumentTag(const Document*);
  // The identifier for documents that are opened from this copy. Each open gives a new one. But documents that are open
  // from the same file at the same time share it.
  std::shared_ptr<const boost::uuids::uuid> identifierOfCopy(const std::wstring& file);

  void remap(const std::wstring& oldPath, const std::wstring& newPath);

  // Checks the registry and the open documents. Faults are added to the report.
  bool validate(bool alsoOpenedForReference, std::wstring& report) const;

  // ---- Lookups ----
  std::vector<Document*> documents() const;
  // Calls the function under the lock.
  template <class Look>
  void forEachDocument(Look look) const {
    const ScopedLock lock(m_lock, ScopedLock::eReader);
    for (Document* const document : m_documents) look(document);
  }
  unsigned documentCount() const;
  Document* document(unsigned index) const;
  // Finds the document whose file is at the path. Letter case may differ, since users type paths. With `asSpelled`, for
  // a path that is about to be written, only a document whose file would be overwritten is found.
  Document* document(const std::wstring& path, bool asSpelled = false) const;
  // Finds the document only by exactly this path, without a system call.
  Document* documentAt(const std::wstring& absolutePath) const;
  static std::wstring fileKey(const std::wstring& path);  // the same key for all paths that lead to a file
  // The paths by which documentAt() finds the document, or will find it when it is open. Empty when there are none.
  Paths pathsOf(const Document*) const;
  std::uint64_t registrations() const;  // the number of registrations so far
  std::vector<Document*> documentsRegisteredSince(std::uint64_t registrations) const;
  std::vector<Document*> documents(const boost::uuids::uuid&) const;
  Document* documentByLineage(const std::wstring& lineageId, unsigned index) const;
  unsigned documentsByLineage(const std::wstring& lineageId, std::vector<Document*>*, bool includeOpening,
                              bool skipOpenedForReference) const;
  std::vector<Document*> documentsByUrl(const std::wstring& url, bool includeOpening,
                                        bool skipOpenedForReference) const;
  Document* documentByPathAndTime(const std::wstring& path, const std::wstring& time) const;
  const Document* documentByVersionAndTime(const std::wstring& versionUrn, const std::wstring& time) const;
  Document* documentByPathHash(std::uint64_t) const;
  Document* documentBySessionWideId(unsigned) const;
  std::wstring documentTimestamp(const Document*) const;
  Document* bestDocument(const std::wstring& pathOrName) const;
  unsigned indexOf(const Document*) const;
  bool isValid(const Document*, bool acceptOpening) const;
  // Delays a close until removeCloseDelay() is called. False when the document is closing or closed.
  bool delayClosing(const Document*) const;

  // ---- Assets ----
  void addAsset(Asset*);
  void removeAsset(const Asset*);
  void addLeakedAsset(Asset*);
  void removeLeakedAsset(const Asset*);
  bool isAssetInMemory(const Asset*) const;
  bool isAssetInMemory(const Asset*, unsigned sessionWideId) const;
  // Calls the function under the lock.
  template <class Look>
  void forEachAssetInMemory(Look look) const {
    const ScopedLock lock(m_lock, ScopedLock::eReader);
    for (Asset* const asset : m_assetsInMemory.order()) look(asset);
  }
  std::vector<Asset*> assetsInMemory() const;
  std::vector<Asset*> leakedAssets() const;
  void addLeakedDocument(Document*);
  void removeLeakedDocument(const Document*);
  std::vector<Document*> leakedDocuments() const;

  // ---- Document types ----
  void registerType(DocumentType*);
  void unregisterType(DocumentType*);
  std::vector<DocumentType*> documentTypes() const;

  // ---- Creation ----
  Document* create(const AssetType*, const AssetSubType*, Status&, const std::wstring& extension);
  Document* create(const std::optional<boost::uuids::uuid>&);

  // Opening, on any thread. For a new document, postOpen() must still be called.
  Document* open(const FileRequest&, Status&, bool& alreadyOpen);
  Document* openForReference(const FileRequest&, Status&, bool& alreadyOpen);
  // These two find a document that is open already, for open() and openForReference().
  Document* findForOpen(const FileRequest&) const;
  Document* findForReference(const std::wstring& path, Status&, const std::shared_ptr<DocumentNode>&) const;

  // Contexts, on the UI thread. For a new copy, postOpen() must still be called. A promoted document counts as already
  // open.
  XRefContext* xRefContext(const Document* contextDocument, bool create, int wantedNumber = 0);
  // Gives the new document the context of the old one. False when the old document had none. If the new document has
  // a context already, the old one keeps its own until it closes.
  bool replaceContextDocument(const Document* oldContext, const Document* newContext);
  // Call this when no document has the path any more. Call it with an empty path when a document has closed, which may
  // have used external files. Contexts that have ended can then remove the files that they had to leave there.
  void leaveEndedContexts(const std::wstring& path);
  // If killed processes have saved work in contexts, this keeps it beside the files that the assembly references.
  static void rescueWorkOfContexts(const Document* assembly);
  Document* documentXA(const std::wstring& path, const std::wstring& context) const;
  Document* openForReferenceXA(const std::wstring& pathToOpenFrom, const std::wstring& path, Document* parent, Status&,
                               bool& alreadyOpen, const std::shared_ptr<DocumentNode>&);
  bool canBePromotedForWrite(const Document*) const;
  bool updateRefDocForXA(Document* xRefDocument, Document* parent, bool addToChain, Status&);
  // Puts recovered documents back into the context of the recovered document above them, if they were edited or made
  // there.
  void restoreContext(Document* contextDocument, Status&);
  // The files of referenced documents that were recovered after a crash.
  void addRecoveredXRefPath(const std::wstring&);
  void removeRecoveredXRefPath(const std::wstring&);
  std::set<std::wstring> recoveredXRefPaths() const;

  // Copies and backups. Each save context can be used for one write only. After a failure, the status tells the reason,
  // and the target is as it was. A copy of a whole document contains its closed assets too.
  void writeToDiskAsANewDocument(const std::vector<Asset*>&, DocumentType*, const std::wstring& path, Status&,
                                 bool includeHidden, bool dropXAssetRefsOutsideSave, bool omitLinks,
                                 const Document* whole = nullptr);
  void saveToDocument(WriteToDiskSaveContext*, Status&);
  // The first two steps of a backup. Between them the caller lets the UI thread continue. He saves the package later.
  void prepareBackup(AutoSaveContext&, Status&);
  void readBackup(AutoSaveContext&, Status&);
  std::vector<Asset*> copyAssetsToDocument(const std::vector<Asset*>&, Document* target, Status&, bool includeHidden,
                                           bool dropXAssetRefsOutsideCopy, bool copyBackReferenceLinks,
                                           std::unique_ptr<AssetUuidGenerator>);

private:
  static std::vector<Asset*> _toBeCopiedSrcAssets(const std::vector<Asset*>&, bool includeHidden);
  // The keys under which a document can be found.
  struct Filed {
    std::wstring pathKey, file;
    std::uint64_t pathHash = 0;
    std::wstring timeStamp;
    boost::uuids::uuid identifier{};
    std::wstring lineageId, url;
    unsigned sessionWideId = 0;
    std::uint64_t registration = 0;
  };

  Document* openFile(const FileRequest&, Status&, const std::wstring& time);
  Document* openCopyInContext(const std::wstring& copy, const std::wstring& original, Document* parent, Status&,
                              const std::shared_ptr<DocumentNode>&);
  bool moveIntoContext(Document*, Document* contextDocument, Status&);
  void restoreIntoContext(Document*, const std::wstring& original, Document* contextDocument, Status&);
  void endContext(const Document*);
  bool validateIndexes(std::wstring& report) const;
  void filePath(Document*, Filed&, const std::wstring& key, const std::wstring& file);
  void unfilePath(const Document*, Filed&);
  // The caller must hold the lock. The documents are in the order of registration.
  auto withUrl(const std::wstring&) const;

  mutable LockWord m_lock;
  // In the order of registration. Owned by the registry. Most documents are removed at an end of the list.
  std::deque<Document*> m_documents;
  std::deque<std::uint64_t> m_registrations;  // the registration number of each document
  std::uint64_t m_nRegistrations = 0;
  std::unordered_map<const Document*, Filed> m_filed;
  std::map<Document*, Paths> m_openingDocuments;
  std::map<const Document*, std::wstring> m_documentTags;
  std::map<std::wstring, std::weak_ptr<const boost::uuids::uuid>> m_identifiersOfCopies;
  std::map<const Document*, std::shared_ptr<XRefContext>> m_contexts;  // the keys are the context documents
  // Contexts that have ended, but whose files are still in use.
  std::vector<std::shared_ptr<XRefContext>> m_endedContexts;
  std::unordered_map<std::wstring, Document*> m_documentsByPath;  // the keys are the paths in generic form
  // The hashes are the same for any letter case.
  std::unordered_multimap<std::uint64_t, Document*> m_documentsByPathHash;
  std::unordered_map<std::wstring, Document*> m_documentsByFile;  // the keys are the real paths of the files
  std::unordered_map<unsigned, Document*> m_documentsBySessionWideId;
  std::multimap<boost::uuids::uuid, Document*> m_documentsByUuid;
  std::multimap<std::wstring, Document*> m_documentsByLineageId;
  // The key contains the registration number too.
  std::map<std::pair<std::wstring, std::uint64_t>, Document*> m_documentsByUrl;
  OrderedPointers<Asset> m_assetsInMemory;
  OrderedPointers<Asset> m_leakedAssets;
  std::vector<Document*> m_leakedDocuments;
  std::vector<DocumentType*> m_documentTypes;
  std::set<std::wstring> m_recoveredXRefPaths;
};
}
