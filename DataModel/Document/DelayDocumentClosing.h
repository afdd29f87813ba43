#pragma once
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "Platform/Objects/Locks.h"

namespace Qv {
// While this object lives, a close of the document waits for it, for a limited time. Any thread may make one, from any
// address that DocumentMgr has answered: a document that has closed since is not held.
class DelayDocumentClosing : public DocumentEventSite {
public:
  explicit DelayDocumentClosing(Document*);
  DelayDocumentClosing(const DelayDocumentClosing&) = delete;
  DelayDocumentClosing& operator=(const DelayDocumentClosing&) = delete;
  ~DelayDocumentClosing() override;
  bool documentCloseDelayed() const;  // false: it was closed or closing already, or didn't wait any longer

protected:
  void documentClosed(DocumentEvent*) override;

private:
  mutable LockWord m_lock;
  Document* m_pDocument;
};
}
