#pragma once
// What holds documents open for a scope.
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "Platform/Objects/Locks.h"

#include <set>
#include <string>

namespace Qv {
// Locks those of the documents that are not closing. Its end closes only what was to close meanwhile: by a call that
// was refused, or by the release of the last other lock.
class DocumentLocker {
public:
  DocumentLocker(const std::wstring& lockName, const std::set<Document*>&);
  DocumentLocker(DocumentLocker&&) = default;
  DocumentLocker& operator=(DocumentLocker&&) = delete;
  ~DocumentLocker();

private:
  std::set<Document*> m_documents;
};

// A close waits a while for it. On any thread.
class DelayDocumentClosing : public DocumentEventSite {
public:
  explicit DelayDocumentClosing(Document*);
  DelayDocumentClosing(const DelayDocumentClosing&) = delete;
  DelayDocumentClosing& operator=(const DelayDocumentClosing&) = delete;
  ~DelayDocumentClosing() override;
  bool documentCloseDelayed() const;  // false: it was closing already, or didn't wait any longer

protected:
  void documentClosed(DocumentEvent*) override;

private:
  mutable LockWord m_lock;
  Document* m_pDocument;
};
}
