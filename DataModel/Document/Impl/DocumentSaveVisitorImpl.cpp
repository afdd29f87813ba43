/*
 * Walks the links below a root document depth first and sorts the documents into those that a save
 * can write and those that it can't, with a reason. visit() gets the outcomes of the children,
 * folds them into one running outcome and lets the derived visitor judge the document from it.
 * Cycles apart, a child thus stands before its parent in the savable list. A new document can't be
 * judged before its parent, so it waits in m_pendingChildren until the parent is settled. One
 * derived visitor has the rules for a plain save, the other those for a save as latest.
 */
#include "DataModel/Document/Impl/DocumentSaveVisitorImpl.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/ICollaborationDataStore.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Utility/DocumentReferences.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Graph/GraphServices.h"

#include <algorithm>
#include <map>

namespace Qv {
namespace {
using Reason = UnsavableReason;

// Links that give false are invisible to the walk: a change behind them is not saved through them
// and doesn't block the parent either. A derived link counts under the first option in general,
// but under the second just when it names a configuration.
bool isFollowed(const LinkInfo& link) {
  switch (link.linkType()) {
    case LinkMgmtType::ELinkType::eAssociative:
    case LinkMgmtType::ELinkType::eRequired: return true;
    case LinkMgmtType::ELinkType::eDerived:
      return Utility::deepDeriveUpdateEnabled() ||
             (Utility::isConfigVersionsOnDemandEnabled() && !link.attributeValue("LinkedToConfiguration").empty());
    default: return false;
  }
}

// A document without a link manager counts as a leaf. Two links to the same target give it twice;
// visit() copes, because it finds the outcome in m_visited the second time.
std::vector<const Document*> children(const Document* document) {
  std::vector<const Document*> targets;
  const LinkMgr* const manager = LinkMgr::find(document);
  if (!manager) return targets;
  const std::vector<std::shared_ptr<LinkInfo>> links = manager->impl()->links();
  targets.reserve(links.size());
  const std::map<std::wstring, unsigned> usesForUndo = manager->impl()->usesForUndo();
  // Undo steps alone can keep a link alive. With 2 uses, both for undo, the link is skipped. With
  // 3 uses, 2 of them for undo, one real use is left and the link stays in the walk.
  const auto isOnlyForUndo = [&](const LinkInfo& link) {
    const auto found = usesForUndo.find(link.name());
    return found != usesForUndo.end() && found->second >= link.useCount();
  };
  for (const std::shared_ptr<LinkInfo>& link : links) {
    const Document* const target = isFollowed(*link) && !isOnlyForUndo(*link) ? link->toDocument() : nullptr;
    if (!target) continue;
    if (link->linkType() != LinkMgmtType::ELinkType::eDerived || target->openedForReferenceinXA())
      targets.push_back(target);
  }
  return targets;
}

// Two reasons of the same kind give the first one. Two of different kinds give eMultipleReasons.
Reason merged(Reason a, Reason b) {
  const auto isOf = [](Reason reason, Reason one, Reason other) { return reason == one || reason == other; };
  // The running reason starts as eNoReason, so the first blocking child normally sets it
  // unchanged. Once it is eMultipleReasons it stays so, since no pair below contains that value.
  if (a == Reason::eNoReason || a == b) return b;
  // For eReadOnly and then eChildReadOnly, the third pair holds both and the result stays
  // eReadOnly. For eReadOnly and then eOutOfDate, no pair holds both.
  for (const auto& [one, other] :
       {std::pair{Reason::eReservedByOther, Reason::eChildReservedByOther},
        std::pair{Reason::eOutOfDate, Reason::eChildOutOfDate}, std::pair{Reason::eReadOnly, Reason::eChildReadOnly}})
    if (isOf(a, one, other) && isOf(b, one, other)) return a;
  return Reason::eMultipleReasons;
}

// Turns the merged reason of the children into the reason of their parent. The eChild forms map to
// themselves, so the cause survives a chain of blocked documents: eOutOfDate gives eChildOutOfDate
// for the parent and again for the grandparent. A reason that falls to the default leaves the
// parent unsavable with eNoReason.
Reason reasonOfChildren(Reason ofChild) {
  switch (ofChild) {
    case Reason::eOutOfDate:
    case Reason::eChildOutOfDate: return Reason::eChildOutOfDate;
    case Reason::eReservedByOther:
    case Reason::eChildReservedByOther: return Reason::eChildReservedByOther;
    case Reason::eReadOnly:
    case Reason::eChildReadOnly: return Reason::eChildReadOnly;
    case Reason::eCrossTeamReference:
    case Reason::eNotReserved:
    case Reason::eLineageFlagged:
    case Reason::eMultipleReasons: return ofChild;
    default: return Reason::eNoReason;
  }
}

// The opposite direction, for new documents that wait for a parent. A parent with eOutOfDate gives
// eParentOutOfDate to its new child, and that child gives the same to its own new children. Other
// causes, such as eReadOnly, shrink to eParentUnsavable.
Reason reasonOfParent(Reason ofParent) {
  if (ofParent == Reason::eReservedByOther || ofParent == Reason::eParentReservedByOther)
    return Reason::eParentReservedByOther;
  if (ofParent == Reason::eOutOfDate || ofParent == Reason::eParentOutOfDate) return Reason::eParentOutOfDate;
  return Reason::eParentUnsavable;
}

// Gives end() for an absent document. settlePendingChildren() relies on this: an absent child
// compares as standing behind its parent and so gets inserted.
auto find(IDocumentSaveVisitor::Reasons& reasons, const Document* document) {
  return std::find_if(reasons.begin(), reasons.end(), [&](const auto& one) { return one.first == document; });
}

bool isCrossTeamDesign(const Document* document) {
  return ICloudBrowserUtilities::get()->isCrossTeamDesign(document->path());
}

bool isReserved(const Document* document) { return ICollaborationDataStore::get()->isReservedBySomeoneElse(document); }
}

// ---- The walk ----

IDocumentSaveVisitorImpl::Outcome IDocumentSaveVisitorImpl::visit(const Document* document, unsigned depth) {
  const Outcome nothing{eNothingToSave, Reason::eNoReason};
  // This returns before the document enters m_visited. If another path reaches it later at depth 0
  // or 1, it still gets a full visit.
  if (m_bDirectOnly && depth > 1) return nothing;
  m_visited[document] = nothing;  // a cycle of links that leads back here finds this outcome
  if (Occupation::isWithOtherThread(document)) return nothing;
  Outcome running = nothing;
  for (const Document* const child : children(document)) {
    const bool isEditedMember =
        !m_visited.contains(child) && child->isConfigMember() && child->openedForReferenceinXA();
    // The factory is visited ahead of the member, and at depth 0, so that with m_bDirectOnly its
    // own references are still seen. Its outcome may enter the lists, but running doesn't take it
    // from here.
    const Document* const factory = isEditedMember ? Utility::editedFactoryDocForSave(child) : nullptr;
    if (factory && !m_visited.contains(factory)) visit(factory, /*depth*/ 0);
    // This lookup must follow the visit of the factory, which may have reached the child already
    // and whose insertions can invalidate older iterators.
    const auto found = m_visited.find(child);
    addChild(document, child, found == m_visited.end() ? visit(child, depth + 1) : found->second, running);
  }
  // The reference stays valid while settlePendingChildren() writes other entries, because
  // std::unordered_map doesn't move its elements on a rehash. A container that moves them would
  // break the code below.
  Outcome& outcome = m_visited[document];
  if (!needsEvaluation(document, running)) {
    // The document enters neither list, but its reason can still matter. addChild() passes
    // eCrossTeamDesign on even with eNothingToSave, and a changed parent is then refused with
    // eCrossTeamReference.
    if (isCrossTeamDesign(document))
      outcome.second = Reason::eCrossTeamDesign;
    else if (running.second == Reason::eCrossTeamDesign)
      outcome.second = Reason::eCrossTeamReference;
    return outcome;
  }
  outcome = evaluate(document, running);
  if (outcome.first == eSavable || outcome.first == eSavableForReference)
    m_savable.emplace_back(document, outcome.second);
  else if (outcome.first == eUnsavable)
    m_unsavable.emplace_back(document, outcome.second);
  // The document must be in its list by now, because its new children are inserted in front of it.
  if (outcome.first == eSavable || outcome.first == eUnsavable) settlePendingChildren(document, outcome);
  return outcome;
}

void IDocumentSaveVisitorImpl::addChild(const Document* parent, const Document* child, const Outcome& outcome,
                                        Outcome& running) {
  // The reason of a savable child, such as eNotReserved, is dropped here, as it doesn't block the
  // parent.
  if (outcome.first == eUnsavable) {
    running.second = merged(running.second, outcome.second);
    addBlocking(parent, child, outcome.second);
  } else if (outcome.first == eNothingToSave && running.second == Reason::eNoReason) {
    running.second = outcome.second;
  }
  // A waiting child has no say in running.first. When several parents reference it, it waits under
  // each of them until one is settled.
  if (outcome.first == eAsParent)
    m_pendingChildren[parent].push_back(child);
  else
    running.first = combine(outcome.first, running.first);
}

// Take A over B over C, all changed, with C read-only. B lists C and becomes eChildReadOnly
// itself; A then copies the list of B, and so names C as well. A child with another reason,
// eMultipleReasons included, passes nothing up.
void IDocumentSaveVisitorImpl::addBlocking(const Document* parent, const Document* child, Reason reason) {
  if (reason == Reason::eReadOnly) m_readOnlyDesigns[parent].emplace_back(child, reason);
  const auto below = m_readOnlyDesigns.find(child);
  if (reason != Reason::eChildReadOnly || below == m_readOnlyDesigns.end()) return;
  const Reasons blocking = below->second;
  Reasons& ofParent = m_readOnlyDesigns[parent];
  ofParent.insert(ofParent.end(), blocking.begin(), blocking.end());
}

// New documents are written just before the document that references them. If that document can't be written, they
// aren't written either.
void IDocumentSaveVisitorImpl::settlePendingChildren(const Document* parent, const Outcome& outcome) {
  const auto pending = m_pendingChildren.extract(parent);
  if (!pending) return;
  const bool isSavable = outcome.first == eSavable;
  Reasons& list = isSavable ? m_savable : m_unsavable;
  for (const Document* const child : pending.mapped()) {
    const Reason reason = isSavable ? Reason::eNoReason : reasonOfParent(outcome.second);
    // Looked up anew on each turn, because emplace() invalidates iterators of the vector. With new
    // children M and N of P, [P] becomes [M, P] and then [M, N, P]. A new child of M goes in front
    // of M through the recursion.
    const auto place = find(list, parent);
    // A savable child that already stands before the parent keeps its place, for example when two
    // links of the parent name it.
    if (!isSavable || find(list, child) >= place) list.emplace(place, child, reason);
    settlePendingChildren(child, {outcome.first, reason});
    // This replaces eAsParent, so a parent that is visited later counts the child as savable or
    // unsavable at once instead of letting it wait again.
    m_visited[child] = {outcome.first, isSavable ? Reason::eNoReason : Reason::eParentUnsavable};
  }
}

// ---- For a save ----

DocumentSaveVisitorImpl::EResult DocumentSaveVisitorImpl::combine(EResult child, EResult running) const {
  // eUnsavable wins and eNothingToSave is neutral, so the order of the children doesn't matter.
  // Children with eSavableForReference and eSavable give eSavable.
  if (child == eUnsavable || running == eUnsavable) return eUnsavable;
  if (child == eNothingToSave) return running;
  return child == eSavable || running == eSavable ? eSavable : eSavableForReference;
}

bool DocumentSaveVisitorImpl::needsEvaluation(const Document* document, const Outcome& running) const {
  if (!document->isOnDisk() || m_toTreatAsDirty.count(document)) return true;
  const bool isOwnOne = !document->isReadOnlyRefdDoc();
  if (isOwnOne && document->isDirty(/*askAdapters*/ true)) return true;
  // Without changes of its own, a document can join the save just because of its children. If this
  // function gives false although a child is unsavable, the failure stops here and doesn't reach
  // the documents above.
  if (running.first == eNothingToSave) return false;
  const DocumentType* const type = document->documentType();
  if (isOwnOne && document->isSmudge()) return !(type && Utility::isReducedReservationApplicable(type->extension()));
  return !m_toTreatAsDirty.empty();
}

DocumentSaveVisitorImpl::Outcome DocumentSaveVisitorImpl::evaluate(const Document* document,
                                                                   const Outcome& running) const {
  // The order of these tests picks the reason that is reported: a cross-team design that is also
  // read-only gives eCrossTeamDesign.
  if (isCrossTeamDesign(document)) return {eUnsavable, Reason::eCrossTeamDesign};
  if (running.second == Reason::eCrossTeamDesign) return {eUnsavable, Reason::eCrossTeamReference};
  const Document* const context = document->contextDocumentForRWOpen();
  if (document->isReadOnly(ROType::eReservationsOff) || (context && context->isReadOnly()))
    return {eUnsavable, Reason::eReadOnly};
  if (running.first == eUnsavable) return {eUnsavable, reasonOfChildren(running.second)};
  // No parent would settle a new root, so it can't wait as eAsParent.
  if (!document->isOnDisk()) return {isRoot(document) ? eSavable : eAsParent, Reason::eNoReason};
  return evaluateOnDisk(document, running.first);
}

// Take clean documents A over B over C, with C alone in m_toTreatAsDirty. C gives
// eSavableForReference, which becomes running for B, and the outcome of B does the same for A. So
// the whole chain is written unless a test below blocks it.
DocumentSaveVisitorImpl::Outcome DocumentSaveVisitorImpl::evaluateOnDisk(const Document* document,
                                                                         EResult running) const {
  const bool isListed = m_toTreatAsDirty.count(document) != 0;
  const bool isTip = document->isCloudTipVersion();
  // A smudge counts as a change just when a document below is eSavable.
  const bool isChanged = document->isDirty(/*askAdapters*/ true) || (document->isSmudge() && running == eSavable);
  // A listed document that is not the tip comes here even when it is changed. It then passes if it
  // was opened for reference, and otherwise gives eOutOfDate.
  if (!isChanged || (isListed && !isTip)) {
    if (running != eSavableForReference && !isListed) return {eNothingToSave, Reason::eNoReason};
    if (document->isReadOnlyOnDisk()) return {eUnsavable, Reason::eReadOnly};
    if (!document->openedForReference() && !isTip) return {eUnsavable, Reason::eOutOfDate};
    if (isReserved(document)) return {eUnsavable, Reason::eReservedByOther};
    return {eSavableForReference, Reason::eNoReason};
  }
  if (document->isReadOnlyOnDisk()) return {eUnsavable, Reason::eReadOnly};
  if (!isTip) return {eUnsavable, Reason::eOutOfDate};
  ICollaborationDataStore* const store = ICollaborationDataStore::get();
  // Here a reason can accompany eSavable. It informs the caller and blocks nothing, and it is left
  // out when there are documents to treat as dirty.
  if (store->isPartOfActiveBundle(ToHString(document->lineageUrl())))
    return {eSavable, m_toTreatAsDirty.empty() ? Reason::eLineageFlagged : Reason::eNoReason};
  if (store->isReservationSatisfied(document)) return {eSavable, Reason::eNoReason};
  if (isReserved(document)) return {eUnsavable, Reason::eReservedByOther};
  return {eSavable, m_toTreatAsDirty.empty() ? Reason::eNotReserved : Reason::eNoReason};
}

// ---- For a save as latest ----

DocumentSaveAsLatestVisitorImpl::EResult DocumentSaveAsLatestVisitorImpl::combine(EResult child,
                                                                                  EResult running) const {
  if (child == eUnsavable || running == eUnsavable) return eUnsavable;
  return child == eSavable ? eSavable : running;
}

DocumentSaveAsLatestVisitorImpl::Outcome DocumentSaveAsLatestVisitorImpl::evaluate(const Document* document,
                                                                                   const Outcome& running) const {
  if (running.first == eUnsavable) {
    if (running.second == Reason::eReservedByOther || running.second == Reason::eChildReservedByOther)
      return {eUnsavable, Reason::eChildReservedByOther};
    const bool isDirtyBelow =
        running.second == Reason::eDirtyReference || running.second == Reason::eChildDirtyReference;
    return {eUnsavable, isDirtyBelow ? Reason::eChildDirtyReference : Reason::eNoReason};
  }
  // A reference isn't written for its own changes here, so they block the root. The exception is a
  // new document that was opened for reference and has no path: it waits for its parent.
  if (!isRoot(document)) {
    if (document->openedForReference() && document->path().empty()) return {eAsParent, Reason::eNoReason};
    if (!document->isDirty(/*askAdapters*/ false)) return {eNothingToSave, Reason::eNoReason};
    return {eUnsavable, Reason::eDirtyReference};
  }
  if (document->isReadOnly(ROType::eReservationsOff)) return {eUnsavable, Reason::eReadOnly};
  // A root that isn't reported as out of date has nothing to save here, even if it has changes.
  if (VersionPluginsService::get()->isOutOfDate(ToHString(document->url())) != EOutOfDateType::eOutOfDate)
    return {eNothingToSave, Reason::eNoReason};
  if (isReserved(document)) return {eUnsavable, Reason::eReservedByOther};
  ICollaborationDataStore* const store = ICollaborationDataStore::get();
  if (store->isPartOfActiveBundle(ToHString(document->lineageUrl()))) return {eSavable, Reason::eLineageFlagged};
  return {eSavable, store->isReservationSatisfied(document) ? Reason::eNoReason : Reason::eNotReserved};
}
}
