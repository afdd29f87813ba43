#pragma once
// Finds the chains of links that start at a document.
#include "DataModel/Links/LinkMgmtType.h"

#include <set>
#include <unordered_set>
#include <vector>

namespace Qv {
class Document;

// A chain has at least two documents and none twice. The number of chains doubles with each level of shared documents,
// so to learn only what is reached, use Utility::getTopologicallySortedChildren.
class DocumentChainVisitor {
public:
  // The constructor does the whole walk. The chains end at the target; without one, wherever no link leads further.
  // Auxiliary links are never followed, and when types are given only links of those are. With `editableOnly` a chain
  // ends before a document that is not opened for edit.
  DocumentChainVisitor(Document* root, const Document* target, bool editableOnly,
                       const std::set<LinkMgmtType::ELinkType>& linkTypes);
  virtual ~DocumentChainVisitor();
  const std::set<std::vector<Document*>>& refdDocChains() const { return m_chains; }

protected:
  bool visit(Document* document);  // whether a chain goes through it

private:
  Document* const m_pRootDoc;
  const Document* const m_pTargetDoc;
  const bool m_bEditableOnly;
  const std::set<LinkMgmtType::ELinkType> m_linkTypes;
  std::set<std::vector<Document*>> m_chains;
  std::vector<Document*> m_path;
  std::unordered_set<const Document*> m_passedOver;  // those on the path, and those that don't lead to the target
};
}
