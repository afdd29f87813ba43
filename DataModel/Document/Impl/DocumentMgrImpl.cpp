/*
 * Keeps the registry of documents, with one index for each key by which they are looked up: path,
 * real file, path hash, identifier, lineage, URL and session-wide ID. A document that is being
 * opened waits in m_openingDocuments until addDocument() registers it; the fix functions and
 * remap() then move it to new keys, and remove() takes it out. m_filed records the keys under
 * which a document was entered, so that its entries can be found again after the document's own
 * values have changed. m_documents and m_registrations run in parallel, sorted by registration
 * number. The indexes are guarded by m_lock; real paths are resolved before the writer lock is
 * taken.
 */
#include "DataModel/Document/Impl/DocumentMgrImpl.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Offline/ROInspectors.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Uuid.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <ranges>

namespace Qv {
namespace {
std::wstring withSlashes(std::wstring path) {
  std::ranges::replace(path, L'\\', L'/');
  return path;
}

// The absolute path with single slashes. A backslash is a normal character of a name, unless the path begins with one.
std::wstring genericKey(const std::wstring& path) {
  // For example, "\\server\share\a.x" first becomes "//server/share/a.x". The second slash is then
  // dropped since the key already ends with one, which gives "/server/share/a.x". A path that
  // begins with a backslash doesn't go through absolutePathOf().
  std::wstring key;
  key.reserve(path.size());
  for (const wchar_t c : path.starts_with(L'\\') ? withSlashes(path) : absolutePathOf(path))
    if (c != L'/' || key.empty() || key.back() != L'/') key.push_back(c);
  return key;
}

// The real path of the file. All paths that lead to a file have the same real path: relative paths, paths with "..",
// and paths through symbolic links.
std::wstring fileOf(const std::wstring& path) {
  // Without a real path, the given path stands in for it. So the result is empty only if `path` is
  // empty, and documents without a file on disk can still be compared by it.
  const std::wstring file = realPathOf(path);
  return file.empty() ? path : file;
}

// Removes the entry of one document from an index in which several documents may share a key.
// Erasing by key alone would also drop the others. A document that has no entry under the key is
// ignored.
template <class Map, class Key>
void eraseEntry(Map& map, const Key& key, const Document* document) {
  for (auto [at, end] = map.equal_range(key); at != end; ++at)
    if (at->second == document) {
      map.erase(at);
      // The loop must end here, since erasing has invalidated `at`.
      return;
    }
}

bool isOpenedForReference(const Document* document) {
  return document->impl()->ask([](const DocumentImpl& impl) { return impl.openedForReference(); });
}

// The path of an open document differs from `path` only in letter case or slashes. This function tells whether `path`
// nevertheless means another file. With `asSpelled`, that is also so when there is no file at `path`, but one at the
// open path.
bool isAnotherFile(const std::wstring& path, const std::wstring& openPath, bool asSpelled) {
  // The error code keeps these calls from throwing. If the two paths can't be compared,
  // equivalent() returns false and `path` counts as another file. For example, "/a/Part.x" is open
  // and "/a/part.x" is asked for: where letter case matters and both exist, these are two files;
  // where it doesn't, they are equivalent.
  boost::system::error_code error;
  if (boost::filesystem::exists(path, error)) return !boost::filesystem::equivalent(path, openPath, error);
  return asSpelled && boost::filesystem::exists(openPath, error);
}
}

DocumentMgrImpl::DocumentMgrImpl() {
  DocumentEventSource::get();  // makes sure that the event source lives longer than the documents
  FSBasedDocROStatusEvalFactory::get()->registerToFactoryManager();
}

// Undoes the registration that the constructor made.
DocumentMgrImpl::~DocumentMgrImpl() { FSBasedDocROStatusEvalFactory::get()->unRegisterFromFactoryManager(); }

// ---- Registration ----

void DocumentMgrImpl::addDocument(Document* document, const std::wstring* path, bool newIdentity,
                                  const std::wstring& timeStamp) {
  // This must be read before the next line. Until the document is registered, pathsOf() finds its
  // paths only among the opening documents.
  const Paths opened = pathsOf(document);
  removeOpeningDocument(document);
  DocumentImpl* const impl = document->impl();
  // A document with a new identity starts without a path and counts as not on disk. It gets its
  // identifier before the keys are collected below, so it is entered under the new one.
  if (newIdentity) {
    impl->clearPath();
    impl->onDisk(false);
    impl->identifier(UuidGenerator::generateRandomUuid(), /*updateRegistry*/ false);
  }
  Filed filed;
  filed.timeStamp = timeStamp;
  filed.identifier = impl->identifier();
  filed.lineageId = impl->lineageId();
  filed.sessionWideId = impl->sessionWideID();
  // An empty key means that filePath() enters the document under no path. It gets one later, for
  // example from fixDocumentByPath() after its first save.
  const std::wstring key = path && !newIdentity ? genericKey(*path) : std::wstring();
  // If the path is the one noted at opening, the file resolved at that time is used again. This
  // also covers a document without any path, where both strings are empty.
  const std::wstring file = key == opened.path ? opened.file : fileOf(key);

  ScopedLock lock(m_lock, ScopedLock::eWriter);
  m_documents.push_back(document);
  // The numbers only grow, and a document is appended to both lists at once. Therefore
  // m_registrations is sorted, and a position in it is also the position in m_documents. remove()
  // and documentsRegisteredSince() rely on this.
  filed.registration = ++m_nRegistrations;
  m_registrations.push_back(filed.registration);
  filed.url = document->url();
  // The registration number makes the key unique, so documents with the same URL can stand side by
  // side, in the order in which they were registered.
  m_documentsByUrl.try_emplace({filed.url, filed.registration}, document);
  // Fills in the path, hash and file of `filed`, so it must come before `filed` is moved into
  // m_filed.
  filePath(document, filed, key, file);
  m_documentsByUuid.emplace(filed.identifier, document);
  m_documentsByLineageId.emplace(filed.lineageId, document);
  m_documentsBySessionWideId.emplace(filed.sessionWideId, document);
  // Since all entries are made under one writer lock, a reader that finds a document in an index
  // can count on m_filed.at() to succeed.
  m_filed.insert_or_assign(document, std::move(filed));
}

void DocumentMgrImpl::remove(const Document* document) {
  endContext(document);
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  const auto found = m_filed.find(document);
  if (found == m_filed.end()) return;
  Filed& filed = found->second;
  // A copy is needed, since unfilePath() clears the key and the record itself is erased before the
  // path is used at the end.
  const std::wstring path = filed.pathKey;
  unfilePath(document, filed);
  // The recorded keys are used here, not the present values of the document, which may have
  // changed since it was entered.
  eraseEntry(m_documentsByUuid, filed.identifier, document);
  eraseEntry(m_documentsByLineageId, filed.lineageId, document);
  m_documentsByUrl.erase({filed.url, filed.registration});
  m_documentsBySessionWideId.erase(filed.sessionWideId);
  // The list is sorted, so a binary search finds the number. The same offset leads to the document
  // in m_documents, and both must be erased together to stay parallel.
  const auto place = std::lower_bound(m_registrations.begin(), m_registrations.end(), filed.registration);
  m_documents.erase(m_documents.begin() + (place - m_registrations.begin()));
  m_registrations.erase(place);
  // `filed` refers into this entry, so nothing may use it after this line.
  m_filed.erase(found);
  lock.release();
  leaveEndedContexts(path);
}

// Closes the documents in passes, the latest first, until a pass closes none. For example, B and
// then A were registered, and B holds a lock on A. The first pass skips A and closes B. If that
// frees A, the second pass closes it, and the third finds nothing to do.
bool DocumentMgrImpl::closeAll() {
  bool allClosed = true;
  for (bool isProgressing = true; isProgressing;) {
    isProgressing = false;
    const std::vector<Document*> documents = this->documents();
    for (auto document = documents.rbegin(); document != documents.rend(); ++document) {
      // The list is a copy, and closing one document may have closed others in it. So a pointer
      // must be checked before it is followed.
      if (!isValid(*document, /*acceptOpening*/ false) || (*document)->lockCount() != 0) continue;
      const bool isClosed = (*document)->close();
      isProgressing |= isClosed;
      allClosed &= isClosed;
    }
  }
  // One refused close makes the result false, even if a later pass closes that document. Documents
  // that were skipped because of their locks show up in the count.
  return allClosed && documentCount() == 0;
}

// From here on, pathsOf() knows the document, as do isValid() and the searches by lineage and URL
// if they are told to include opening documents. The lookups by path don't find it yet. A second
// call replaces the paths.
void DocumentMgrImpl::addOpeningDocument(Document* document, Paths paths) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  m_openingDocuments.insert_or_assign(document, std::move(paths));
}

void DocumentMgrImpl::removeOpeningDocument(Document* document) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  m_openingDocuments.erase(document);
}

// Registers the document under its path, unless another document is registered there.
void DocumentMgrImpl::filePath(Document* document, Filed& filed, const std::wstring& key, const std::wstring& file) {
  // The caller holds the writer lock, and the path fields of `filed` must be empty. If the path is
  // taken, they stay empty, which is how fixDocumentByPath() notices it.
  if (key.empty() || !m_documentsByPath.emplace(key, document).second) return;
  // Another document may already be registered for the same file, through a different path such as
  // a symbolic link. Then this one is entered by its path alone, and the empty `file` tells
  // unfilePath() to leave the other document's entry in place.
  if (m_documentsByFile.emplace(file, document).second) filed.file = file;
  filed.pathKey = key;
  filed.pathHash = LinkUtility::filePathHash(key);
  m_documentsByPathHash.emplace(filed.pathHash, document);
}

void DocumentMgrImpl::unfilePath(const Document* document, Filed& filed) {
  // A recorded path means that the entry in m_documentsByPath belongs to this document, so it can
  // be erased by key. Hashes may be shared, so there the document is compared too. The caller
  // holds the writer lock.
  if (filed.pathKey.empty()) return;
  m_documentsByPath.erase(filed.pathKey);
  if (!filed.file.empty()) m_documentsByFile.erase(filed.file);
  eraseEntry(m_documentsByPathHash, filed.pathHash, document);
  filed.pathKey.clear();
  filed.file.clear();
}

void DocumentMgrImpl::fixDocumentByPath(Document* document, const std::wstring& newPath) {
  const std::wstring key = genericKey(newPath);
  // After most saves, the document is registered under the right paths already.
  const auto isFiledThere = [&] {
    // This check needs just a reader lock and no resolving of the path. It compares only the path,
    // so it doesn't notice when a symbolic link leads to a new file; remap() with the same path
    // twice does resolve the file again.
    ScopedLock lock(m_lock, ScopedLock::eReader);
    const auto found = m_filed.find(document);
    return found != m_filed.end() && found->second.pathKey == key;
  };
  if (isFiledThere()) return;
  const std::wstring file = fileOf(key);
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  // The document must be looked up again, since it may have been removed while no lock was held.
  const auto found = m_filed.find(document);
  if (found == m_filed.end()) return;
  const std::wstring formerPath = found->second.pathKey;
  unfilePath(document, found->second);
  // The time stamp was given for the former path. After this, documentByPathAndTime() doesn't find
  // the document by that time any more.
  found->second.timeStamp.clear();
  filePath(document, found->second, key, file);
  // If another document holds the new path, this one stays registered, but without a path. The
  // alerts for that are raised after the lock has been released.
  const bool isFiled = found->second.pathKey == key;
  lock.release();
  leaveEndedContexts(formerPath);
  // Two alerts, since the path and its hash are both taken.
  QV_CHECK(isFiled, "retValue.second");
  QV_CHECK(isFiled, "retValue2.second");
}

// Passes on a found document unless it is outdated. An outdated one is told to step aside, and the
// caller gets null, as if nothing had been found.
Document* DocumentMgrImpl::unlessOutdated(Document* found) {
  if (!found || !found->impl()->use().isOutdated()) return found;
  found->impl()->use().stepAside();
  return nullptr;
}

// Tells whether `newcomer` can have the path. A document that is open there gives way unless it is
// shown or has unsaved changes; changes in a read-only referenced document don't count. With
// `asSpelled`, a document whose path merely looks similar is not in the way if its file exists and
// there is none at `path`.
bool DocumentMgrImpl::makeRoomAt(const std::wstring& path, const Document* newcomer) const {
  const Document* const open = document(path, /*asSpelled*/ true);
  if (!open || open == newcomer) return true;
  const bool hasChanges = open->isDirty(/*askAdapters*/ false) && !open->isReadOnlyRefdDoc();
  if (hasChanges || open->impl()->use().isShown()) return false;
  open->impl()->use().stepAside();
  return true;
}

void DocumentMgrImpl::setDocumentTag(const Document* document, const std::wstring& tag) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  m_documentTags[document] = tag;
}

bool DocumentMgrImpl::consumeDocumentTag(const Document* document, const std::wstring& lineageUrl) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  // Extracting removes the tag whatever the answer is, so a second call returns false. "NA_EXPORT"
  // gives true and "NA_OFFLINESAVE" false. Another tag gives true if it differs from `lineageUrl`,
  // and a document without a tag gives false.
  const auto tag = m_documentTags.extract(document);
  return tag && (tag.mapped() == L"NA_EXPORT" || (tag.mapped() != lineageUrl && tag.mapped() != L"NA_OFFLINESAVE"));
}

void DocumentMgrImpl::removeDocumentTag(const Document* document) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  m_documentTags.erase(document);
}

// Callers that ask for the same file get the same identifier as long as one of them still holds
// it. The map has only a weak pointer, so after the last holder is gone, the next call makes a new
// identifier. A writer lock is needed because the lookup may insert an entry.
std::shared_ptr<const boost::uuids::uuid> DocumentMgrImpl::identifierOfCopy(const std::wstring& file) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  std::weak_ptr<const boost::uuids::uuid>& known = m_identifiersOfCopies[file];
  std::shared_ptr<const boost::uuids::uuid> identifier = known.lock();
  if (!identifier) known = identifier = std::make_shared<const boost::uuids::uuid>(UuidGenerator::generateRandomUuid());
  return identifier;
}

// Moves the document at the old path to the new one. The two may be equal: then the path stays,
// but its real file is determined again, as DocumentImpl::followPath() needs it.
void DocumentMgrImpl::remap(const std::wstring& oldPath, const std::wstring& newPath) {
  const std::wstring key = genericKey(newPath), file = fileOf(key);
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  const auto found = m_documentsByPath.find(genericKey(oldPath));
  // There is nothing to move if no document has the old path. An alert is raised only if the new
  // path is registered already.
  if (found == m_documentsByPath.end()) {
    const bool isDone = m_documentsByPath.contains(key);
    lock.release();
    QV_CHECK(!isDone, "numErased == 1");
    return;
  }
  // The pointer must be taken out first, since unfilePath() erases the entry to which `found`
  // points.
  Document* const document = found->second;
  Filed& filed = m_filed.at(document);
  unfilePath(document, filed);
  filePath(document, filed, key, file);
}

void DocumentMgrImpl::fixDocumentByLineageId(Document* document, const std::wstring& newId) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  const auto found = m_filed.find(document);
  if (found == m_filed.end() || found->second.lineageId == newId) return;
  eraseEntry(m_documentsByLineageId, found->second.lineageId, document);
  found->second.lineageId = newId;
  // An empty ID gets no entry here. A later change from it still works, since eraseEntry() accepts
  // that there is nothing to erase.
  if (!newId.empty()) m_documentsByLineageId.emplace(newId, document);
}

void DocumentMgrImpl::fixDocumentByUrl(Document* document) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  const auto found = m_filed.find(document);
  if (found == m_filed.end()) return;
  Filed& filed = found->second;
  // The node is taken out, given its new key and put back. The registration number stays: {u1, 7}
  // becomes {u2, 7}, so the document keeps its rank by registration among those with the new URL.
  // The record in m_filed must change along with the key, or the entry could not be found again.
  auto entry = m_documentsByUrl.extract({filed.url, filed.registration});
  entry.key().first = filed.url = document->url();
  m_documentsByUrl.insert(std::move(entry));
}

void DocumentMgrImpl::fixDocumentByIdentifier(Document* document, const boost::uuids::uuid& newIdentifier) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  const auto found = m_filed.find(document);
  if (found == m_filed.end()) return;
  // Several documents may have the same identifier, so just the entry of this one is replaced.
  eraseEntry(m_documentsByUuid, found->second.identifier, document);
  found->second.identifier = newIdentifier;
  m_documentsByUuid.emplace(newIdentifier, document);
}

// ---- Lookups ----

std::vector<Document*> DocumentMgrImpl::documents() const {
  // The caller gets a copy and can loop over it without the lock. Documents may be closed
  // meanwhile; isValid() tells whether one is still there.
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return {m_documents.begin(), m_documents.end()};
}

unsigned DocumentMgrImpl::documentCount() const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return static_cast<unsigned>(m_documents.size());
}

Document* DocumentMgrImpl::document(unsigned index) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return index < m_documents.size() ? m_documents[index] : nullptr;
}

// Also finds the document by other paths to its file. A path may differ in letter case or have backslashes, if no other
// file has exactly this path.
Document* DocumentMgrImpl::document(const std::wstring& path, bool asSpelled) const {
  if (path.empty()) return nullptr;
  // The search goes from the exact path to the real file, and then to a path that differs in
  // letter case or slashes. The last match is used only if isAnotherFile() doesn't object.
  const std::wstring key = genericKey(path), folded = withSlashes(key);
  Document* otherSpelling = nullptr;
  std::wstring openPath;
  {
    ScopedLock lock(m_lock, ScopedLock::eReader);
    const auto found = m_documentsByPath.find(key);
    if (found != m_documentsByPath.end()) return found->second;
    // The hash just narrows down the candidates, as different paths may share one. Comparing the
    // strings decides.
    for (auto [at, end] = m_documentsByPathHash.equal_range(LinkUtility::filePathHash(folded)); at != end; ++at) {
      const std::wstring& filedKey = m_filed.at(at->second).pathKey;
      if (!equalIgnoreCase(filedKey, folded)) continue;
      otherSpelling = at->second;
      // This must be a copy, since `filedKey` refers into m_filed, which may change once the lock
      // is released.
      openPath = filedKey;
      break;
    }
  }
  // The path is resolved between two short locks, so that other threads don't wait for the file
  // system.
  const std::wstring file = fileOf(key);
  ScopedLock lock(m_lock, ScopedLock::eReader);
  if (const auto found = m_documentsByFile.find(file); found != m_documentsByFile.end()) return found->second;
  lock.release();
  return otherSpelling && !isAnotherFile(key, openPath, asSpelled) ? otherSpelling : nullptr;
}

// Looks up the string as it is, without normalizing it or asking the file system. So it must
// already have the form of a registered path or of a result of fileKey().
Document* DocumentMgrImpl::documentAt(const std::wstring& absolutePath) const {
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  if (const auto found = m_documentsByPath.find(absolutePath); found != m_documentsByPath.end()) return found->second;
  const auto found = m_documentsByFile.find(absolutePath);
  return found == m_documentsByFile.end() ? nullptr : found->second;
}

DocumentMgrImpl::Paths DocumentMgrImpl::pathsOf(const Document* document) const {
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  if (const auto found = m_filed.find(document); found != m_filed.end())
    return {found->second.pathKey, found->second.file};
  // The cast only serves the lookup, as the map has non-const pointers as keys. A document that is
  // neither registered nor opening gets empty paths.
  const auto opening = m_openingDocuments.find(const_cast<Document*>(document));
  return opening == m_openingDocuments.end() ? Paths() : opening->second;
}

std::wstring DocumentMgrImpl::fileKey(const std::wstring& path) { return fileOf(genericKey(path)); }

// The number of registrations so far, which remove() doesn't lower. A caller can keep it as a mark
// and later pass it to documentsRegisteredSince().
std::uint64_t DocumentMgrImpl::registrations() const {
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  return m_nRegistrations;
}

std::vector<Document*> DocumentMgrImpl::documentsRegisteredSince(std::uint64_t registrations) const {
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  // Finds the first number above the mark. With the numbers {1, 2, 5} and the mark 2, this is
  // position 2, so the result begins with the third document. Gaps left by removed documents do no
  // harm.
  const auto first = std::upper_bound(m_registrations.begin(), m_registrations.end(), registrations);
  return {m_documents.begin() + (first - m_registrations.begin()), m_documents.end()};
}

std::vector<Document*> DocumentMgrImpl::documents(const boost::uuids::uuid& identifier) const {
  std::vector<Document*> documents;
  ScopedLock lock(m_lock, ScopedLock::eReader);
  for (auto [at, end] = m_documentsByUuid.equal_range(identifier); at != end; ++at) documents.push_back(at->second);
  return documents;
}

Document* DocumentMgrImpl::documentByLineage(const std::wstring& lineageId, unsigned index) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  auto [at, end] = m_documentsByLineageId.equal_range(lineageId);
  // Counts `index` down along the matches, so 0 means the first one. If there are too few matches,
  // the result is null.
  for (; at != end; ++at)
    if (index-- == 0) return at->second;
  return nullptr;
}

unsigned DocumentMgrImpl::documentsByLineage(const std::wstring& lineageId, std::vector<Document*>* documents,
                                             bool includeOpening, bool skipOpenedForReference) const {
  const auto fits = [&](const Document* document) {
    // The present lineage is compared too, since the index keeps the former one until
    // fixDocumentByLineageId() is called.
    return document->lineageId() == lineageId && !(skipOpenedForReference && isOpenedForReference(document));
  };
  ScopedLock lock(m_lock, ScopedLock::eReader);
  // Without a vector, the result is the plain number of index entries, and the two flags have no
  // effect. With one, matches are appended to it, and the result is its full size, including what
  // it held before.
  if (!documents) return static_cast<unsigned>(m_documentsByLineageId.count(lineageId));
  for (auto [at, end] = m_documentsByLineageId.equal_range(lineageId); at != end; ++at)
    if (fits(at->second)) documents->push_back(at->second);
  if (includeOpening) std::ranges::copy_if(std::views::keys(m_openingDocuments), std::back_inserter(*documents), fits);
  return static_cast<unsigned>(documents->size());
}

// The view reads directly from the index, so the caller must hold the lock for as long as it uses
// the view. No registration number exceeds m_nRegistrations. With documents 3 and 7 at a URL and
// nine registrations so far, the range from {url, 0} to {url, 9} contains both, in this order.
auto DocumentMgrImpl::withUrl(const std::wstring& url) const {
  const auto first = m_documentsByUrl.lower_bound({url, 0}),
             end = m_documentsByUrl.upper_bound({url, m_nRegistrations});
  return std::views::values(std::ranges::subrange(first, end));
}

std::vector<Document*> DocumentMgrImpl::documentsByUrl(const std::wstring& url, bool includeOpening,
                                                       bool skipOpenedForReference) const {
  const auto fits = [&](const Document* document) {
    return document->url() == url && !(skipOpenedForReference && isOpenedForReference(document));
  };
  std::vector<Document*> documents;
  ScopedLock lock(m_lock, ScopedLock::eReader);
  std::ranges::copy_if(withUrl(url), std::back_inserter(documents), fits);
  // Opening documents are in no index, so they are all checked one by one.
  if (includeOpening) std::ranges::copy_if(std::views::keys(m_openingDocuments), std::back_inserter(documents), fits);
  return documents;
}

Document* DocumentMgrImpl::documentByPathAndTime(const std::wstring& path, const std::wstring& time) const {
  // The path must match exactly as the document has it; neither letter case nor slashes are
  // adapted.
  const auto hasPath = [&](const DocumentImpl& document) { return document.path() == path; };
  ScopedLock lock(m_lock, ScopedLock::eReader);
  for (Document* const document : m_documents)
    if (m_filed.at(document).timeStamp == time && document->impl()->ask(hasPath)) return document;
  return nullptr;
}

const Document* DocumentMgrImpl::documentByVersionAndTime(const std::wstring& versionUrn,
                                                          const std::wstring& time) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  for (const Document* const document : withUrl(versionUrn))
    if (m_filed.at(document).timeStamp == time) return document;
  return nullptr;
}

// Several documents may share a hash. Then one of them is returned, so a caller that needs
// certainty has to compare the path.
Document* DocumentMgrImpl::documentByPathHash(std::uint64_t hash) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  const auto found = m_documentsByPathHash.find(hash);
  return found == m_documentsByPathHash.end() ? nullptr : found->second;
}

Document* DocumentMgrImpl::documentBySessionWideId(unsigned id) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  const auto found = m_documentsBySessionWideId.find(id);
  return found == m_documentsBySessionWideId.end() ? nullptr : found->second;
}

std::wstring DocumentMgrImpl::documentTimestamp(const Document* document) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  const auto found = m_filed.find(document);
  return found == m_filed.end() ? std::wstring() : found->second.timeStamp;
}

// The names are compared without the lock, since the application is asked for versions. Some of the documents may have
// been closed by then.
Document* DocumentMgrImpl::bestDocument(const std::wstring& pathOrName) const {
  const auto names = [](const DocumentImpl& document) { return document.names(); };
  if (Document* const document = this->document(pathOrName)) return document;
  std::vector<std::pair<Document*, DocumentNames>> all;
  forEachDocument([&](Document* document) { all.emplace_back(document, document->impl()->ask(names)); });
  for (const auto& [document, names] : all)
    if (!names.path.empty() && equalIgnoreCase(names.path, pathOrName)) return document;

  // A full name wins over a beginning, but either must be unique. With "Gear" and "Gearbox" open,
  // "gear" finds the first, as only its name has the same length, and "gearb" finds the second.
  // "gea" fits both, so the result is null.
  std::vector<Document*> named, begun;
  for (const auto& [document, names] : all) {
    const std::wstring name = names.displayName();
    if (name.empty() || !startsWithIgnoreCase(name, pathOrName)) continue;
    begun.push_back(document);
    if (name.size() == pathOrName.size()) named.push_back(document);
  }
  if (named.size() == 1) return named.front();
  return begun.size() == 1 ? begun.front() : nullptr;
}

unsigned DocumentMgrImpl::indexOf(const Document* document) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  const auto found = std::find(m_documents.begin(), m_documents.end(), document);
  // The value for an unknown document is too high for a position, so document() returns null for
  // it. Positions shift when an earlier document is removed.
  return found == m_documents.end() ? 0xFFFFFFFF : static_cast<unsigned>(found - m_documents.begin());
}

// Only compares the pointer and doesn't follow it, so it can be asked about a document that has
// been closed already.
bool DocumentMgrImpl::isValid(const Document* document, bool acceptOpening) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return m_filed.count(document) || (acceptOpening && m_openingDocuments.count(const_cast<Document*>(document)));
}

bool DocumentMgrImpl::delayClosing(const Document* document) const {
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  // Both steps happen under one lock. As remove() needs the writer lock, the document can't leave
  // the registry between the check and the call.
  return m_filed.contains(document) && document->impl()->addCloseDelay();
}

// ---- Assets and what could not be closed ----

void DocumentMgrImpl::addAsset(Asset* asset) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  m_assetsInMemory.insert(asset);
}

void DocumentMgrImpl::removeAsset(const Asset* asset) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  m_assetsInMemory.erase(asset);
}

void DocumentMgrImpl::addLeakedAsset(Asset* asset) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  m_leakedAssets.insert(asset);
}

void DocumentMgrImpl::removeLeakedAsset(const Asset* asset) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  m_leakedAssets.erase(asset);
}

bool DocumentMgrImpl::isAssetInMemory(const Asset* asset) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return m_assetsInMemory.contains(asset);
}

bool DocumentMgrImpl::isAssetInMemory(const Asset* asset, unsigned sessionWideId) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  // The set is asked first, so that a pointer it doesn't contain is not followed. The ID guards
  // against a newer asset that has got the same address.
  return m_assetsInMemory.contains(asset) && asset->sessionWideID() == sessionWideId;
}

std::vector<Asset*> DocumentMgrImpl::assetsInMemory() const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return {m_assetsInMemory.order().begin(), m_assetsInMemory.order().end()};
}

std::vector<Asset*> DocumentMgrImpl::leakedAssets() const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return {m_leakedAssets.order().begin(), m_leakedAssets.order().end()};
}

void DocumentMgrImpl::addLeakedDocument(Document* document) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  // A document is listed once, however often it is reported.
  if (std::find(m_leakedDocuments.begin(), m_leakedDocuments.end(), document) == m_leakedDocuments.end())
    m_leakedDocuments.push_back(document);
}

void DocumentMgrImpl::removeLeakedDocument(const Document* document) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  std::erase(m_leakedDocuments, document);
}

std::vector<Document*> DocumentMgrImpl::leakedDocuments() const {
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  return m_leakedDocuments;
}

// ---- Document types ----

void DocumentMgrImpl::registerType(DocumentType* type) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  m_documentTypes.push_back(type);
}

void DocumentMgrImpl::unregisterType(DocumentType* type) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  // Removes every entry of the type, as registerType() doesn't look for duplicates. The alert for
  // an unknown type is raised after the lock has been released.
  const auto erased = std::erase(m_documentTypes, type);
  lock.release();
  QV_CHECK(erased != 0, "it != m_documentTypes.end()");
}

std::vector<DocumentType*> DocumentMgrImpl::documentTypes() const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return m_documentTypes;
}

// ---- Creation ----

Document* DocumentMgrImpl::create(const AssetType* assetType, const AssetSubType* subType, Status& status,
                                  const std::wstring& extension) {
  Document* const document = DocumentImpl::make(assetType, subType, status, extension);
  // Nothing is registered if no document could be made. A new one has no path yet, so it can be
  // found by its identifier, for example, but not by a path.
  if (document) addDocument(document, nullptr, /*newIdentity*/ false, {});
  return document;
}

Document* DocumentMgrImpl::create(const std::optional<boost::uuids::uuid>& identifier) {
  Document* const document = DocumentImpl::make();
  // The identifier must be set before addDocument(), which enters the document under the one it
  // has at that time.
  if (identifier) document->identifier(*identifier, /*updateRegistry*/ false);
  addDocument(document, nullptr, /*newIdentity*/ false, {});
  return document;
}

// ---- Recovered files ----

void DocumentMgrImpl::addRecoveredXRefPath(const std::wstring& path) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  // An empty path is ignored, so the set contains only real entries.
  if (!path.empty()) m_recoveredXRefPaths.insert(path);
}

void DocumentMgrImpl::removeRecoveredXRefPath(const std::wstring& path) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  m_recoveredXRefPaths.erase(path);
}

std::set<std::wstring> DocumentMgrImpl::recoveredXRefPaths() const {
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  return m_recoveredXRefPaths;
}
}
