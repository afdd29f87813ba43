#pragma once
// Holds documents open during a scope.
#include <set>
#include <string>

namespace Qv {
class Document;

// Locks the given documents, except for documents that are closing. Meanwhile, close() may have been refused for such a
// document, or its last other lock may have been released. Then the destructor closes the document.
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
