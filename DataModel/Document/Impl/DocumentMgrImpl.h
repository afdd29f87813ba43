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

// Distinct pointers in the order of their insertion. Only a walk takes longer when there are many.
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

// One lock guards everything, also the life of the documents and assets: they leave the registry before they end. It is
// taken before a document's and never held while an event is fired, a file is touched, the application is called or a
// document is asked something that may lead back here.
class DocumentMgrImpl {
public:
  DocumentMgrImpl();
  ~DocumentMgrImpl();
  DocumentMgrImpl(const DocumentMgrImpl&) = delete;
  DocumentMgrImpl& operator=(const DocumentMgrImpl&) = delete;

  // Registration. A new identity makes it an unsaved document without a path.
  void addDocument(Document*, const std::wstring* path, bool newIdentity, const std::wstring& timeStamp);
  void remove(const Document*);
  bool closeAll();  // those that others keep open go with the last of these; false: some are still in use
  struct Paths {
    std::wstring path, file;  // the absolute one, and the real path of the file that it leads to
  };
  void addOpeningDocument(Document*, Paths);
  void removeOpeningDocument(Document*);
  void fixDocumentByPath(Document*, const std::wstring& newPath);  // empty: out of the index
  // These two make a document that only an undo needs step aside. The first does so when an open has found one that
  // differs from its files, and answers null then. The second does so at a path that another document is to have, and
  // answers false when the document there can't give way.
  static Document* unlessOutdated(Document* found);
  bool makeRoomAt(const std::wstring& path, const Document* newcomer) const;
  void fixDocumentByLineageId(Document*, const std::wstring& newId);
  void fixDocumentByUrl(Document*);  // after a change of it
  void fixDocumentByIdentifier(Document*, const boost::uuids::uuid& newIdentifier);

  // The lineage URL that an opening document was saved with tells whether its file is a copy. Asked once.
  void setDocumentTag(const Document*, const std::wstring& tag);
  bool consumeDocumentTag(const Document*, const std::wstring& lineageUrl);  // whether it needs a new identifier
  void removeDocumentTag(const Document*);
  // The identifier is new at each open of the copy, but the same for all documents that stand for one file at the time.
  std::shared_ptr<const boost::uuids::uuid> identifierOfCopy(const std::wstring& file);

  void remap(const std::wstring& oldPath, const std::wstring& newPath);

  // Whether the indexes agree and the open documents are sound. What is wrong goes into the report.
  bool validate(bool alsoOpenedForReference, std::wstring& report) const;

  // Lookups
  std::vector<Document*> documents() const;
  template <class Look>
  void forEachDocument(Look look) const {  // under the lock
    const ScopedLock lock(m_lock, ScopedLock::eReader);
    for (Document* const document : m_documents) look(document);
  }
  unsigned documentCount() const;
  Document* document(unsigned index) const;
  // The document of the file at the path, which may be in another letter case, as users type it. For a path that is
  // about to be written, `asSpelled` finds only a document whose file would be overwritten.
  Document* document(const std::wstring& path, bool asSpelled = false) const;
  Document* documentAt(const std::wstring& absolutePath) const;  // Only by that spelling, without a system call.
  static std::wstring fileKey(const std::wstring& path);         // The same for all paths that lead to a file.
  Paths pathsOf(const Document*) const;  // By which documentAt() finds it, or will when it is open; or empty.
  std::uint64_t registrations() const;   // How many there have been so far.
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
  bool delayClosing(const Document*) const;  // until removeCloseDelay; false: it is closing or closed

  // Assets
  void addAsset(Asset*);
  void removeAsset(const Asset*);
  void addLeakedAsset(Asset*);
  void removeLeakedAsset(const Asset*);
  bool isAssetInMemory(const Asset*) const;
  bool isAssetInMemory(const Asset*, unsigned sessionWideId) const;
  template <class Look>
  void forEachAssetInMemory(Look look) const {  // under the lock
    const ScopedLock lock(m_lock, ScopedLock::eReader);
    for (Asset* const asset : m_assetsInMemory.order()) look(asset);
  }
  std::vector<Asset*> assetsInMemory() const;
  std::vector<Asset*> leakedAssets() const;
  void addLeakedDocument(Document*);
  void removeLeakedDocument(const Document*);
  std::vector<Document*> leakedDocuments() const;

  // Document types
  void registerType(DocumentType*);
  void unregisterType(DocumentType*);
  std::vector<DocumentType*> documentTypes() const;

  // Creation
  Document* create(const AssetType*, const AssetSubType*, Status&, const std::wstring& extension);
  Document* create(const std::optional<boost::uuids::uuid>&);

  // Opening, on any thread. A new document still needs its post-open step.
  Document* open(const FileRequest&, Status&, bool& alreadyOpen);
  Document* openForReference(const FileRequest&, Status&, bool& alreadyOpen);
  // How those two find a document that is open already.
  Document* findForOpen(const FileRequest&) const;
  Document* findForReference(const std::wstring& path, Status&, const std::shared_ptr<DocumentNode>&) const;

  // Contexts, on the UI thread. A fresh copy still needs its post-open step; a promoted document counts as already
  // open.
  XRefContext* xRefContext(const Document* contextDocument, bool create, int wantedNumber = 0);
  bool replaceContextDocument(const Document* oldContext, const Document* newContext);  // false: the old one had none
  // Call it when no document has the path any more, or with an empty path when a document has gone, and with it its use
  // of external files. Contexts that have ended then remove what they had to leave there.
  void leaveEndedContexts(const std::wstring& path);
  // Keeps the work that killed processes have saved in contexts beside the files that the assembly references.
  static void rescueWorkOfContexts(const Document* assembly);
  Document* documentXA(const std::wstring& path, const std::wstring& context) const;
  Document* openForReferenceXA(const std::wstring& pathToOpenFrom, const std::wstring& path, Document* parent, Status&,
                               bool& alreadyOpen, const std::shared_ptr<DocumentNode>&);
  bool canBePromotedForWrite(const Document*) const;
  bool updateRefDocForXA(Document* xRefDocument, Document* parent, bool addToChain, Status&);
  // Puts recovered documents back into the context of a recovered one above them, if they were edited or made there.
  void restoreContext(Document* contextDocument, Status&);
  // The files of referenced documents that were recovered after a crash
  void addRecoveredXRefPath(const std::wstring&);
  void removeRecoveredXRefPath(const std::wstring&);
  std::set<std::wstring> recoveredXRefPaths() const;

  // Copies and backups. A context serves one write; a failure is in the status and leaves the target as it was. The
  // copy of a whole document gets its closed assets, too.
  void writeToDiskAsANewDocument(const std::vector<Asset*>&, DocumentType*, const std::wstring& path, Status&,
                                 bool includeHidden, bool dropXAssetRefsOutsideSave, bool omitLinks,
                                 const Document* whole = nullptr);
  void saveToDocument(WriteToDiskSaveContext*, Status&);
  // The first two steps of a backup, for whoever lets the UI thread go on between them and saves the package later.
  void prepareBackup(AutoSaveContext&, Status&);
  void readBackup(AutoSaveContext&, Status&);
  std::vector<Asset*> copyAssetsToDocument(const std::vector<Asset*>&, Document* target, Status&, bool includeHidden,
                                           bool dropXAssetRefsOutsideCopy, bool copyBackReferenceLinks,
                                           std::unique_ptr<AssetUuidGenerator>);

private:
  static std::vector<Asset*> _toBeCopiedSrcAssets(const std::vector<Asset*>&, bool includeHidden);
  struct Filed {  // under which keys a document can be found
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
  auto withUrl(const std::wstring&) const;  // under the lock, in the order of registration

  mutable LockWord m_lock;
  std::deque<Document*> m_documents;          // in the order of registration; owned. Most close from an end.
  std::deque<std::uint64_t> m_registrations;  // the number of each of those
  std::uint64_t m_nRegistrations = 0;
  std::unordered_map<const Document*, Filed> m_filed;
  std::map<Document*, Paths> m_openingDocuments;
  std::map<const Document*, std::wstring> m_documentTags;
  std::map<std::wstring, std::weak_ptr<const boost::uuids::uuid>> m_identifiersOfCopies;
  std::map<const Document*, std::shared_ptr<XRefContext>> m_contexts;       // by context document
  std::vector<std::shared_ptr<XRefContext>> m_endedContexts;                // whose files are still in use
  std::unordered_map<std::wstring, Document*> m_documentsByPath;            // by the path in generic form
  std::unordered_multimap<std::uint64_t, Document*> m_documentsByPathHash;  // the same for any letter case
  std::unordered_map<std::wstring, Document*> m_documentsByFile;            // by the real path of the file
  std::unordered_map<unsigned, Document*> m_documentsBySessionWideId;
  std::multimap<boost::uuids::uuid, Document*> m_documentsByUuid;
  std::multimap<std::wstring, Document*> m_documentsByLineageId;
  std::map<std::pair<std::wstring, std::uint64_t>, Document*> m_documentsByUrl;  // and registration
  OrderedPointers<Asset> m_assetsInMemory;
  OrderedPointers<Asset> m_leakedAssets;
  std::vector<Document*> m_leakedDocuments;
  std::vector<DocumentType*> m_documentTypes;
  std::set<std::wstring> m_recoveredXRefPaths;
};
}
