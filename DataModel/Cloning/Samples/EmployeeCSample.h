#pragma once
// The sample company for copy and paste: a chief, three senior managers, and two workers for each senior manager.
#include "DataModel/Cloning/Samples/ManagerC.h"
#include "DataModel/Cloning/Samples/WorkerC.h"

#include <array>

namespace Qv {
struct EmployeeCSample {
  StrongRef<ManagerC> ceo;  // the root entity "CEO" of the segment
  std::array<StrongRef<ManagerC>, 3> seniors;
  std::array<StrongRef<WorkerC>, 6> workers;  // each worker has a graphics node
};

EmployeeCSample createEmployeeCSample(Segment* segment);
// Finds the company in a segment by its root, also a pasted one. People who are missing there are null.
EmployeeCSample getEmployeeCSample(const Segment* segment);
}
