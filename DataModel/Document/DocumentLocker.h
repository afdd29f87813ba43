#pragma once
// Holds documents open during a scope.
#include <set>
#include <string>

namespace Qv {
class Document;

// Locks the given documents, except for those that are closing. The destructor closes a locked document only if this
// lock has prevented that: when close() was refused meanwhile, or the last other lock was released.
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
