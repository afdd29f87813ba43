/*
 * Lets a walk on a worker thread delay the closing of the documents it looks into, and finds the
 * documents that links lead to, directly or through others.
 */
#include "DataModel/Document/Impl/DocumentWalk.h"

#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "Platform/Base/WorksFor.h"

namespace Qv {
WalkedDocuments::~WalkedDocuments() {
  for (const Document* const document : m_held) document->impl()->removeCloseDelay();
}

bool WalkedDocuments::add(const Document* document) {
  // Documents close on this thread, so none needs a delay here and `m_held` stays empty.
  if (WorksFor::current() == WorksFor::uiThread) return true;
  // A refused document must stay out of `m_held`, or the destructor would remove a delay that was
  // never added.
  if (!DocumentMgr::get()->impl()->delayClosing(document)) return false;
  m_held.push_back(document);
  return true;
}

std::vector<Document*> linkedDocuments(const Document* document, const std::set<LinkMgmtType::ELinkType>& types) {
  std::vector<Document*> targets;
  const LinkMgr* const mgr = LinkMgr::find(document);
  if (!mgr) return targets;
  for (const auto& [name, link] : mgr->allLinkInfos()) {
    const LinkMgmtType::ELinkType type = link->linkType();
    // Auxiliary links are skipped even when `types` contains their type.
    if (type == LinkMgmtType::ELinkType::eAuxiliary || (!types.empty() && !types.contains(type))) continue;
    // Two links to one document list it twice; walkInto() drops the repetition.
    if (Document* const target = link->toDocument()) targets.push_back(target);
  }
  return targets;
}

std::vector<Document*> walkLinks(const Document* root, const std::set<LinkMgmtType::ELinkType>& types) {
  // If A links to B and B to C, this returns C, B, A.
  return walkDocuments(root, [&](const Document* document) { return linkedDocuments(document, types); });
}
}
