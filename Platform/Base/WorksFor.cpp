/*
 * Holds one number per thread, swapped in by the constructor and put back by the destructor, so
 * nested scopes must end in reverse order, as locals do.
 */
#include "Platform/Base/WorksFor.h"

#include "Platform/Base/OS.h"

#include <utility>

namespace Qv {
namespace {
constexpr std::uint32_t none = ~0u;
constinit thread_local std::uint32_t t_worksFor = none;
}

std::uint32_t WorksFor::current() {
  if (t_worksFor != none) return t_worksFor;
  return OS::platformIsUIThread() ? uiThread : OS::platformThreadId();
}

bool WorksFor::itself() { return t_worksFor == none; }

WorksFor::WorksFor(std::uint32_t thread) : m_before(std::exchange(t_worksFor, thread)) {}
WorksFor::~WorksFor() { t_worksFor = m_before; }
}
