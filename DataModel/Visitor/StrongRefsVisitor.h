#pragma once
// Finds the strong references that an entity holds in its members and named values.
#include "DataModel/Visitor/Visitor.h"

#include <vector>

namespace Qv {
class StrongRefsVisitor : public Visitor {
public:
  StrongRefsVisitor();
  ~StrongRefsVisitor() override = default;
  // Returns the references themselves, also null and pending ones. The list is valid until the next call.
  const std::vector<StrongRefBase*>& refsOf(Entity* entity);
  bool needVisitedCheck() const override { return false; }

private:
  VisitorResult onVisit(ValueHolder* holder, bool returnPass) override;
  VisitorResult onVisit(NestedMember*, bool) override { return {}; }
  VisitorResult onVisit(Member*, bool) override { return {}; }
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity*, bool) override { return {}; }
  void onStrongRef(StrongRefBase* ref) override { m_refs.push_back(ref); }

  std::vector<StrongRefBase*> m_refs;
};
}
