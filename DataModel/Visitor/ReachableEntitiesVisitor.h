#pragma once
// Finds the entities of a segment that strong references lead to, the value structs on the way, and leaked entities.
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Visitor/Visitor.h"

#include <algorithm>
#include <set>
#include <string>
#include <vector>

namespace Qv {
class CloneManager;
class ValueMetaType;

// Keeps what it has found alive. Targets of named values are recorded even when they are in another segment.
class ReachableEntitiesVisitor : public Visitor {
public:
  explicit ReachableEntitiesVisitor(Segment* segment);  // from the segment's roots
  ReachableEntitiesVisitor(Segment* segment, const std::vector<StrongRef<Entity>>& entities);
  ~ReachableEntitiesVisitor() override = default;

  // For a copy: finds only entities of the segment, none that is replaced, and nothing through one that is cut off.
  void forCloning(const CloneManager& manager);
  void isAutoSaving(bool is) { context().isAutoSaving(is); }  // then a cancel of the backup ends the walk
  void isMultiThreaded(bool is) { m_bMultiThreaded = is; }    // many entities are then looked into side by side
  void calculateResults(bool withLeaked);                     // walks anew at each call
  // Each entity once, sorted as references compare, so that one is found as fast as in a set.
  struct Entities : std::vector<StrongRef<Entity>> {
    using vector::vector, vector::operator=;
    bool contains(const StrongRef<Entity>& entity) const { return std::binary_search(begin(), end(), entity); }
    std::size_t count(const StrongRef<Entity>& entity) const { return contains(entity); }
    operator std::set<StrongRef<Entity>>() const { return {begin(), end()}; }
  };
  const Entities& reachableEntities() const { return m_reachableEntities; }
  std::vector<StrongRef<Entity>> takeOwnEntities();  // the reachable ones of the segment, by ascending id
  const Entities& leakedEntities() const { return m_leakedEntities; }
  const std::set<ValueMetaType*>& reachableValueTypes() const { return m_reachableValueTypes; }
  // A line for each entity, made when first asked for.
  const std::wstring& reachableEntitiesTraversed();
  const std::wstring& leakedEntitiesTraversed();

  bool needVisitedCheck() const override { return false; }  // m_seen knows

  // A scout looks into some entities of a round on another thread. It only notes what it sees: the walk alone changes
  // the sets.
  ReachableEntitiesVisitor(ReachableEntitiesVisitor& other, tbb::split) : Visitor(other, tbb::split()) {}
  void join(const ReachableEntitiesVisitor& scout);

private:
  VisitorResult onVisit(ValueHolder* holder, bool returnPass) override;
  VisitorResult onVisit(NestedMember*, bool) override { return {}; }
  VisitorResult onVisit(Member*, bool) override { return {}; }
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity* entity, bool returnPass) override;
  void onStrongRef(StrongRefBase* ref) override;
  bool onValueStruct(ValueMetaType* type) override;
  // A bit for each entity of the segment, in pages that are made at their first use: a walk may find few of many.
  struct IdSet {
    std::vector<std::vector<std::uint64_t>> pages;
    std::set<const Entity*> withoutBit;
  };
  bool hasBit(const Entity* entity) const;
  bool isOwn(const Entity* entity) const;
  bool isLeftOut(const Entity* entity) const;
  bool enter(IdSet& set, const Entity* entity);
  void follow(Entity* entity);
  void record(Entity* entity);
  void walk();
  void sendScouts();
  void collect(bool withLeaked);

  Entities m_reachableEntities;
  Entities m_leakedEntities;
  std::set<ValueMetaType*> m_reachableValueTypes;
  std::wstring m_reachableEntitiesTraversed;
  std::wstring m_leakedEntitiesTraversed;

  const CloneManager* m_pCloneManager = nullptr;  // null unless the walk is for a copy
  std::vector<IVisitable*> m_starts;
  std::vector<IVisitable*> m_waiting;  // seen, and not yet looked into
  bool m_bMultiThreaded = false;
  std::vector<Entity*> m_toFollow, m_toRecord;  // a scout's notes
  IdSet m_seen, m_reached;
  std::uint64_t m_firstIdWithoutBit = 0;
  ValueMetaType* m_pLastValueType = nullptr;
};
}
