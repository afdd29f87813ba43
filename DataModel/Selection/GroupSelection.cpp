/*
 * Passes revalidation and the search for resilient selections on to the members that a derived
 * class lists. Both go through logicalMembers, which leaves out members that aren't logical
 * selections.
 */
#include "DataModel/Selection/GroupSelection.h"

#include "Platform/Objects/InterfaceOf.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(GroupSelection, "Qv::GroupSelection", LogicalSelection)

std::vector<StrongRef<LogicalSelection>> GroupSelection::logicalMembers() const {
  std::vector<StrongRef<Selection>> members;
  getMemberSelections(members);
  std::vector<StrongRef<LogicalSelection>> logical;
  for (const StrongRef<Selection>& member : members)
    if (const auto* const found = interfaceOf<LogicalSelection>(member.target())) logical.emplace_back(found);
  return logical;
}

void GroupSelection::revalidateOnLeafBecomeValid() {
  // Holds the group, so that it outlives the calls below even if they release the last other
  // reference.
  const StrongRef<GroupSelection> self(this);
  LogicalSelection::revalidateOnLeafBecomeValid();
  // The temporary list holds references too, so the members last through the loop.
  for (const StrongRef<LogicalSelection>& member : logicalMembers()) member->revalidateOnLeafBecomeValid();
}

void GroupSelection::getResilientSelections(std::vector<StrongRef<Selection>>& selections) {
  for (const StrongRef<LogicalSelection>& member : logicalMembers()) member->getResilientSelections(selections);
}
}
