#pragma once
// Finds the entities to which the strong references of a segment lead, the value structs on the way, and leaked
// entities.
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Visitor/Visitor.h"

#include <algorithm>
#include <set>
#include <string>
#include <vector>

namespace Qv {
class CloneManager;
class ValueMetaType;

// The visitor keeps the found entities alive. The targets of named values are included even if they are in another
// segment.
class ReachableEntitiesVisitor : public Visitor {
public:
  explicit ReachableEntitiesVisitor(Segment* segment);  // starts at the segment's roots
  ReachableEntitiesVisitor(Segment* segment, const std::vector<StrongRef<Entity>>& entities);
  ~ReachableEntitiesVisitor() override = default;

  // Call this before a copy. Then only entities of the segment are found. Replaced entities are left out, and so is
  // everything to which only a cut-off entity leads.
  void forCloning(const CloneManager& manager);
  void isAutoSaving(bool is) { context().isAutoSaving(is); }  // with true, the walk ends when the backup is cancelled
  // With true, several threads look into the entities when there are many.
  void isMultiThreaded(bool is) { m_bMultiThreaded = is; }
  void calculateResults(bool withLeaked);  // each call makes a new walk
  // Has each entity once. The list is sorted, so an entity is found as fast as in a set.
  struct Entities : std::vector<StrongRef<Entity>> {
    using vector::vector, vector::operator=;
    bool contains(const StrongRef<Entity>& entity) const { return std::binary_search(begin(), end(), entity); }
    std::size_t count(const StrongRef<Entity>& entity) const { return contains(entity); }
    operator std::set<StrongRef<Entity>>() const { return {begin(), end()}; }
  };
  const Entities& reachableEntities() const { return m_reachableEntities; }
  std::vector<StrongRef<Entity>> takeOwnEntities();  // returns the reachable entities of the segment, by ascending id
  const Entities& leakedEntities() const { return m_leakedEntities; }
  const std::set<ValueMetaType*>& reachableValueTypes() const { return m_reachableValueTypes; }
  // Has a line for each entity. The text is made by the first call.
  const std::wstring& reachableEntitiesTraversed();
  const std::wstring& leakedEntitiesTraversed();

  bool needVisitedCheck() const override { return false; }  // m_seen has the visited entities

  // Makes a scout, which looks into some entities of a round on another thread. It only collects what it finds, and the
  // main visitor changes the sets.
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
  // Has a bit for each entity of the segment. The bits are in pages that are made at their first use, since a walk may
  // find only few entities.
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
  std::vector<IVisitable*> m_waiting;  // the entities that were found, but not looked into yet
  bool m_bMultiThreaded = false;
  std::vector<Entity*> m_toFollow, m_toRecord;  // the entities that a scout has found
  IdSet m_seen, m_reached;
  std::uint64_t m_firstIdWithoutBit = 0;
  ValueMetaType* m_pLastValueType = nullptr;
};
}
