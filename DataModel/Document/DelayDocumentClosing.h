#pragma once
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "Platform/Objects/Locks.h"

namespace Qv {
// While this object lives, closing the document waits for it, for a limited time. Any thread may create such an object,
// with a pointer that it got from DocumentMgr. If that document has been closed since, the object does nothing.
class DelayDocumentClosing : public DocumentEventSite {
public:
  explicit DelayDocumentClosing(Document*);
  DelayDocumentClosing(const DelayDocumentClosing&) = delete;
  DelayDocumentClosing& operator=(const DelayDocumentClosing&) = delete;
  ~DelayDocumentClosing() override;
  // False when the document was closing or closed before this object was made, or when its close has stopped waiting.
  bool documentCloseDelayed() const;

protected:
  void documentClosed(DocumentEvent*) override;

private:
  mutable LockWord m_lock;
  Document* m_pDocument;
};
}
