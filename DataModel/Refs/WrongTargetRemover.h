#pragma once
// Clears passive references of an entity whose target is of another class than their member declares, and raises an
// alert. Only a damaged file holds such references.
#include "DataModel/MemberSet/TemplatizedFunctions.h"
#include "DataModel/Visitor/Visitor.h"

namespace Qv {
class WrongTargetRemover : public Visitor {
public:
  explicit WrongTargetRemover(Entity* owner);
  ~WrongTargetRemover() override = default;

private:
  VisitorResult onVisit(NestedMember* member, bool returnPass) override;
  VisitorResult onVisit(Member* member, bool returnPass) override;
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity*, bool) override { return {}; }
  void clearIfWrong(const MemberMetaType* meta, void* data, TargetTest acceptsTarget);
  void sortAgain(MemberMetaType* meta, void* data) const;

  bool m_bCleared = false;
};
}
