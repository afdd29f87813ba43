#pragma once
// Lists the documents that the assets of a document reference, each once and after those that it references itself.
#include <functional>
#include <vector>

namespace Qv {
class Document;

class ReferencedDocumentVisitor {
public:
  // The constructor does the whole walk. With `descend` the references of a referenced document are followed too,
  // unless `stop` answers true for it; `stop` may be empty. The root comes last.
  ReferencedDocumentVisitor(const Document* root, bool includeRoot, bool descend,
                            const std::function<bool(const Document*)>& stop);
  const std::vector<const Document*>& referencedDocuments() const { return m_documents; }

private:
  std::vector<const Document*> m_documents;
};
}
