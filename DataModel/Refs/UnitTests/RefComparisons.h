/*
 * Puts the comparison operators of the reference class given as Ref to the test against strong
 * references, raw entity pointers, copies and null. The checks pair a comparison with its
 * opposite, so operators that contradict each other fail as well.
 */
#pragma once
// The checks that hold for passive references and for locking ones alike.
#include "DataModel/Refs/UnitTests/EmployeesInSegments.h"
#include "Platform/Commands/UnitTest.h"

namespace Qv {
template <template <class> class Ref>
void checkComparisons(const EmployeesInSegments& sample) {
  const Ref<Manager> j(sample.anna);
  QV_ASSERT(j == sample.anna && sample.anna == j);
  QV_ASSERT(!(j != sample.anna) && !(sample.anna != j));

  const Ref<Worker> h(sample.harry), h2(h), m(sample.mark), null;
  QV_ASSERT(h == sample.harry && !(h != sample.harry));
  QV_ASSERT(h == h2 && !(h != h2));
  QV_ASSERT_AS("!(pH < pH2 || pH > pH2)", !(h < h2 || h > h2));
  QV_ASSERT(m == sample.mark && !(m != sample.mark));
  QV_ASSERT(m != h && !(m == h));
  // Which of the two is the smaller isn't fixed, so the check asks just that exactly one of the
  // two holds.
  QV_ASSERT((m < h) != (m > h));

  const StrongRef<Worker> sNull;
  QV_ASSERT(m != null && !(m == null));
  QV_ASSERT(sNull == null && !(sNull != null));
  QV_ASSERT(m > null && !(m < null));

  const Entity *const rawJ = sample.anna.target(), *const rawH = sample.harry.target(), *const rawNULL = nullptr;
  QV_ASSERT(j == rawJ && !(j != rawJ));
  QV_ASSERT(h == rawH && !(h != rawH));
  QV_ASSERT(h != rawNULL && !(h == rawNULL));
}
}
