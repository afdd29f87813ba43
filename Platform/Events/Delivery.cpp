#include "Platform/Events/Delivery.h"

#include "Platform/Events/Event.h"

#include <utility>

namespace Qv {
struct DeliveriesOfThread {
  const Delivery* innermost = nullptr;
  bool isIrrevocable = false;
};

namespace {
constinit thread_local DeliveriesOfThread deliveries;
}

Irrevocable::Irrevocable(bool isIrrevocable) : m_bBefore(deliveries.isIrrevocable) {
  if (isIrrevocable) deliveries.isIrrevocable = true;
}
Irrevocable::~Irrevocable() { deliveries.isIrrevocable = m_bBefore; }

Delivery::Delivery(const Event* event)
    : m_thread(deliveries),
      m_pEvent(event),
      m_pOuter(std::exchange(m_thread.innermost, this)),
      m_bIrrevocable(std::exchange(m_thread.isIrrevocable, false)) {}

Delivery::Delivery(const Event* event, Hook)
    : m_thread(deliveries),
      m_pEvent(event),
      m_pOuter(std::exchange(m_thread.innermost, this)),
      m_bIrrevocable(m_thread.isIrrevocable) {}

Delivery::~Delivery() {
  m_thread.innermost = m_pOuter;
  m_thread.isIrrevocable = m_bIrrevocable;
}

Delivery::StandIn::StandIn(const Delivery* innermostOfOtherThread)
    : m_pOwn(std::exchange(deliveries.innermost, innermostOfOtherThread)) {}
Delivery::StandIn::~StandIn() { deliveries.innermost = m_pOwn; }
const Delivery* Delivery::innermost() { return deliveries.innermost; }

bool Delivery::concerns(const void* object) {
  for (const Delivery* delivery = deliveries.innermost; delivery; delivery = delivery->m_pOuter)
    if (delivery->m_pEvent && delivery->m_pEvent->concerns(object)) return true;
  return false;
}
}
