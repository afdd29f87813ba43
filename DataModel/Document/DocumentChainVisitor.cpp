#include "DataModel/Document/DocumentChainVisitor.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentWalk.h"
#include "Platform/Base/BugAlert.h"

namespace Qv {
DocumentChainVisitor::DocumentChainVisitor(Document* root, const Document* target, bool editableOnly,
                                           const std::set<LinkMgmtType::ELinkType>& linkTypes)
    : m_pRootDoc(root), m_pTargetDoc(target), m_bEditableOnly(editableOnly), m_linkTypes(linkTypes) {
  if (!QV_CHECK(DocumentMgr::get()->isValid(root, /*acceptOpening*/ false), L"Invalid Document.")) return;
  if (editableOnly) {
    QV_CHECK(!m_pRootDoc->openedForReference());
    QV_CHECK(!m_pTargetDoc || m_pTargetDoc->openedForEdit());
  }
  visit(root);
}

DocumentChainVisitor::~DocumentChainVisitor() = default;

bool DocumentChainVisitor::visit(Document* document) {
  if (m_bEditableOnly && document != m_pRootDoc && !document->openedForEdit()) return false;
  if (!m_passedOver.insert(document).second) return false;
  m_path.push_back(document);
  bool goesOn = false;
  if (document != m_pTargetDoc)
    for (Document* const child : linkedDocuments(document, m_linkTypes)) goesOn |= visit(child);
  const bool isEnd = m_pTargetDoc ? document == m_pTargetDoc : !goesOn;
  if (isEnd && m_path.size() >= 2) m_chains.insert(m_path);
  m_path.pop_back();
  if (goesOn || isEnd) m_passedOver.erase(document);
  return goesOn || isEnd;
}
}
