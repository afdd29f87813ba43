/*
 * Builds a fixed company in a segment and finds it again from its root. The lookup goes by
 * position in the lists of the managers, so it relies on the order in which the people were made.
 */
#include "DataModel/Cloning/Samples/EmployeeCSample.h"

#include "DataModel/Cloning/Samples/EmployeeNodeC.h"
#include "DataModel/Segment/Segment.h"

namespace Qv {
namespace {
// A missing manager gives null, so a gap higher up passes down to the workers.
StrongRef<EmployeeC> managed(const StrongRef<ManagerC>& manager, std::size_t index) {
  return manager && index < manager->manages().size() ? manager->manages()[index] : nullptr;
}
}

EmployeeCSample createEmployeeCSample(Segment* segment) {
  const DateC seniorsHired[] = {{1, 3, 2001}, {2, 4, 2002}, {3, 5, 2003}};
  const DateC workersHired[] = {{10, 10, 2001}, {30, 3, 2003}, {22, 12, 2002},
                                {20, 4, 2012},  {22, 6, 2010}, {12, 8, 2008}};
  EmployeeCSample sample;
  sample.ceo = ManagerC::make(segment, L"CEO", {4, 4, 2004}, nullptr);
  for (std::size_t i = 0; i < sample.seniors.size(); ++i)
    sample.seniors[i] =
        ManagerC::make(segment, std::wstring(L"Senior Manager ") + L"ABC"[i], seniorsHired[i], sample.ceo);
  // With i / 2, workers 0 and 1 get senior 0, workers 2 and 3 get senior 1, and workers 4 and 5
  // get senior 2.
  for (std::size_t i = 0; i < sample.workers.size(); ++i)
    sample.workers[i] =
        WorkerC::make(segment, L"Worker " + std::to_wstring(i + 1), workersHired[i], sample.seniors[i / 2]);
  sample.workers[0]->promotionDatesToChange() = {{10, {10, 10, 2002}}};
  sample.workers[1]->promotionDatesToChange() = {{11, {30, 3, 2004}}, {12, {30, 3, 2005}}};
  sample.workers[2]->promotionDatesToChange() = {{11, {22, 12, 2003}}, {12, {22, 12, 2004}}, {13, {22, 12, 2005}}};
  for (const StrongRef<WorkerC>& worker : sample.workers) worker->graphicsNode(EmployeeNodeC::make(segment, worker));
  segment->addRoot(sample.ceo, "CEO");
  return sample;
}

EmployeeCSample getEmployeeCSample(const Segment* segment) {
  EmployeeCSample sample;
  sample.ceo = segment->rootEntity("CEO");
  for (std::size_t i = 0; i < sample.seniors.size(); ++i) sample.seniors[i] = managed(sample.ceo, i);
  // Worker 3 is entry 1 of senior 1. If entry 0 has been removed, entry 1 moves up and is found as
  // worker 2.
  for (std::size_t i = 0; i < sample.workers.size(); ++i) sample.workers[i] = managed(sample.seniors[i / 2], i % 2);
  return sample;
}
}
