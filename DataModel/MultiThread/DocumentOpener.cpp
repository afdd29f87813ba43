/*
 * Opens a list of files or document nodes in one call of open(). openItems() finds the documents
 * that are open already and lets a DocumentNest open the rest, loadSegments() optionally reads
 * their entities, and the statuses of the items are then merged. Until keep() is called the opened
 * documents are only tentative; the post-open steps come after that. The vectors of documents and
 * statuses share the index of the item they belong to.
 */
#include "DataModel/MultiThread/DocumentOpener.h"

#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentNest.h"
#include "DataModel/Document/TentativeOpen.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/Delivery.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Events/OptionGroups.h"

#include <unordered_set>

namespace Qv {
// Leaves m_nodes empty, which is how openItems() knows that it has to take the paths. When opening
// for reference, both path lists are read at the same index, so the second must be at least as
// long as the first.
DocumentOpener::DocumentOpener(const std::vector<boost::filesystem::path>& resolvedPaths,
                               const std::vector<boost::filesystem::path>& toPaths, bool forReference)
    : m_filesResolvedPath(resolvedPaths),
      m_filesToPath(toPaths),
      m_bForReference(forReference),
      m_documents(resolvedPaths.size()),
      m_documentStatuses(resolvedPaths.size()) {}

// The sizes come from m_nodes, since the parameter has been moved from by then. This relies on
// m_nodes being declared before the two vectors in the class.
DocumentOpener::DocumentOpener(std::vector<std::shared_ptr<DocumentNode>> nodes, bool forReference)
    : m_nodes(std::move(nodes)),
      m_bForReference(forReference),
      m_documents(m_nodes.size()),
      m_documentStatuses(m_nodes.size()) {}

void DocumentOpener::open(Status& status, EOpenOption options, bool checkStatus) {
  const Utility::LocaleSwitchToClassic locale;
  m_bWereSegmentsLoaded = options & eLoadSegments;
  m_bForceWait = options & eForceWait;
  m_bForceNotUseMT = options & eForceNotUseMT;
  m_bMultiThreaded = !m_bForceNotUseMT && MultiThreadOptionGroup::multiThreadLoad();
  // Must exist before the first document is opened. Leaving this method without keep(), by the
  // return below or by an exception, gives up the documents opened so far.
  TentativeOpen opened;
  const std::vector<Document*> documents = openItems();
  if (m_bWereSegmentsLoaded) loadSegments(documents);
  for (const Status& one : m_documentStatuses) m_status += one;
  if (m_bMultiThreaded && m_bForceWait && !m_status.isError()) announce();

  const auto [hasNote, note] = status.matchingNote("openForReferenceXAWithoutRG");
  status = m_status;
  if (hasNote && Utility::openAsLatestEnabled()) status.add(note);
  if (checkStatus &&
      status.isError()) {  // A document whose post-open step has failed must not stay open: others could find it.
    // The documents go away on return, so the pointers must not survive. The size stays, so that
    // callers can still ask for the status of each item.
    m_documents.assign(m_documents.size(), nullptr);
    return;
  }
  opened.keep();
  m_bHasOpened = true;
  for (const Document* const document : m_needPostOpen)  // the receivers of one document may close another
    if (DocumentMgr::get()->isValid(document, /*acceptOpening*/ false)) document->impl()->postOpen();
  // A receiver may have closed documents during the post-open steps above; their pointers would
  // dangle if they were kept.
  for (Document*& document : m_documents)
    if (!DocumentMgr::get()->isValid(document, /*acceptOpening*/ false)) document = nullptr;
}

// Returns the document of each item, also of those that were open already.
std::vector<Document*> DocumentOpener::openItems() {
  DocumentMgrImpl* const mgr = DocumentMgr::get()->impl();
  DocumentNest nest(m_bMultiThreaded);
  std::vector<Document*> documents(m_documents.size());
  // An entry stays null for an item that was skipped or whose document was open already, and the
  // second loop passes over it.
  std::vector<const DocumentNest::File*> roots(m_documents.size());
  for (std::size_t i = 0; i < roots.size(); ++i) {
    const std::shared_ptr<DocumentNode> node = m_nodes.empty() ? nullptr : m_nodes[i];
    if (!QV_CHECK(m_nodes.empty() || node, "Should have valid child node with RG")) continue;
    const std::wstring path = node ? node->xRefFilePath() : m_filesResolvedPath[i].wstring();
    if (!QV_CHECK(!path.empty(), "false")) continue;
    // With a resolved path of copy.x and a target of a.x, opening for reference gives copy.x as
    // path and a.x as original. Otherwise both are copy.x.
    const std::wstring original = !m_bForReference ? path : node ? node->filePath() : m_filesToPath[i].wstring();
    const FileRequest file{path, original, node};
    documents[i] = m_bForReference ? mgr->findForReference(path, m_documentStatuses[i], node) : mgr->findForOpen(file);
    // The address is kept while more roots are added, so the nest must not move its files around.
    if (!documents[i]) roots[i] = &nest.addRoot(file);
  }
  nest.open();

  // If items 0 and 1 name one file that is opened here, both get it in `documents`, but only
  // m_documents[0] is set. The document is thus registered, announced and post-opened once.
  std::unordered_set<const Document*> reported;  // two items may name one file
  for (std::size_t i = 0; i < roots.size(); ++i) {
    if (!roots[i]) continue;
    const DocumentNest::File& root = *roots[i];
    m_documentStatuses[i] += root.status;
    documents[i] = root.document;
    if (!root.document || !reported.insert(root.document).second) continue;
    m_documents[i] = root.document;
    // A document that the manager knows already must not be added again, and gets no post-open
    // step from here.
    if (root.isRegistered) continue;
    mgr->addDocument(root.document, &root.request.path, /*newIdentity*/ false,
                     m_bForReference ? std::wstring() : DocumentImpl::timeStamp(root.request.node));
    m_needPostOpen.push_back(root.document);
  }
  return documents;
}

// Loads one document after the other, since they may reference the same documents. The segments of each are loaded side
// by side.
void DocumentOpener::loadSegments(const std::vector<Document*>& documents) {
  // Works on the list from openItems(), not on m_documents, so documents that were open before get
  // their segments loaded, too. Errors go to the status of the item and are merged by open()
  // afterwards.
  for (std::size_t i = 0; i < documents.size(); ++i)
    if (DocumentMgr::get()->isValid(documents[i], /*acceptOpening*/ false))
      documents[i]->loadAllPersistedSegments(m_documentStatuses[i]);
}

// open() calls this before the post-open steps, so receivers get the event first. Documents that
// were open already are not in m_documents and are not announced.
void DocumentOpener::announce() const {
  // From here on exceptions become alerts: the documents are open, and the caller must get them.
  const Irrevocable irrevocable;
  for (Document* const document : m_documents) {
    if (!DocumentMgr::get()->isValid(document, /*acceptOpening*/ true)) continue;
    DocumentEvent event(document, Event::eAfter);
    DocumentEventSource::get()->fireDocumentOpenedInBackground(&event);
  }
}
}
