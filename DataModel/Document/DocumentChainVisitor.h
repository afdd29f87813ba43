#pragma once
// Finds the chains of links that start at a document.
#include "DataModel/Links/LinkMgmtType.h"

#include <set>
#include <unordered_set>
#include <vector>

namespace Qv {
class Document;

// A chain has at least two documents, and each document only once. If documents are shared, the number of chains may
// double with each level. So to find out only which documents are reached, use Utility::getTopologicallySortedChildren.
class DocumentChainVisitor {
public:
  // The constructor finds all chains. They end at the target. Without a target, they end where no link leads further.
  // Auxiliary links are never followed. If `linkTypes` isn't empty, only links of these types are followed. With
  // `editableOnly`, a chain ends before a document that isn't opened for edit.
  DocumentChainVisitor(Document* root, const Document* target, bool editableOnly,
                       const std::set<LinkMgmtType::ELinkType>& linkTypes);
  virtual ~DocumentChainVisitor();
  const std::set<std::vector<Document*>>& refdDocChains() const { return m_chains; }

protected:
  bool visit(Document* document);  // true when a chain goes through the document

private:
  Document* const m_pRootDoc;
  const Document* const m_pTargetDoc;
  const bool m_bEditableOnly;
  const std::set<LinkMgmtType::ELinkType> m_linkTypes;
  std::set<std::vector<Document*>> m_chains;
  std::vector<Document*> m_path;
  // The documents on the path, and those that don't lead to the target.
  std::unordered_set<const Document*> m_passedOver;
};
}
