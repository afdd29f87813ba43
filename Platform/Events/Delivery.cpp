#include "Platform/Events/Delivery.h"

#include "Platform/Events/Event.h"

#include <utility>

namespace Qv {
namespace {
constinit thread_local bool irrevocable = false;
constinit thread_local const Delivery* innermostDelivery = nullptr;
}

Irrevocable::Irrevocable(bool isIrrevocable) : m_bBefore(irrevocable) { irrevocable = irrevocable || isIrrevocable; }
Irrevocable::~Irrevocable() { irrevocable = m_bBefore; }

Delivery::Delivery(const Event* event)
    : m_pEvent(event),
      m_pOuter(std::exchange(innermostDelivery, this)),
      m_bIrrevocable(std::exchange(irrevocable, false)) {}

Delivery::Delivery(const Event* event, Hook)
    : m_pEvent(event), m_pOuter(std::exchange(innermostDelivery, this)), m_bIrrevocable(irrevocable) {}

Delivery::~Delivery() {
  innermostDelivery = m_pOuter;
  irrevocable = m_bIrrevocable;
}

Delivery::StandIn::StandIn(const Delivery* innermostOfOtherThread)
    : m_pOwn(std::exchange(innermostDelivery, innermostOfOtherThread)) {}
Delivery::StandIn::~StandIn() { innermostDelivery = m_pOwn; }
const Delivery* Delivery::innermost() { return innermostDelivery; }

bool Delivery::concerns(const void* object) {
  for (const Delivery* delivery = innermostDelivery; delivery; delivery = delivery->m_pOuter)
    if (delivery->m_pEvent && delivery->m_pEvent->concerns(object)) return true;
  return false;
}
}
