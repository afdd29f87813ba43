#pragma once
#include "DataModel/Selection/LogicalSelection.h"

namespace Qv {
// The base of the application's selections that stand for several others. The end of an entity invalidates the members
// that name it, and the group only when the entity lies on the group's own path.
class GroupSelection : public LogicalSelection {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  bool canSort() const override { return false; }
  void revalidateOnLeafBecomeValid() override;  // revalidates the group, then its members
  const TqGePoint3d& localHitPoint(EHitInfoType type) const override = 0;
  void getResilientSelections(std::vector<StrongRef<Selection>>& selections) override;  // appends those of the members
  virtual void getMemberSelections(std::vector<StrongRef<Selection>>& members) const = 0;

protected:
  explicit GroupSelection(const ObjectPath& path) : LogicalSelection(path) {}

private:
  std::vector<StrongRef<LogicalSelection>> logicalMembers() const;
};
}
