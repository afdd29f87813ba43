#include "Platform/Events/Delivery.h"

#include "Platform/Events/Event.h"

namespace Qv {
QV_HOT_THREAD_LOCAL Delivery::OfThread Delivery::s_thread;

Irrevocable::Irrevocable(bool isIrrevocable) : m_bBefore(Delivery::s_thread.isIrrevocable) {
  if (isIrrevocable) Delivery::s_thread.isIrrevocable = true;
}
Irrevocable::~Irrevocable() { Delivery::s_thread.isIrrevocable = m_bBefore; }

Delivery::StandIn::StandIn(const Delivery* innermostOfOtherThread)
    : m_pOwn(std::exchange(s_thread.innermost, innermostOfOtherThread)) {}
Delivery::StandIn::~StandIn() { s_thread.innermost = m_pOwn; }
const Delivery* Delivery::innermost() { return s_thread.innermost; }

bool Delivery::concerns(const void* object) {
  for (const Delivery* delivery = s_thread.innermost; delivery; delivery = delivery->m_pOuter)
    if (delivery->m_pEvent && delivery->m_pEvent->concerns(object)) return true;
  return false;
}
}
