#include "DataModel/Document/DocumentSaveVisitor.h"

#include "DataModel/Document/Impl/DocumentSaveVisitorImpl.h"

namespace Qv {
namespace {
std::vector<Document*> documents(const IDocumentSaveVisitor::Reasons& reasons) {
  std::vector<Document*> documents;
  for (const auto& [document, reason] : reasons) documents.push_back(const_cast<Document*>(document));
  return documents;
}
}

IDocumentSaveVisitor::IDocumentSaveVisitor(std::unique_ptr<IDocumentSaveVisitorImpl> impl) : m_pImpl(std::move(impl)) {
  m_pImpl->run();
}
IDocumentSaveVisitor::~IDocumentSaveVisitor() = default;

std::vector<Document*> IDocumentSaveVisitor::savableDocs() const { return documents(m_pImpl->savable()); }
std::vector<Document*> IDocumentSaveVisitor::unsavableDocs() const { return documents(m_pImpl->unsavable()); }
const IDocumentSaveVisitor::Reasons& IDocumentSaveVisitor::savableDocsWithReason() const { return m_pImpl->savable(); }
const IDocumentSaveVisitor::Reasons& IDocumentSaveVisitor::unsavableDocsWithReason() const {
  return m_pImpl->unsavable();
}
const std::map<const Document*, IDocumentSaveVisitor::Reasons>& IDocumentSaveVisitor::unsavableReadOnlyDesignsContext()
    const {
  return m_pImpl->readOnlyDesigns();
}

DocumentSaveVisitor::DocumentSaveVisitor(const Document* root, const std::vector<const Document*>& toTreatAsDirty,
                                         bool directOnly)
    : IDocumentSaveVisitor(std::make_unique<DocumentSaveVisitorImpl>(root, toTreatAsDirty, directOnly)) {}
DocumentSaveAsLatestVisitor::DocumentSaveAsLatestVisitor(const Document* root, bool directOnly)
    : IDocumentSaveVisitor(std::make_unique<DocumentSaveAsLatestVisitorImpl>(root, directOnly)) {}
}
