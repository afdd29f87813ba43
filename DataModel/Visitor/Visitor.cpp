#include "DataModel/Visitor/Visitor.h"

#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Strings.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
namespace {
const StatusCode& autoSaveCancelled() {
  static const StatusCode code =
      StatusCode::makeError(StringTable::getLocalizedString("QvDataModel", "autoSaveCancelled_Visitor",
                                                            "Auto-save was canceled in Visitor::visit ..."),
                            "Auto-save cancelled");
  return code;
}

// Worker threads carry the name "Visitor" while they visit.
class NamedWorker {
public:
  NamedWorker() : m_bWorker(!OS::platformIsUIThread()) {
    if (m_bWorker) OS::platformThreadSetName("Visitor");
  }
  ~NamedWorker() {
    if (m_bWorker) OS::platformThreadSetName("");
  }

private:
  bool m_bWorker;
};
}

Visitor::Visitor(Segment* pSegment) {
  std::vector<StrongRef<Entity>> roots;
  pSegment->rootEntities(roots);
  m_visitables.reserve(roots.size());
  for (const auto& rRoot : roots) m_visitables.push_back(Entity::extractIVisitable(rRoot.target()));
  m_visitorContext.segment(pSegment);
}

Visitor::Visitor(Visitor& other, tbb::split)
    : m_pAllVisitables(other.m_pAllVisitables),
      m_visitorContext(other.m_visitorContext, tbb::split()),
      m_bVisited(other.m_bVisited),
      m_bFindsStrongRefs(other.m_bFindsStrongRefs) {}

template <class Walk>
bool Visitor::guarded(Walk&& walk) {
  const auto fail = [this](const StatusCode& code) {
    tbb::spin_mutex::scoped_lock lock(m_mutex);
    m_status.add(code);
    return false;
  };
  try {
    walk();
    return true;
  } catch (const std::exception& e) {  // an Exception keeps its message and code
    return fail(StatusCode::makeError(e));
  } catch (...) {
    return fail(StatusCode::makeError(L"Got an unknown exception when visiting data."));
  }
}

bool Visitor::stopAutoSave(const StatusCode& (*code)()) {
  if (!AutoSaveGate::isCancelling()) return false;
  if (!m_status.isError()) addStatus(code());
  return true;
}

void Visitor::visit() {
  m_bVisited = true;
  const bool isComplete = guarded([this] {
    m_visitorContext.reinitializeIfRequired();
    for (std::size_t i = 0; i < m_visitables.size() && !isCancelled(autoSaveCancelled); ++i) visit(m_visitables[i]);
    completeTheVisit();
  });
  if (!isComplete) m_visitorContext.markForReinitialization();
}

void Visitor::visit(IVisitable* pNode) {
  if (OS::platformStackNearlyFull()) throw Exception(L"The chain of references between the entities is too long.");
  const bool numbered = pNode->type() != IVisitable::eMemberSet;
  m_visitorContext.push(pNode, numbered);
  const VisitorResult result = pNode->accept(this, false);
  // Only now, so that a node's first visit finds it not yet visited.
  if (numbered && pNode->needVisitedCheck() && needVisitedCheck()) m_visitorContext.addToVisitedSet(pNode);
  if (!result.isSet(VisitorResult::eSkipChildren) && !m_status.isError()) {
    pNode->visitChildren(this, m_visitorContext);
    if (!m_status.isError()) {  // a node whose children failed isn't finished
      const VisitorResult back = pNode->accept(this, true);
      if (result.isSet(VisitorResult::eRevisit) || back.isSet(VisitorResult::eRevisit))
        m_visitorContext.markCurrentTargetForRevisit();
    }
  }
  m_visitorContext.pop(numbered);
}

// Members without visits

void Visitor::readsDirectlyFrom(const IBinaryReadStream* pStream) {
  m_pReadStream = PersistenceOptionGroup::dumpPersistenceInfo() ? nullptr : pStream;
}

void Visitor::writesDirectlyTo(IBinaryWriteStream* pStream) {
  m_pWriteStream = PersistenceOptionGroup::dumpPersistenceInfo() ? nullptr : pStream;
}

void Visitor::visitDirectly(IVisitable* pNode, void* pData, MemberMetaType* pMeta, bool hasChildren) {
  const bool isFollowed = !m_visitorContext.isCloning() || pNode->type() != IVisitable::eMember ||
                          !static_cast<Member*>(pNode)->isSet(Member::eNoFollowOnClone);
  if (m_bFindsStrongRefs) {
    if (pMeta->isValueType() && !onValueStruct(static_cast<ValueMetaType*>(pMeta))) return;
    if (isFollowed && pMeta->isStrongRef()) onStrongRef(static_cast<StrongRefBase*>(pData));
    if (!isFollowed || !hasChildren) return;
  }
  m_visitorContext.enter(pNode);
  m_visitorContext.pushRealAddress(pNode, pData);
  if (m_pReadStream)
    read(pData, pMeta, hasChildren && isFollowed);
  else if (m_pWriteStream)
    write(pData, pMeta, hasChildren && isFollowed);
  else
    pMeta->visitChildren(pData, this, m_visitorContext);
  m_visitorContext.popRealAddress(pNode);
  m_visitorContext.leave();
}

void Visitor::visitDirectly(MemberSet* pSet, void* pObject) {
  if (OS::platformStackNearlyFull()) throw Exception(L"The values of an entity are nested too deeply.");
  m_visitorContext.enter(pSet);
  pSet->visitDirectly(this, m_visitorContext, pObject);
  m_visitorContext.leave();
}

void Visitor::read(void* pData, MemberMetaType* pMeta, bool hasChildren) {
  pMeta->load(pData, m_pReadStream, m_visitorContext);
  if (!hasChildren) return;
  pMeta->visitChildren(pData, this, m_visitorContext);
  pMeta->postLoad(pData, m_visitorContext);
  if (m_visitorContext.isMigrating()) pMeta->postMigrate(pData, m_pReadStream, m_visitorContext);
}

void Visitor::write(void* pData, MemberMetaType* pMeta, bool hasChildren) {
  pMeta->save(pData, m_pWriteStream, m_visitorContext);
  if (!hasChildren) return;
  pMeta->visitChildren(pData, this, m_visitorContext);
  pMeta->postSave(pData, m_visitorContext);
}

void Visitor::completeTheVisit() {
  while (!m_visitorContext.pathsToRevisit().empty()) {
    const auto paths = m_visitorContext.pathsToRevisit();
    m_visitorContext.clearPathsToRevisit();  // revisits asked for from here on are the next batch
    for (const auto& path : paths) {
      if (isCancelled(autoSaveCancelled)) break;
      m_visitorContext.prepareForRevisit(path);
      visit(m_visitorContext.currentTarget());
    }
    if (isCancelled(autoSaveCancelled)) break;
  }
  m_visitorContext.markForReinitialization();
}

void Visitor::operator()(const tbb::blocked_range<std::size_t>& range) {
  const NamedWorker worker;
  m_visitorContext.initializeAt(static_cast<int>(range.begin()));
  for (std::size_t i = range.begin(); i != range.end() && !m_status.isError(); ++i)
    guarded([&] { visit((*m_pAllVisitables)[i]); });
}

void Visitor::join(const Visitor& other) {
  m_visitorContext.join(other.m_visitorContext);
  m_status += other.m_status;
}

// The nodes' way to onVisit

template <class Node>
VisitorResult Visitor::show(Node* pNode, bool returnPass) {
  m_visitorContext.onReturnPass(returnPass);
  return onVisit(pNode, returnPass);
}

VisitorResult Visitor::visit(Entity* pEntity, bool returnPass) { return show(pEntity, returnPass); }
VisitorResult Visitor::visit(MemberSet* pSet, bool returnPass) { return show(pSet, returnPass); }
VisitorResult Visitor::visit(Member* pMember, bool returnPass) { return show(pMember, returnPass); }
VisitorResult Visitor::visit(NestedMember* pNested, bool returnPass) { return show(pNested, returnPass); }
VisitorResult Visitor::visit(NameValueMap* pMap, bool returnPass) { return show(pMap, returnPass); }
VisitorResult Visitor::visit(ValueHolder* pHolder, bool returnPass) { return show(pHolder, returnPass); }

VisitorResult Visitor::onVisit(ValueHolder*, bool) { return {}; }
VisitorResult Visitor::onVisit(NameValueMap*, bool) { return {}; }
void Visitor::onStrongRef(StrongRefBase*) {}
bool Visitor::onValueStruct(ValueMetaType*) { return true; }
}
