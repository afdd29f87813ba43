/*
 * Keeps the first live CurrentChangeBehavior in a static pointer, whose type a
 * ScopedChangeBehavior replaces and later puts back. Request::addAsset() reads that type for an
 * asset that comes without one.
 */
#include "DataModel/Request/ChangeBehavior.h"

#include "Platform/Base/BugAlert.h"

namespace Qv {
constinit CurrentChangeBehavior* CurrentChangeBehavior::s_pCurrent = nullptr;

CurrentChangeBehavior::CurrentChangeBehavior(EChangeType type) : m_type(type) {
  if (!s_pCurrent) s_pCurrent = this;
}

CurrentChangeBehavior::~CurrentChangeBehavior() {
  if (s_pCurrent == this) s_pCurrent = nullptr;
}

ScopedChangeBehavior::ScopedChangeBehavior(EChangeType type) {
  CurrentChangeBehavior* const current = CurrentChangeBehavior::get();
  if (!QV_CHECK(type != EChangeType::eClean, "false") || !current) return;
  m_savedType = current->type();
  current->type(current->type() == EChangeType::eDirty ? type : EChangeType::eSmudge);
}

ScopedChangeBehavior::~ScopedChangeBehavior() {
  CurrentChangeBehavior* const current = CurrentChangeBehavior::get();
  // Nothing was saved if the constructor returned early. Nested scopes must end in reverse order.
  if (current && m_savedType) current->type(*m_savedType);
}
}
