#pragma once
// The checks that hold for passive references and for locking ones alike.
#include "DataModel/Refs/UnitTests/EmployeesInSegments.h"
#include "Platform/Commands/UnitTest.h"

namespace Qv {
template <template <class> class Ref>
void checkComparisons(const EmployeesInSegments& sample) {
  const Ref<Manager> pJ(sample.anna);
  QV_ASSERT(pJ == sample.anna && sample.anna == pJ);
  QV_ASSERT(!(pJ != sample.anna) && !(sample.anna != pJ));

  const Ref<Worker> pH(sample.harry), pH2(pH), pM(sample.mark), pNull;
  QV_ASSERT(pH == sample.harry && !(pH != sample.harry));
  QV_ASSERT(pH == pH2 && !(pH != pH2));
  QV_ASSERT(!(pH < pH2 || pH > pH2));
  QV_ASSERT(pM == sample.mark && !(pM != sample.mark));
  QV_ASSERT(pM != pH && !(pM == pH));
  QV_ASSERT((pM < pH) != (pM > pH));

  const StrongRef<Worker> sNull;
  QV_ASSERT(pM != pNull && !(pM == pNull));
  QV_ASSERT(sNull == pNull && !(sNull != pNull));
  QV_ASSERT(pM > pNull && !(pM < pNull));

  const Entity *const rawJ = sample.anna.target(), *const rawH = sample.harry.target(), *const rawNULL = nullptr;
  QV_ASSERT(pJ == rawJ && !(pJ != rawJ));
  QV_ASSERT(pH == rawH && !(pH != rawH));
  QV_ASSERT(pH != rawNULL && !(pH == rawNULL));
}
}
