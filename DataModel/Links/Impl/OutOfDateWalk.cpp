/*
 * Decides by a walk over the graph of links whether something below a link's target is out of
 * date. The first question about a target makes explore go down through the links and note who
 * refers to whom, then carry each finding back up to the referrers. Later questions about the same
 * documents are answered from the map.
 */
#include "DataModel/Links/Impl/OutOfDateWalk.h"

#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"

#include <utility>
#include <vector>

namespace Qv {
namespace {
const Document* targetBelow(const std::shared_ptr<LinkInfo>& link) {
  return link && !LinkUtility::isEIPBackReferenceLink(link) ? link->toDocument() : nullptr;
}
}

bool OutOfDateWalk::isIndirectlyOutOfDate(const std::shared_ptr<LinkInfo>& link) {
  const Document* const target = targetBelow(link);
  if (!target) return false;
  // The entry is made before the walk, so links that lead back to the target don't visit it again.
  if (m_isOutOfDate.emplace(target, false).second) explore(target);
  return m_isOutOfDate[target];
}

// First visits all documents below the root that haven't been visited yet. Then it marks all documents from which links
// lead to an out-of-date one.
void OutOfDateWalk::explore(const Document* root) {
  std::unordered_multimap<const Document*, const Document*> referrers;
  std::vector<const Document*> toVisit{root}, findings;
  while (!toVisit.empty()) {
    const Document* const document = toVisit.back();
    toVisit.pop_back();
    const LinkMgr* const manager = LinkMgr::find(document);
    if (!manager) continue;
    for (const LinkMgr::Links& links :
         {manager->allLinkInfos(), m_bIncludeTransient ? manager->allTransientLinkInfos() : LinkMgr::Links()})
      for (const auto& [name, link] : links) {
        if (LinkUtility::isSourceDocDirectlyOOD(link)) findings.push_back(document);
        const Document* const target = targetBelow(link);
        if (!target) continue;
        const auto [known, isNew] = m_isOutOfDate.emplace(target, false);
        if (isNew) toVisit.push_back(target);
        // Already true only if an earlier walk marked the target. That walk didn't note this
        // document as a referrer.
        if (known->second) findings.push_back(document);
        referrers.emplace(target, document);
      }
  }
  while (!findings.empty()) {
    const Document* const document = findings.back();
    findings.pop_back();
    // A document marked before has already passed its mark on, so cycles end here.
    if (std::exchange(m_isOutOfDate[document], true)) continue;
    for (auto [at, end] = referrers.equal_range(document); at != end; ++at) findings.push_back(at->second);
  }
}
}
