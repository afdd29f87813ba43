#include "Platform/Objects/RefCounted.h"

#include "Platform/Base/CatchInto.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(RefCounted, "Qv::RefCounted", Object)
RefCounted::~RefCounted() = default;
void RefCounted::onPreDelete() {}

// The hooks of a dying object hand out references to the object. The count is set to 1 first, so that the release of
// such a reference doesn't destroy the object a second time.
void RefCounted::lastRefGone() const {
  m_count.store(1 | endingBit, std::memory_order_relaxed);
  const_cast<RefCounted*>(this)->destroy();
}

void RefCounted::destroy() {
  // A hook can't refuse the release of a reference, so its exceptions become alerts.
  catchAndAlert([this] { onPreDelete(); });
  if (QV_CHECK(unique()))
    delete this;
  else
    rawDecRef();  // somebody has kept a reference, whose release calls this function again
}

void RefCounted::rawDecRef() const noexcept {
  m_count.fetch_and(~endingBit, std::memory_order_relaxed);
  m_count.fetch_sub(1, std::memory_order_acq_rel);
}

bool RefCounted::addRefUnlessEnding() const noexcept {
  std::int32_t count = m_count.load(std::memory_order_relaxed);
  while (count != 0 && !(count & endingBit))
    if (m_count.compare_exchange_weak(count, count + 1, std::memory_order_acquire)) return true;
  return false;
}

bool RefCounted::decRefUnlessLast() const noexcept {
  std::int32_t count = m_count.load(std::memory_order_relaxed);
  while (count > 1)
    if (m_count.compare_exchange_weak(count, count - 1, std::memory_order_acq_rel)) return true;
  return false;
}
}
