#pragma once
// Lists the documents that the assets of a document reference. Each document comes once, after all documents that it
// references itself.
#include <functional>
#include <vector>

namespace Qv {
class Document;

class ReferencedDocumentVisitor {
public:
  // The constructor makes the list. With `descend`, it also follows the references of referenced documents. It doesn't
  // do so for a document for which `stop` returns true. `stop` may be empty. If the root is included, it comes last.
  ReferencedDocumentVisitor(const Document* root, bool includeRoot, bool descend,
                            const std::function<bool(const Document*)>& stop);
  const std::vector<const Document*>& referencedDocuments() const { return m_documents; }

private:
  std::vector<const Document*> m_documents;
};
}
