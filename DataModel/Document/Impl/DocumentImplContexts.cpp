// The relations between documents that are edited together: the context document, the top-level documents, and the
// read-write chains. Each document knows which others refer to it. So its close only has to look at these.
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/DocumentChainVisitor.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentWalk.h"
#include "DataModel/Document/Impl/Writing/DocumentSaveContext.h"
#include "DataModel/Document/Impl/XRefContext.h"
#include "DataModel/Document/TopLevelDocumentBeingOpened.h"
#include "DataModel/Document/TopLevelDocumentBeingReplaced.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Utility/DocumentReferences.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Commands/UnitTest.h"

#include <algorithm>
#include <boost/filesystem/path.hpp>

namespace Qv {
void Document::updateContext() {
  if (QV_CHECK(!TopLevelDocumentBeingOpened::topLevelDocuments().empty() || Test::TestMgr::testing(),
               "Test::TestMgr::get()->testing()"))
    m_pImpl->updateContext();
}

void Document::recalculateRWChains() { m_pImpl->recalculateRWChains(); }

// ---- The context document ----

void DocumentImpl::contextDocumentForRWOpen(Document* context) {
  AutoSaveGate::pass(nullptr);
  for (const Document* above = context; above; above = above->contextDocumentForRWOpen())
    if (!QV_CHECK(above != m_pDocument)) return;  // otherwise a walk upwards would never end
  const Document* const before = m_pContextDocumentForRWOpen;
  QV_CHECK(!before || !context || before == context ||
               before == TopLevelDocumentBeingReplaced::topLevelDocumentBeingReplaced(),
           "m_pContextDocumentForRWOpen == pContextDocumentForRWOpen");
  if (before && !context) leaveChains();
  nameContextDocument(context);
  if (!m_docTransactorEntity || context) resetDocTransactorEntity();
}

bool DocumentImpl::leaveEndedContext() {
  if (m_bPathNew && m_bPathOfEndedContext) return true;  // a save at the new path has failed before
  if (m_bCloud || m_pContextDocumentForRWOpen ||
      !XRefContext::isFolderName(LinkUtility::getContextFolderFilePath(m_path)))
    return false;
  const std::wstring original =
      m_originalPath.empty() ? LinkUtility::originalOfCopy(m_absolutePath) : LinkUtility::originalPathOf(m_pDocument);
  const std::wstring other = DocumentSaveContext::pathForOtherVersion(original);
  // This moves the work that was saved in the context to that path.
  DocumentMgr::get()->impl()->leaveEndedContexts(m_absolutePath);
  ceaseToBeCopy();
  path(other, /*dirtying*/ true);
  m_bPathOfEndedContext = true;
  return true;
}

void DocumentImpl::nameContextDocument(Document* context) {
  Document* const before = std::exchange(m_pContextDocumentForRWOpen, context);
  if (before && !m_topLevelDocumentsContext.contains(before)) before->impl()->m_namedBy.erase(this);
  if (context) context->impl()->m_namedBy.insert(this);
}

bool DocumentImpl::awaitsRecoveredContext() const {
  return m_bRecovered && !m_pContextDocumentForRWOpen && (m_path.empty() || openedForReferenceinXA());
}

// ---- Top-level documents ----

std::set<Document*> DocumentImpl::topLevelDocumentsAbove() const {
  std::set<Document*> tops = TopLevelDocumentBeingOpened::topLevelDocuments();
  if (tops.size() > 1)
    std::erase_if(tops, [&](const Document* top) {
      const std::vector<Document*> below = walkLinks(top);
      return std::find(below.begin(), below.end(), m_pDocument) == below.end();
    });
  return tops;
}

void DocumentImpl::updateContext() { updateContext(topLevelDocumentsAbove()); }

void DocumentImpl::updateContextsBelow() {
  const bool isTop = TopLevelDocumentBeingOpened::isTopLevelDocument(m_pDocument);
  const std::set<Document*> tops = isTop ? std::set{m_pDocument} : topLevelDocumentsAbove();
  std::vector<Document*> documents;
  if (!tops.empty()) Utility::getTopologicallySortedChildren(m_pDocument, documents);
  for (const Document* const document : documents)
    if (document == m_pDocument || !TopLevelDocumentBeingOpened::isTopLevelDocument(document))
      document->impl()->updateContext(tops);
}

// If a top-level document replaces another document, it also takes over the context of that document, and the documents
// that are edited in that context.
void DocumentImpl::updateContext(const std::set<Document*>& tops) {
  if (tops.empty()) return;
  Document* const replaced = TopLevelDocumentBeingReplaced::topLevelDocumentBeingReplaced();
  if (tops.contains(m_pDocument)) {
    if (!replaced) return;
    QV_CHECK(tops.size() == 1, "myTopContextDocs.size() == 1");
    DocumentMgr::get()->impl()->replaceContextDocument(replaced, m_pDocument);
    return;
  }
  if (m_topLevelDocumentsContext.erase(replaced) && replaced != m_pContextDocumentForRWOpen)
    replaced->impl()->m_namedBy.erase(this);
  for (Document* const top : tops) {
    m_topLevelDocumentsContext.insert(top);
    top->impl()->m_namedBy.insert(this);
  }
  if (!openedForReferenceinXA() || (m_pContextDocumentForRWOpen && m_pContextDocumentForRWOpen != replaced)) return;
  if (awaitsRecoveredContext()) return;  // the document that is being opened may belong into the context itself
  contextDocumentForRWOpen(*tops.rbegin());
  std::wstring name = DocumentMgr::get()->contextForDoc(replaced, /*create*/ false);
  if (name.empty()) name = DocumentMgr::get()->contextForDoc(*tops.rbegin(), /*create*/ false);
  QV_CHECK(!name.empty(), L"Context folder can not be empty for document: " + m_path);
  if (m_contextFolderName == name) return;
  contextFolderName(name);
  DocumentMetaDataMgr::get()->addContextFlag(m_path, name);
}

// ---- Chains ----

void DocumentImpl::addToRefdRWDocChain(Document* document, Document* parent) {
  if (const StrongRef<DocTransactorEntity> entity = m_docTransactorEntity)
    entity->addToRefdRWDocChain(document, parent);
}

void DocumentImpl::removeFromRefdRWDocChain(Document* document, Document* parent) {
  if (m_pContextDocumentForRWOpen)
    return m_pContextDocumentForRWOpen->impl()->removeFromRefdRWDocChain(document, parent);
  const StrongRef<DocTransactorEntity> entity = m_docTransactorEntity;
  if (!entity || isClosing() || !Utility::isDocInRefdRWChain(document, m_pDocument)) return;
  const auto factoryOf = [](const Document* member) {
    const bool isEditedMember = member->isConfigMember() && member->contextDocumentForRWOpen();
    return isEditedMember ? Utility::editedFactoryDocForSave(member) : nullptr;
  };
  Document* const factory = factoryOf(document);
  entity->removeFromRefdRWDocChain(document, parent);
  if (!factory || !factory->openedForReferenceinXA()) return;
  for (const std::vector<Document*>& chain : entity->refdRWDocChains())
    if (std::ranges::find(chain, factory, factoryOf) != chain.end()) return;
  factory->impl()->leaveChains();  // the last edited member of this design has been removed
}

void DocumentImpl::leaveChains() {
  for (const std::vector<Document*>& parents : Utility::getReferencingRWDocChains(m_pDocument))
    removeFromRefdRWDocChain(m_pDocument, parents.front());
}

void DocumentImpl::recalculateRWChains() {
  const StrongRef<DocTransactorEntity> entity = m_docTransactorEntity;
  if (!QV_CHECK(entity && !openedForReference(), "false")) return;
  entity->refdRWDocChains(DocumentChainVisitor(m_pDocument, nullptr, /*editableOnly*/ true, {}).refdDocChains());
}

// ---- Closing ----

// This document may be the context document of other documents. They get the top-level document that is being opened
// instead of this document, or no context document.
void DocumentImpl::leaveContexts() {
  leaveChains();
  for (Document* const top : std::exchange(m_topLevelDocumentsContext, {})) top->impl()->m_namedBy.erase(this);
  nameContextDocument(nullptr);
  if (m_namedBy.empty()) return;
  std::set<Document*> successors = TopLevelDocumentBeingOpened::topLevelDocuments();
  std::erase_if(successors, [&](const Document* top) { return top == m_pDocument || top->lineageId() != lineageId(); });
  for (DocumentImpl* const other : std::exchange(m_namedBy, {})) {
    other->m_topLevelDocumentsContext.erase(m_pDocument);
    if (other->m_pContextDocumentForRWOpen == m_pDocument)
      other->nameContextDocument(successors.empty() ? nullptr : *successors.begin());
  }
}
}
