#pragma once
// What holds documents open for a scope.
#include <set>
#include <string>

namespace Qv {
class Document;

// Locks those of the documents that are not closing. The destructor closes only the documents that should have closed
// meanwhile: by a call that was refused, or by the release of the last other lock.
class DocumentLocker {
public:
  DocumentLocker(const std::wstring& lockName, const std::set<Document*>&);
  DocumentLocker(DocumentLocker&&) = default;
  DocumentLocker& operator=(DocumentLocker&&) = delete;
  ~DocumentLocker();

private:
  std::set<Document*> m_documents;
};
}
