#pragma once
// The engine behind every walk over persisted data: each node gets a visit on the way down, its children, and a visit
// on the way back up.
#include "DataModel/Visitor/IVisitable.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "Platform/Base/Status.h"

#include <cstddef>
#include <tbb/blocked_range.h>
#include <tbb/spin_mutex.h>
#include <unordered_set>
#include <vector>

namespace Qv {
class Entity;
class IBinaryReadStream;
class IBinaryWriteStream;
class Member;
class MemberMetaType;
class MemberSet;
class NameValueMap;
class NestedMember;
class Segment;
class StrongRefBase;
class ValueHolder;
class ValueMetaType;

// There are two ways through the members of an object. A visit takes every node through visit() and onVisit(): dumps,
// XML, JSON and all visitors of applications go that way. The direct way takes a member set's prepared steps and calls
// no onVisit below the member set: the binary streams (readsDirectlyFrom, writesDirectlyTo) and the searches for strong
// references (findsStrongRefs) go that way, several times as fast. Both call the same operations of the member types,
// and the persistence trace switches the binary streams to visits.
//
// A walk keeps nothing alive. A visitor that changes entities calls their observers, which may delete other entities.
// So it must hold a strong reference to each entity until the walk has ended.
//
// No exception leaves a walk. It becomes an error in the status, and an error ends the walk. The virtual functions
// stand in the order of their slots.
class Visitor {
protected:
  virtual ~Visitor() = default;

public:
  // Whether the elements of vectors of numbers are visited one by one.
  virtual bool wantsIntrinsicCollectionElementVisits() const { return true; }

private:
  virtual VisitorResult onVisit(ValueHolder*, bool returnPass);
  virtual VisitorResult onVisit(NameValueMap*, bool returnPass);
  virtual VisitorResult onVisit(NestedMember*, bool returnPass) = 0;
  virtual VisitorResult onVisit(Member*, bool returnPass) = 0;
  virtual VisitorResult onVisit(MemberSet*, bool returnPass) = 0;
  virtual VisitorResult onVisit(Entity*, bool returnPass) = 0;

public:
  // Whether the walk notes which entities it has visited (VisitorContext::hasVisited).
  virtual bool needVisitedCheck() const { return true; }

private:
  // These are called after findsStrongRefs(). onValueStruct() returns whether to look into the struct's members.
  virtual void onStrongRef(StrongRefBase* ref);
  virtual bool onValueStruct(ValueMetaType* type);

public:
  // Makes a visitor for a part of a parallel walk. Visitor classes that take part need such a constructor, which calls
  // this one.
  Visitor(Visitor& other, tbb::split);
  Visitor(const Visitor&) = delete;
  Visitor& operator=(const Visitor&) = delete;

  Segment* segment() const { return m_visitorContext.segment(); }
  void segment(Segment* segment) { m_visitorContext.segment(segment); }
  void followStrongRefs(bool follow) { m_visitorContext.followStrongRefs(follow); }
  void followPassiveRefs(bool follow) { m_visitorContext.followPassiveRefs(follow); }

  void visit();                            // makes the whole walk
  void visit(IVisitable* node);            // visits one node and everything below it
  void visitOnly(IVisitable* visitable) {  // makes the whole walk, but only from this object
    m_visitables.assign(1, visitable);
    visit();
  }
  void completeTheVisit();  // makes the requested revisits; call this after a parallel walk too

  // Called by the nodes.
  VisitorResult visit(Entity*, bool returnPass);
  VisitorResult visit(MemberSet*, bool returnPass);
  VisitorResult visit(Member*, bool returnPass);
  VisitorResult visit(NestedMember*, bool returnPass);
  VisitorResult visit(NameValueMap*, bool returnPass);
  VisitorResult visit(ValueHolder*, bool returnPass);

  // oneTBB's parallel_reduce calls these two. The range has indexes of the top visitables.
  void operator()(const tbb::blocked_range<std::size_t>& range);
  void join(const Visitor& other);

  const Status& visitorStatus() const { return m_status; }
  void addStatus(const StatusCode& code) { m_status.add(code); }
  const VisitorContext& visitorContext() const { return m_visitorContext; }
  bool visited() const { return m_bVisited; }
  bool wasCreatedBySplit() const { return m_visitorContext.wasCreatedBySplit(); }

  // For the nodes. If the visitor has chosen one of the direct ways below, members are handled by these functions, not
  // by visits.
  bool visitsDirectly() const { return m_pReadStream || m_pWriteStream || m_bFindsStrongRefs; }
  void visitDirectly(IVisitable* node, void* data, MemberMetaType* meta, bool hasChildren);
  void visitDirectly(MemberSet* set, void* object);

protected:
  Visitor() = default;
  explicit Visitor(IVisitable* visitable) : m_visitables{visitable} {}
  explicit Visitor(const std::vector<IVisitable*>& visitables) : m_visitables(visitables) {}
  explicit Visitor(Segment* segment);  // starts at the segment's roots

  void visitable(IVisitable* object) { m_visitables.push_back(object); }
  void visitables(std::vector<IVisitable*> visitables) { m_visitables = std::move(visitables); }
  const std::vector<IVisitable*>& getVisitables() const { return m_visitables; }
  VisitorContext& context() { return m_visitorContext; }
  tbb::spin_mutex& mutex() { return m_mutex; }

  // A binary visitor gives the stream of the current entity. Then members and everything below them are read or written
  // directly. They cause no calls of onVisit() and have no place in the index path. References must not be followed.
  // While the persistence trace is on, each member is visited nevertheless.
  void readsDirectlyFrom(const IBinaryReadStream* stream);
  void writesDirectlyTo(IBinaryWriteStream* stream);
  // For walks that only look for strong references and value structs. Members that can contain neither are left out.
  void findsStrongRefs() { m_bFindsStrongRefs = true; }

  // Whether a walk that follows references looks into the entity now. It does so once, at the first place where it
  // reaches the entity. An entity that lies very deep becomes a top visitable and is visited later, since a chain of
  // owners may be longer than any stack.
  bool entersNow(Entity* entity);

  // Whether an auto-save has been cancelled meanwhile. If so, the code is added to the status, and the walk ends.
  bool isCancelled(const StatusCode& (*code)()) { return m_visitorContext.isAutoSaving() && stopAutoSave(code); }

private:
  friend class MemberSet;
  template <class Walk>
  bool guarded(Walk&& walk);  // returns false after an exception
  template <class Node>
  VisitorResult show(Node* node, bool returnPass);
  bool stopAutoSave(const StatusCode& (*code)());
  void read(void* data, MemberMetaType* meta, bool hasChildren);
  void write(void* data, MemberMetaType* meta, bool hasChildren);

  std::vector<IVisitable*> m_visitables;  // not owned
  // The visitables of the visitor from which this one was split.
  const std::vector<IVisitable*>* m_pAllVisitables = &m_visitables;
  std::unordered_set<IVisitable*> m_postponed;  // visitables that are visited later, since they lie very deep
  VisitorContext m_visitorContext;
  bool m_bVisited = false;
  tbb::spin_mutex m_mutex;  // guards m_status while a caught exception is added
  Status m_status;
  const IBinaryReadStream* m_pReadStream = nullptr;
  IBinaryWriteStream* m_pWriteStream = nullptr;
  bool m_bFindsStrongRefs = false;
};
}
