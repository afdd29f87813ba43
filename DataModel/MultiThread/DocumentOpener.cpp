#include "DataModel/MultiThread/DocumentOpener.h"

#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/MultiThread/AssetDataLoader.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Parallel.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Events/OptionGroups.h"

#include <algorithm>
#include <functional>

namespace Qv {
DocumentOpener::DocumentOpener(const std::vector<boost::filesystem::path>& resolvedPaths,
                               const std::vector<boost::filesystem::path>& toPaths, bool forReference)
    : m_filesResolvedPath(resolvedPaths),
      m_filesToPath(toPaths),
      m_bForReference(forReference),
      m_documents(resolvedPaths.size()),
      m_documentStatuses(resolvedPaths.size()) {}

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
  if (m_bMultiThreaded) {
    parallelFor(IndexRange(0, m_documents.size()), "_DocumentOpener", [this](const IndexRange& range) {
      for (std::size_t i = range.begin(); i != range.end(); ++i) openItem(i);
    });
  } else {
    for (std::size_t i = 0; i < m_documents.size(); ++i) openItem(i);
  }
  for (const Status& one : m_documentStatuses) m_status += one;
  if (m_bMultiThreaded && m_bForceWait && !m_status.isError()) announce();

  const auto [hasNote, note] = status.matchingNote("openForReferenceXAWithoutRG");
  status = m_status;
  if (hasNote && Utility::openAsLatestEnabled()) status.add(note);
  if (checkStatus && status.isError()) return closeOpened();
  m_bHasOpened = true;
  for (const Document* const document : m_documents)
    if (document) document->impl()->postOpen();
}

void DocumentOpener::openItem(std::size_t i) {
  const std::shared_ptr<DocumentNode> node = m_nodes.empty() ? nullptr : m_nodes[i];
  if (!m_nodes.empty() && !node) {
    QV_ALERT(L"Should have valid child node with RG");
    return;
  }
  const std::wstring path = node ? node->xRefFilePath() : m_filesResolvedPath[i].wstring();
  if (!QV_CHECK(!path.empty())) return;
  Status& status = m_documentStatuses[i];
  DocumentMgrImpl* const mgr = DocumentMgr::get()->impl();
  bool alreadyOpen = false;
  Document* const document =
      m_bForReference
          ? mgr->openForReference(path, node ? node->filePath() : m_filesToPath[i].wstring(), /*noUI*/ false,
                                  /*noGraphics*/ false, status, alreadyOpen, node)
          : mgr->open(path, /*noUI*/ false, /*noGraphics*/ false, status, alreadyOpen, node);
  if (!alreadyOpen) m_documents[i] = document;
  if (!m_bWereSegmentsLoaded || !document) return;
  AssetDataLoader loader(document);
  loader.load(status);
  loader.finishLoad(status);
}

// Without its post-open step a document is of no use to whoever finds it open.
void DocumentOpener::closeOpened() {
  const auto isOpen = [](const Document* document) {
    return DocumentMgr::get()->isValid(document, /*acceptOpening*/ false);
  };
  for (Document* const document : m_documents)  // one may close others
    if (isOpen(document) && document->lockCount() == 0) document->close();
  std::replace_if(m_documents.begin(), m_documents.end(), std::not_fn(isOpen), nullptr);
}

void DocumentOpener::announce() const {
  for (Document* const document : m_documents) {
    if (!document) continue;
    DocumentEvent event(document, Event::eAfter);
    DocumentEventSource::get()->fireDocumentOpenedInBackground(&event);
  }
}
}
