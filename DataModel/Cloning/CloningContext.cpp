/*
 * Supplies the defaults of a context, which relate no entities, and gives out random ids that it
 * remembers for each old id, even across pastes.
 */
#include "DataModel/Cloning/CloningContext.h"

#include "Platform/Base/Uuid.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(CloningContext, "Qv::CloningContext")

CloningContext::~CloningContext() = default;

bool CloningContext::relatedEntitiesToClone(const PassiveRef<Entity>&, RelatedEntities&) { return false; }

void CloningContext::prepareForNextPaste() {
  m_relatedSegmentsCloned.clear();
  m_bProcessingFinalCallbacks = false;
}

std::wstring CloningContext::allocNewPid(const std::wstring& pid) {
  const auto [entry, isNew] = m_pidMap.try_emplace(pid);
  // The null context asks for a fresh id. Passing this object instead would find the new, still
  // empty entry.
  if (isNew) entry->second = allocNewPid(nullptr, pid);
  return entry->second;
}

std::wstring CloningContext::allocNewPid(CloningContext* context, const std::wstring& pid) {
  return context ? context->allocNewPid(pid) : fromUuid(UuidGenerator::generateRandomUuid());
}
}
