#pragma once
// What holds documents open for a scope.
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "Platform/Objects/Locks.h"

#include <set>
#include <string>

namespace Qv {
// Named locks on those of the documents that are not closing. Its end closes what nobody else has locked.
class DocumentLocker {
public:
  DocumentLocker(const std::wstring& lockName, const std::set<Document*>&);
  DocumentLocker(DocumentLocker&&) = default;
  DocumentLocker& operator=(DocumentLocker&&) = delete;
  ~DocumentLocker();

private:
  std::wstring m_lockName;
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
