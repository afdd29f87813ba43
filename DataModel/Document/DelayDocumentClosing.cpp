/*
 * Holds a close delay on a document until the object dies or the document closes, whichever comes
 * first; the locked pointer tells which.
 */
#include "DataModel/Document/DelayDocumentClosing.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"

#include <utility>

namespace Qv {
DelayDocumentClosing::DelayDocumentClosing(Document* document)
    : m_pDocument(DocumentMgr::get()->impl()->delayClosing(document) ? document : nullptr) {
  if (m_pDocument) DocumentEventSource::get()->subscribe(this);
}

DelayDocumentClosing::~DelayDocumentClosing() {
  Document* document;
  {
    ScopedLock lock(m_lock, ScopedLock::eWriter);
    document = std::exchange(m_pDocument, nullptr);
    if (document) document->impl()->removeCloseDelay();
  }
  // Done after the lock is released: waitForCalls() waits for a running documentClosed(), which
  // needs the same lock, so waiting inside it could block forever.
  DocumentEventSource::get()->unsubscribe(this);
  DocumentEventSource::get()->waitForCalls(this);
}

bool DelayDocumentClosing::documentCloseDelayed() const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return m_pDocument != nullptr;
}

void DelayDocumentClosing::documentClosed(DocumentEvent* event) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  if (event->document() == m_pDocument) m_pDocument = nullptr;
}
}
