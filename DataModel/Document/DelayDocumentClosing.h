#pragma once
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "Platform/Objects/Locks.h"

namespace Qv {
// While this object lives, a close of the document waits for it, for a limited time. Any thread may make one for an
// address that DocumentMgr has answered. If that document has closed since, nothing is held.
class DelayDocumentClosing : public DocumentEventSite {
public:
  explicit DelayDocumentClosing(Document*);
  DelayDocumentClosing(const DelayDocumentClosing&) = delete;
  DelayDocumentClosing& operator=(const DelayDocumentClosing&) = delete;
  ~DelayDocumentClosing() override;
  bool documentCloseDelayed() const;  // false: the document was closing or closed, or its close has stopped waiting

protected:
  void documentClosed(DocumentEvent*) override;

private:
  mutable LockWord m_lock;
  Document* m_pDocument;
};
}
