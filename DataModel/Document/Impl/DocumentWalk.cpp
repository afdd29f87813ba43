#include "DataModel/Document/Impl/DocumentWalk.h"

#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"

namespace Qv {
std::vector<Document*> linkedDocuments(const Document* document, const std::set<LinkMgmtType::ELinkType>& types) {
  std::vector<Document*> targets;
  const LinkMgr* const mgr = LinkMgr::find(document);
  if (!mgr) return targets;
  for (const auto& [name, link] : mgr->allLinkInfos()) {
    const LinkMgmtType::ELinkType type = link->linkType();
    if (type == LinkMgmtType::ELinkType::eAuxiliary || (!types.empty() && !types.contains(type))) continue;
    if (Document* const target = link->toDocument()) targets.push_back(target);
  }
  return targets;
}

std::vector<Document*> walkLinks(const Document* root, const std::set<LinkMgmtType::ELinkType>& types) {
  return walkDocuments(root, [&](const Document* document) { return linkedDocuments(document, types); });
}
}
