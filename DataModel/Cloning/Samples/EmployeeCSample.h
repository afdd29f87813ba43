#pragma once
// The sample company for copy and paste: a chief, three senior managers, and two workers for each of those.
#include "DataModel/Cloning/Samples/ManagerC.h"
#include "DataModel/Cloning/Samples/WorkerC.h"

#include <array>

namespace Qv {
struct EmployeeCSample {
  StrongRef<ManagerC> ceo;  // the root "CEO"
  std::array<StrongRef<ManagerC>, 3> seniors;
  std::array<StrongRef<WorkerC>, 6> workers;  // each has a graphics node
};

EmployeeCSample createEmployeeCSample(Segment* segment);
// Finds a made or pasted company by its root. Those who are not at their places are null.
EmployeeCSample getEmployeeCSample(const Segment* segment);
}
