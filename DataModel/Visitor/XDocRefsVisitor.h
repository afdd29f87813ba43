#pragma once
// Finds the entities that refer into a part of the data, or are observed from there. A context chooses this part.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Visitor/RefsVisitorContext.h"
#include "DataModel/Visitor/Visitor.h"

#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace Qv {
// Make a visitor, calculate its results once, and read them, all on the thread that owns the documents. The visitor
// keeps the found entities alive.
class XDocRefsVisitor : public Visitor {
public:
  struct HashOfTarget {
    std::size_t operator()(const StrongRef<Entity>& entity) const { return std::hash<void*>()(entity.get()); }
  };
  using Entities = std::set<StrongRef<Entity>>;
  using EntitiesPerTarget = std::unordered_map<StrongRef<Entity>, Entities, HashOfTarget>;
  using SubjectsAndObservers = std::vector<std::pair<StrongRef<Entity>, StrongRef<Entity>>>;

  // The context must live longer than the visitor. With `observers`, an entity also counts as referring to its
  // observers.
  XDocRefsVisitor(const RefsVisitorContext& context, bool observers, bool perTarget);
  ~XDocRefsVisitor() override;
  void calculate();

  // The report has a line for each recorded reference. Passive references into a closed segment are always recorded,
  // whatever the context asks for.
  const Entities& entitiesReferencingGivenContext(std::wstring& report) const;
  // Returns the visited entities that have a strong reference into a document to which their own document has no
  // associative or required link. It doesn't matter whether the context asks for that reference.
  const Entities& entitiesReferencingGivenContextWithNoLinks(std::wstring& report) const;
  const EntitiesPerTarget& entitiesReferencingPerTarget() const&;  // empty without `perTarget`
  EntitiesPerTarget entitiesReferencingPerTarget() &&;
  // The recorded references themselves, when the context collects them. They lie in the entities that were found.
  const std::set<PassiveRef<Entity>*>& passiveRefs() const;
  const std::set<StrongRef<Entity>*>& strongRefs() const;
  const SubjectsAndObservers& subObsPairs() const;

  bool wantsIntrinsicCollectionElementVisits() const override { return false; }
  bool needVisitedCheck() const override { return false; }  // m_entered has the visited entities

private:
  VisitorResult onVisit(ValueHolder* holder, bool returnPass) override;
  VisitorResult onVisit(NestedMember* member, bool returnPass) override;
  VisitorResult onVisit(Member* member, bool returnPass) override;
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity* entity, bool returnPass) override;

  void enter(Entity* entity);
  void examineStrong(StrongRef<Entity>& ref, bool needsLink);
  void examinePassive(PassiveRef<Entity>& ref);
  void examine(MemberMetaType* metaType, void* data, bool needsLink);
  void record(Entity* source, Entity* target);
  void reportReference(const Entity* source, const Entity* target);
  std::wstring positionOfReference() const;
  template <class Result>
  const Result& calculated(const Result& result) const;

  const RefsVisitorContext* const m_pContext;
  const bool m_bObservers;
  const bool m_bPerTarget;
  bool m_bCalculated = false;
  std::unordered_set<const Entity*> m_entered;
  Entities m_referencing;
  Entities m_referencingWithNoLink;
  EntitiesPerTarget m_perTarget;
  std::wstring m_report;
  std::set<PassiveRef<Entity>*> m_passiveRefs;
  std::set<StrongRef<Entity>*> m_strongRefs;
  SubjectsAndObservers m_subObsPairs;
};
}
