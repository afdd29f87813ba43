#pragma once
// Finds the entities whose references, or whose observers, lie in the part of the data that a context chooses.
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
// Made, calculated once, and read, on the thread that owns the documents. It keeps what it has found alive.
class XDocRefsVisitor : public Visitor {
public:
  struct HashOfTarget {
    std::size_t operator()(const StrongRef<Entity>& entity) const { return std::hash<void*>()(entity.get()); }
  };
  using Entities = std::set<StrongRef<Entity>>;
  using EntitiesPerTarget = std::unordered_map<StrongRef<Entity>, Entities, HashOfTarget>;
  using SubjectsAndObservers = std::vector<std::pair<StrongRef<Entity>, StrongRef<Entity>>>;

  // The context has to outlive the visitor. With `observers` an entity counts as referring to those that observe it.
  XDocRefsVisitor(const RefsVisitorContext& context, bool observers, bool perTarget);
  ~XDocRefsVisitor() override;
  void calculate();

  // The report has a line for each reference that was recorded. A passive reference into a segment that is gone is
  // recorded whatever the context asks for.
  const Entities& entitiesReferencingGivenContext(std::wstring& report) const;
  // Of the entities that the walk has entered, those with a strong member that leads into a document to which their own
  // document has neither an associative nor a required link, whether the context asks for that reference or not.
  const Entities& entitiesReferencingGivenContextWithNoLinks(std::wstring& report) const;
  const EntitiesPerTarget& entitiesReferencingPerTarget() const&;  // empty without `perTarget`
  EntitiesPerTarget entitiesReferencingPerTarget() &&;
  // The recorded references themselves, when the context collects them. They lie in the entities that were found.
  const std::set<PassiveRef<Entity>*>& passiveRefs() const;
  const std::set<StrongRef<Entity>*>& strongRefs() const;
  const SubjectsAndObservers& subObsPairs() const;

  bool wantsIntrinsicCollectionElementVisits() const override { return false; }
  bool needVisitedCheck() const override { return false; }  // m_entered knows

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
