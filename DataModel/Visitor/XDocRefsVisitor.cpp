// Strong references can form chains as long as a segment. So the walk doesn't use recursion to follow them: each new
// target becomes a top visitable.
#include "DataModel/Visitor/XDocRefsVisitor.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/IEntityObserver.h"
#include "DataModel/entity/ValueHolder.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
// Entities of standalone segments have neither an asset nor a document.
struct Whereabouts {
  explicit Whereabouts(const Entity* entity) {
    // The three texts stay empty for such an entity, so its report entry has blank fields instead
    // of being left out.
    if (!entity->asset()) return;
    asset = entity->asset()->name();
    document = entity->asset()->document()->displayName();
    path = LinkUtility::trimmedPath(entity->asset()->document()->path());
  }
  std::wstring asset, document, path;
};

// The fourth placeholder receives the trimmed path here, while describeReferenceEnd() puts the
// display name there and the path fifth. So a pattern for one doesn't suit the other.
std::wstring describeObserved(const wchar_t* pattern, const Entity* entity) {
  const Whereabouts where(entity);
  return formatText(pattern, entity->metaType()->name(), entity->id(), where.asset, where.path);
}

std::wstring describeReferenceEnd(const wchar_t* pattern, const Entity* entity) {
  const Whereabouts where(entity);
  return formatText(pattern, entity->metaType()->name(), entity->id(), where.asset, where.document, where.path);
}

// Only a reference between two different documents can lack a link. A missing manager, missing
// link info and a link of another type all count as lacking; an end without an asset doesn't.
bool lacksLink(const Entity* source, const Entity* target) {
  const Asset *const from = source->asset(), *const to = target->asset();
  if (!from || !to || from->document() == to->document()) return false;
  const LinkMgr* const mgr = LinkMgr::find(from->document());
  const std::shared_ptr<LinkInfo> link = mgr ? mgr->linkInfo(to->document()) : nullptr;
  return !link || (link->linkType() != LinkMgmtType::ELinkType::eAssociative &&
                   link->linkType() != LinkMgmtType::ELinkType::eRequired);
}
}

XDocRefsVisitor::XDocRefsVisitor(const RefsVisitorContext& context, bool observers, bool perTarget)
    : m_pContext(&context), m_bObservers(observers), m_bPerTarget(perTarget) {
  // examineStrong() decides which targets are entered, so the base class must not follow them as
  // well.
  followStrongRefs(false);
}

XDocRefsVisitor::~XDocRefsVisitor() = default;

void XDocRefsVisitor::calculate() {
  QV_CHECK(!m_bCalculated);
  m_referencing.clear();
  m_report.clear();
  m_entered.clear();
  // The list must be emptied before enter() adds the starting points to it.
  visitables({});
  // The cast requires that the context supplies only entities. They pass the same filter as later
  // targets, so an uninteresting or repeated start is dropped.
  for (IVisitable* const start : m_pContext->visitables()) enter(static_cast<Entity*>(start->identity()));
  visit();
  // Set last, so that an exception during the walk leaves the results marked as not calculated.
  m_bCalculated = true;
}

// ---- The walk ----

void XDocRefsVisitor::enter(Entity* entity) {
  // The insertion ends cycles: with A -> B -> A, the second insertion of A fails and A isn't
  // queued again. The base class makes no such check, because needVisitedCheck() returns false.
  if (m_pContext->isInteresting(entity) && m_entered.insert(entity).second)
    visitable(Entity::extractIVisitable(entity));
}

VisitorResult XDocRefsVisitor::onVisit(Entity* entity, bool returnPass) {
  if (returnPass || !m_bObservers) return {};
  std::vector<IEntityObserver*> observers;
  entity->entityObservers(observers);
  for (const IEntityObserver* const candidate : observers) {
    auto* const observer = candidate ? static_cast<Entity*>(candidate->queryInterface(Entity::interfaceId())) : nullptr;
    // Observers that aren't entities are skipped. The observed entity takes the role of the source
    // and the observer that of the target, but the observer isn't entered from here.
    if (!observer || !m_pContext->isRefInteresting(entity, observer)) continue;
    record(entity, observer);
    m_report += describeObserved(L"\r\n[Observed Entity: entity type %1%, id: %2%, asset: %3%, document: %4%", entity);
    m_report += describeObserved(L", Observed by: entity type %1%, id: %2%, asset: %3%, document: %4%] ", observer);
    m_subObsPairs.emplace_back(entity, observer);
  }
  return {};
}

VisitorResult XDocRefsVisitor::onVisit(Member* member, bool returnPass) {
  // Only references held directly in a member are tested for a missing link. Those in nested
  // members and value holders pass false.
  if (!returnPass) examine(member->meta(), member->realAddress(visitorContext()), /*needsLink*/ true);
  return {};
}

VisitorResult XDocRefsVisitor::onVisit(NestedMember* member, bool returnPass) {
  if (!returnPass) examine(member->meta(), member->data(), /*needsLink*/ false);
  return {};
}

VisitorResult XDocRefsVisitor::onVisit(ValueHolder* holder, bool returnPass) {
  if (!returnPass) examine(holder->meta(), holder->value(), /*needsLink*/ false);
  return {};
}

// The meta type alone tells what `data` points to, so the two must belong together. Strong
// references are examined even if the context doesn't want them, since they carry the walk
// onwards.
void XDocRefsVisitor::examine(MemberMetaType* metaType, void* data, bool needsLink) {
  if (!metaType || !data) return;
  if (metaType->isStrongRef())
    examineStrong(*static_cast<StrongRef<Entity>*>(data), needsLink);
  else if (metaType->isPassiveRef() && m_pContext->interestedInPassiveRefs())
    examinePassive(*static_cast<PassiveRef<Entity>*>(data));
}

void XDocRefsVisitor::examineStrong(StrongRef<Entity>& ref, bool needsLink) {
  Entity *const source = visitorContext().currentEntity(), *const target = ref.target();
  if (!target) return;
  const bool isExamined = m_pContext->interestedInStrongRefs();
  // This comes before isRefInteresting(), so a source can lack a link without its reference being
  // recorded.
  if (isExamined && needsLink && lacksLink(source, target)) m_referencingWithNoLink.insert(source);
  const bool isRecorded = isExamined && m_pContext->isRefInteresting(source, target);
  if (isRecorded) {
    record(source, target);
    reportReference(source, target);
    if (m_pContext->collectRefs()) m_strongRefs.insert(&ref);
  }
  // An unrecorded target is a way through. If A -> B isn't recorded but B -> C is, B is entered
  // and becomes the source for C. C is then entered only if the context wants referenced children.
  if (!isRecorded || m_pContext->visitReferencedChildren()) enter(target);
}

void XDocRefsVisitor::examinePassive(PassiveRef<Entity>& ref) {
  // A reference without a segment isn't corrupt. For a corrupt one, target() isn't called, and the
  // context can't be asked about a target, so the reference is recorded with a null one.
  const bool isCorrupt = ref.getSegment() && !SegmentImpl::isLiveSegment(ref.getSegment());
  Entity *const source = visitorContext().currentEntity(), *const target = isCorrupt ? nullptr : ref.target();
  if (!isCorrupt && (!target || !m_pContext->isRefInteresting(source, target))) return;
  record(source, target);
  reportReference(source, target);
  if (m_pContext->collectRefs()) m_passiveRefs.insert(&ref);
}

void XDocRefsVisitor::record(Entity* source, Entity* target) {
  // A source with three references appears once here, but has three report entries. A null target
  // adds nothing to the map per target.
  m_referencing.insert(source);
  if (m_bPerTarget && target) m_perTarget[target].insert(source);
}

// ---- The report ----

std::wstring XDocRefsVisitor::positionOfReference() const {
  const VisitorContext& context = visitorContext();
  IVisitable* const node = context.currentTarget();
  if (node->type() == IVisitable::eMember) return L", Member name: " + ToIString(static_cast<Member*>(node)->id());
  if (node->type() == IVisitable::eValueHolder) return L", " + static_cast<ValueHolder*>(node)->toString();
  IVisitable* const holder = context.currentPath().back();
  std::wstring text;
  if (holder->type() == IVisitable::eMember) text = static_cast<Member*>(holder)->toString();
  if (holder->type() == IVisitable::eNestedMember) text = static_cast<NestedMember*>(holder)->toString(context);
  return text + L". " + static_cast<NestedMember*>(node)->toString(context);
}

void XDocRefsVisitor::reportReference(const Entity* source, const Entity* target) {
  m_report += describeReferenceEnd(L"[Reffing Entity: type %1%, id: %2%, Asset: %3%, Document: %4%, path: %5%", source);
  m_report += positionOfReference();
  if (target)
    m_report +=
        describeReferenceEnd(L", Refd Entity: type %1%, id: %2%, Asset: %3%, Document: %4%, path: %5%]\r\n", target);
  else
    m_report += L", Target Corrupt";
}

// ---- The results ----

template <class Result>
const Result& XDocRefsVisitor::calculated(const Result& result) const {
  QV_CHECK(m_bCalculated);
  return result;
}

const XDocRefsVisitor::Entities& XDocRefsVisitor::entitiesReferencingGivenContext(std::wstring& report) const {
  report = m_report;
  return calculated(m_referencing);
}

const XDocRefsVisitor::Entities& XDocRefsVisitor::entitiesReferencingGivenContextWithNoLinks(
    std::wstring& report) const {
  // This is the whole report, not just the part about missing links.
  report = m_report;
  return calculated(m_referencingWithNoLink);
}

const XDocRefsVisitor::EntitiesPerTarget& XDocRefsVisitor::entitiesReferencingPerTarget() const& {
  return calculated(m_perTarget);
}

XDocRefsVisitor::EntitiesPerTarget XDocRefsVisitor::entitiesReferencingPerTarget() && {
  // calculated() returns a const reference, and moving from that would copy the map. So the check
  // is made here directly.
  QV_CHECK(m_bCalculated);
  return std::move(m_perTarget);
}

const std::set<PassiveRef<Entity>*>& XDocRefsVisitor::passiveRefs() const { return calculated(m_passiveRefs); }
const std::set<StrongRef<Entity>*>& XDocRefsVisitor::strongRefs() const { return calculated(m_strongRefs); }
// Pairs are in the order of discovery, and there are none unless the visitor was made with
// `observers`.
const XDocRefsVisitor::SubjectsAndObservers& XDocRefsVisitor::subObsPairs() const { return calculated(m_subObsPairs); }
}
