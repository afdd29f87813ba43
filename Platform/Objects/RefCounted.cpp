#include "Platform/Objects/RefCounted.h"

#include "Platform/Base/BugAlert.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(RefCounted, "Qv::RefCounted", Object)
RefCounted::~RefCounted() = default;
void RefCounted::onPreDelete() {}

// The hooks of a dying object hand out references to it. The count of 1 keeps their release from destroying it again.
void RefCounted::lastRefGone() const {
  m_count.store(1, std::memory_order_relaxed);
  const_cast<RefCounted*>(this)->destroy();
}

void RefCounted::destroy() {
  onPreDelete();
  if (QV_CHECK(unique()))
    delete this;
  else
    decRef();  // somebody kept a reference: its release comes here again
}
}
