#include "DataModel/Document/TopLevelDocumentBeingOpened.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "Platform/Events/Delivery.h"

#include <mutex>

namespace Qv {
namespace {
struct State {
  std::mutex mutex;
  int scopes = 0;
  std::set<Document*> documents;
  std::set<std::wstring> paths;
};

State& state() {
  static State& state = *new State;
  return state;
}
}

TopLevelDocumentBeingOpened::TopLevelDocumentBeingOpened(Document* document)
    : TopLevelDocumentBeingOpened(std::set<Document*>{document}) {}

TopLevelDocumentBeingOpened::TopLevelDocumentBeingOpened(const std::set<Document*>& documents) {
  const std::lock_guard lock(state().mutex);
  const bool isOutermost = state().scopes++ == 0;
  for (Document* const document : documents)
    if (isOutermost || state().paths.contains(document->path())) state().documents.insert(document);
}

TopLevelDocumentBeingOpened::TopLevelDocumentBeingOpened(const std::set<std::wstring>& paths) {
  const std::lock_guard lock(state().mutex);
  if (state().scopes++ == 0) state().paths = paths;
}

TopLevelDocumentBeingOpened::~TopLevelDocumentBeingOpened() {
  std::set<Document*> documents;
  {
    const std::lock_guard lock(state().mutex);
    if (--state().scopes != 0) return;
    documents.swap(state().documents);
    state().paths.clear();
  }
  const Irrevocable irrevocable;  // the documents are open already, so nothing may cancel this event
  DocumentMgr* const mgr = DocumentMgr::get();
  for (Document* const document : documents) {
    if (!mgr->isValid(document, /*acceptOpening*/ false)) continue;
    const DocumentImpl::Busy busy(document->impl());
    DocumentEvent event(document, Event::eAfter);
    event.timeStamp(mgr->documentTimestamp(document));
    DocumentEventSource::get()->fireTopLevelDocumentOpening(&event);
  }
}

void TopLevelDocumentBeingOpened::forget(Document* document) {
  const std::lock_guard lock(state().mutex);
  state().documents.erase(document);
}

bool TopLevelDocumentBeingOpened::isTopLevelDocument(const std::wstring& path) {
  if (topLevelPaths().contains(path)) return true;
  const Document* const document = DocumentMgr::get()->document(path);
  return document && isTopLevelDocument(document);
}

bool TopLevelDocumentBeingOpened::isTopLevelDocument(const Document* document) {
  const std::lock_guard lock(state().mutex);
  return state().documents.contains(const_cast<Document*>(document)) || state().paths.contains(document->path());
}

std::set<Document*> TopLevelDocumentBeingOpened::topLevelDocuments() {
  const std::lock_guard lock(state().mutex);
  return state().documents;
}

std::set<std::wstring> TopLevelDocumentBeingOpened::topLevelPaths() {
  const std::lock_guard lock(state().mutex);
  return state().paths;
}
}
