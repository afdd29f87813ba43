/*
 * Drives a walk, depth first, from a list of top nodes. visit() resets the context if needed,
 * takes the top nodes one after another and then makes the requested revisits. For each node the
 * context is pushed, the node calls back through accept() into onVisit(), its children follow, and
 * the context is popped. A parallel walk enters through operator() instead, merges the split-off
 * visitors with join(), and needs completeTheVisit() afterwards. With a stream or
 * findsStrongRefs(), members go through visitDirectly() and cause no onVisit().
 */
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

Visitor::Visitor(Segment* segment) {
  std::vector<StrongRef<Entity>> roots;
  segment->rootEntities(roots);
  m_visitables.reserve(roots.size());
  for (const auto& root : roots) m_visitables.push_back(Entity::extractIVisitable(root.target()));
  m_visitorContext.segment(segment);
}

// The new visitor has no visitables of its own. It reads the first visitor's list through the
// pointer, however often it is split again.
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
  } catch (const std::exception& e) {  // an Exception keeps its message and code in the status
    return fail(StatusCode::makeError(e));
  } catch (...) {
    return fail(StatusCode::makeError(L"Got an unknown exception when visiting data."));
  }
}

bool Visitor::stopAutoSave(const StatusCode& (*code)()) {
  if (!AutoSaveGate::isCancelling()) return false;
  // If the status already has an error, nothing is added, so repeated tests after a cancellation
  // don't pile up the same code.
  if (!m_status.isError()) addStatus(code());
  return true;
}

void Visitor::visit() {
  m_bVisited = true;
  const bool isComplete = guarded([this] {
    m_visitorContext.reinitializeIfRequired();
    // The size is read in each round and the nodes are taken by index, since entersNow() may
    // append to m_visitables during the loop.
    for (std::size_t i = 0; i < m_visitables.size() && !isCancelled(autoSaveCancelled); ++i) visit(m_visitables[i]);
    completeTheVisit();
  });
  // An exception skips the mark at the end of completeTheVisit() and leaves a half-built path, so
  // the mark is set here. The reset itself waits for the next visit(), so the context can still be
  // read after a walk.
  if (!isComplete) m_visitorContext.markForReinitialization();
}

void Visitor::visit(IVisitable* node) {
  if (OS::platformStackNearlyFull()) throw Exception(L"The chain of references between the entities is too long.");
  const bool numbered = node->type() != IVisitable::eMemberSet;
  m_visitorContext.push(node, numbered);
  const VisitorResult result = node->accept(this, false);
  // The node is added only now, since it doesn't count as visited during its first visit.
  if (numbered && node->needVisitedCheck() && needVisitedCheck()) m_visitorContext.addToVisitedSet(node);
  // eSkipChildren leaves out the return visit too, and with it a revisit request from the first
  // visit.
  if (!result.isSet(VisitorResult::eSkipChildren) && !m_status.isError()) {
    node->visitChildren(this, m_visitorContext);
    if (!m_status.isError()) {  // a node whose children failed isn't finished
      const VisitorResult back = node->accept(this, true);
      if (result.isSet(VisitorResult::eRevisit) || back.isSet(VisitorResult::eRevisit))
        m_visitorContext.markCurrentTargetForRevisit();
    }
  }
  m_visitorContext.pop(numbered);
}

bool Visitor::entersNow(Entity* entity) {
  constexpr std::size_t veryDeep = 200;  // in nodes; this is reached by about fifty entities that own each other
  IVisitable* const node = Entity::extractIVisitable(entity);
  // An entity can count as visited while it is still postponed. With a path of 199 nodes it is
  // entered, with 200 it is postponed. A second arrival at that depth finds it in m_postponed and
  // doesn't append it again.
  if (m_visitorContext.hasVisited(node) && !m_postponed.contains(node)) return false;
  if (m_visitorContext.currentPath().size() < veryDeep) {
    m_postponed.erase(node);
    return true;
  }
  if (m_postponed.insert(node).second) m_visitables.push_back(node);
  return false;
}

// ---- Members without visits ----

void Visitor::readsDirectlyFrom(const IBinaryReadStream* stream) {
  // Without a stream, visitsDirectly() stays false unless findsStrongRefs() was called, and the
  // nodes make normal visits.
  m_pReadStream = PersistenceOptionGroup::dumpPersistenceInfo() ? nullptr : stream;
}

void Visitor::writesDirectlyTo(IBinaryWriteStream* stream) {
  m_pWriteStream = PersistenceOptionGroup::dumpPersistenceInfo() ? nullptr : stream;
}

void Visitor::visitDirectly(IVisitable* node, void* data, MemberMetaType* meta, bool hasChildren) {
  // False only for a member with eNoFollowOnClone during cloning. With a stream, its own data is
  // still read or written, but its children are left out.
  const bool isFollowed = !m_visitorContext.isCloning() || node->type() != IVisitable::eMember ||
                          !static_cast<Member*>(node)->isSet(Member::eNoFollowOnClone);
  if (m_bFindsStrongRefs) {
    if (meta->isValueType() && !onValueStruct(static_cast<ValueMetaType*>(meta))) return;
    if (isFollowed && meta->isStrongRef()) onStrongRef(static_cast<StrongRefBase*>(data));
    if (!isFollowed || !hasChildren) return;
  }
  // Position and address are both set before the meta type runs, since currentAddress() gives null
  // unless this node is the target and on top of the address stack.
  m_visitorContext.enter(node);
  m_visitorContext.pushRealAddress(node, data);
  if (m_pReadStream)
    read(data, meta, hasChildren && isFollowed);
  else if (m_pWriteStream)
    write(data, meta, hasChildren && isFollowed);
  else
    meta->visitChildren(data, this, m_visitorContext);
  m_visitorContext.popRealAddress(node);
  m_visitorContext.leave();
}

void Visitor::visitDirectly(MemberSet* set, void* object) {
  m_visitorContext.enter(set);
  set->visitDirectly(this, m_visitorContext, object);
  m_visitorContext.leave();
}

void Visitor::read(void* data, MemberMetaType* meta, bool hasChildren) {
  // A value's own data comes before that of its children, as in write(), so both functions must
  // keep the same order. postLoad() runs when the children have been read.
  meta->load(data, m_pReadStream, m_visitorContext);
  if (!hasChildren) return;
  meta->visitChildren(data, this, m_visitorContext);
  meta->postLoad(data, m_visitorContext);
  if (m_visitorContext.isMigrating()) meta->postMigrate(data, m_pReadStream, m_visitorContext);
}

void Visitor::write(void* data, MemberMetaType* meta, bool hasChildren) {
  meta->save(data, m_pWriteStream, m_visitorContext);
  if (!hasChildren) return;
  meta->visitChildren(data, this, m_visitorContext);
  meta->postSave(data, m_visitorContext);
}

void Visitor::completeTheVisit() {
  while (!m_visitorContext.pathsToRevisit().empty()) {
    // This is a copy, since the list is cleared next and the visits below append to it.
    const auto paths = m_visitorContext.pathsToRevisit();
    m_visitorContext.clearPathsToRevisit();  // revisits that are requested from now on belong to the next batch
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
  // The start of the range becomes the first index. For a range from 40 to 50, the first numbered
  // node gets 40 and the next 41, as in a serial walk.
  m_visitorContext.initializeAt(static_cast<int>(range.begin()));
  for (std::size_t i = range.begin(); i != range.end() && !m_status.isError(); ++i)
    guarded([&] { visit((*m_pAllVisitables)[i]); });
}

// Paths to revisit are only gathered here; completeTheVisit() must run them after the last join.
void Visitor::join(const Visitor& other) {
  m_visitorContext.join(other.m_visitorContext);
  m_status += other.m_status;
}

// ---- The nodes' way to onVisit ----

template <class Node>
VisitorResult Visitor::show(Node* node, bool returnPass) {
  m_visitorContext.onReturnPass(returnPass);
  return onVisit(node, returnPass);
}

VisitorResult Visitor::visit(Entity* entity, bool returnPass) { return show(entity, returnPass); }
VisitorResult Visitor::visit(MemberSet* set, bool returnPass) { return show(set, returnPass); }
VisitorResult Visitor::visit(Member* member, bool returnPass) { return show(member, returnPass); }
VisitorResult Visitor::visit(NestedMember* nested, bool returnPass) { return show(nested, returnPass); }
VisitorResult Visitor::visit(NameValueMap* map, bool returnPass) { return show(map, returnPass); }
VisitorResult Visitor::visit(ValueHolder* holder, bool returnPass) { return show(holder, returnPass); }

VisitorResult Visitor::onVisit(ValueHolder*, bool) { return {}; }
VisitorResult Visitor::onVisit(NameValueMap*, bool) { return {}; }
void Visitor::onStrongRef(StrongRefBase*) {}
bool Visitor::onValueStruct(ValueMetaType*) { return true; }
}
