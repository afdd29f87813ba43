#include "DataModel/Refs/StrongRef.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/ValidateDereference.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/Tasks.h"
#include "Platform/Objects/InterfaceOf.h"

#include <atomic>

namespace Qv {
StrongRefBase::StrongRefBase(Segment* pSegment, uint64 entityId) {
  if (pSegment) m_pXSegRef = new XSegEntityRef(pSegment, entityId);
  IIdleHandler::tick();
}

StrongRefBase::StrongRefBase(const PassiveRefBase& other) : StrongRefBase(other.getSegment(), other.getEntityId()) {}

void StrongRefBase::copyPending(const StrongRefBase& other) {
  m_pXSegRef = new XSegEntityRef(*other.m_pXSegRef);
  m_pTarget = std::atomic_ref(other.m_pTarget).load();
  addRef(m_pTarget);
}

void StrongRefBase::deleteXSegRef() const { delete std::exchange(m_pXSegRef, nullptr); }

// The old target is released last in all of these: it may be what keeps the new one, or this reference, alive.
void StrongRefBase::setTarget(const RefCounted* pTarget) {
  if (m_pXSegRef) deleteXSegRef();
  if (pTarget == m_pTarget) return;
  addRef(pTarget);
  decRef(std::exchange(m_pTarget, const_cast<RefCounted*>(pTarget)));
}

void StrongRefBase::setXSegRef(XSegEntityRef* pRef) {
  delete std::exchange(m_pXSegRef, pRef);
  decRef(std::exchange(m_pTarget, nullptr));
}

StrongRefBase& StrongRefBase::operator=(const StrongRefBase& other) {
  if (!other.m_pXSegRef)
    setTarget(other.m_pTarget);
  else if (&other != this)
    *this = StrongRefBase(other);
  return *this;
}

StrongRefBase& StrongRefBase::operator=(StrongRefBase&& other) noexcept {
  if (&other == this) return *this;
  XSegEntityRef* const pRef = std::exchange(other.m_pXSegRef, nullptr);
  RefCounted* const pTarget = std::exchange(other.m_pTarget, nullptr);
  delete std::exchange(m_pXSegRef, pRef);
  decRef(std::exchange(m_pTarget, pTarget));
  return *this;
}

StrongRefBase& StrongRefBase::swap(StrongRefBase& other) noexcept {
  std::swap(m_pTarget, other.m_pTarget);
  std::swap(m_pXSegRef, other.m_pXSegRef);
  return other;
}

void StrongRefBase::setTarget(Segment* pSegment, uint64 entityId) {
  setXSegRef(pSegment ? new XSegEntityRef(pSegment, entityId) : nullptr);
}

void StrongRefBase::setTarget(Segment* pSource, const boost::uuids::uuid& documentUuid, const std::wstring& documentUrn,
                              const std::wstring& assetGuid, unsigned int segmentId, uint64 entityId,
                              const std::string& metaTypeId) {
  setXSegRef(documentUuid.is_nil()
                 ? nullptr
                 : new XSegEntityRef(pSource, documentUuid, documentUrn, assetGuid, segmentId, entityId, metaTypeId));
}

void StrongRefBase::setTarget(Segment* pSource, std::shared_ptr<LinkInfo> pLink, const std::wstring& assetGuid,
                              unsigned int segmentId, uint64 entityId, const std::string& metaTypeId) {
  setXSegRef(pLink ? new XSegEntityRef(pSource, std::move(pLink), assetGuid, segmentId, entityId, metaTypeId)
                   : nullptr);
}

RefCounted* StrongRefBase::resolveAndValidate() const {
  const bool wasPending = m_pXSegRef != nullptr;
  RefCounted* const target = get();
  Utility::DereferenceGuard::validateDereferenceImpl(interfaceOf<Entity>(target), /*checkMigration*/ wasPending);
  return target;
}

RefCounted* StrongRefBase::resolve() const {
  if (AutoSaveGate::isAnythingLent()) return resolveBesideBackup();
  if (m_pTarget) {
    deleteXSegRef();
  } else if (Entity* const pFound = m_pXSegRef->resolve()) {
    addRef(pFound);
    deleteXSegRef();
    m_pTarget = pFound;
  }
  return m_pTarget;
}

// The record stays for the backup to read. The caller may rely on owning what it was shown, so it gets its count.
RefCounted* StrongRefBase::resolveBesideBackup() const {
  const std::atomic_ref target(m_pTarget);
  if (RefCounted* const owned = target.load()) return owned;
  Entity* const found = m_pXSegRef->resolve();
  if (found && !AutoSaveGate::isBackupThread()) {
    addRef(found);
    target.store(found);
  }
  return found;
}

void StrongRefBase::acceptsTarget(bool (*test)(Entity*)) {
  if (m_pXSegRef) m_pXSegRef->acceptsTarget(test);
}

namespace {
// An entity, or the description of one that isn't in memory.
struct Named {
  const Entity* pEntity = nullptr;
  const XSegEntityRef* pPending = nullptr;

  Named(const RefCounted* pTarget, const XSegEntityRef* pRef) {
    if (pTarget)
      pEntity = static_cast<const Entity*>(pTarget);
    else if (pRef && pRef->isNotNull())
      pPending = pRef;
  }
  bool isNull() const { return !pEntity && !pPending; }
  unsigned int segmentId() const {
    if (pPending) return pPending->targetSegmentId();
    return pEntity->segment() ? pEntity->segment()->id() : 0;
  }
  uint64 id() const { return pEntity ? pEntity->id() : pPending->targetEntityId(); }
  boost::uuids::uuid assetGuid() const {
    if (pPending) return fromString(pPending->targetAssetGuid());
    const Asset* const pAsset = pEntity->segment() ? pEntity->asset() : nullptr;
    return pAsset ? pAsset->guid() : boost::uuids::uuid{};
  }
};
}

int StrongRefBase::_order(const StrongRefBase& a, const StrongRefBase& b) {
  const RefCounted* const pA = a.get();
  const RefCounted* const pB = b.get();
  if (pA && pA == pB) return 0;
  const RefCounted* const pAny = pA ? pA : pB;
  if (pAny && !pAny->isSameOrDerivedFrom(Entity::interfaceId())) return compareForOrder(pA, pB);
  const Named left(pA, a.m_pXSegRef), right(pB, b.m_pXSegRef);
  if (left.isNull() || right.isNull()) return compareForOrder(!left.isNull(), !right.isNull());
  if (const int order = compareForOrder(left.segmentId(), right.segmentId())) return order;
  if (const int order = compareForOrder(left.id(), right.id())) return order;
  if (const int order = compareForOrder(left.assetGuid(), right.assetGuid())) return order;
  if (left.pPending && right.pPending) return XSegEntityRef::_order(*left.pPending, *right.pPending);
  return compareForOrder(pA, pB);  // two versions of a document can hold the same entity
}

bool StrongRefBase::isTargetLoaded() const { return m_pXSegRef ? m_pXSegRef->isTargetLoaded() : m_pTarget != nullptr; }
bool StrongRefBase::isUptoDate() const { return !m_pXSegRef || m_pXSegRef->isUptoDate(); }

void StrongRefBase::loadTarget(Status& status) {
  if (!m_pXSegRef) return;
  AutoSaveGate::pass(nullptr);
  m_pXSegRef->loadTarget(status);
  if (status.isOk()) setTarget(m_pXSegRef->resolve());
}

RefCounted* StrongRefBase::targetOfType(const StrongRefBase& source, const MetaType* pMetaType) {
  RefCounted* const pTarget = source.get();
  if (!pTarget || !pTarget->isSameOrDerivedFrom(Entity::interfaceId())) return nullptr;
  return MetaType::isBaseOrSame(pMetaType, static_cast<Entity*>(pTarget)->metaType()) ? pTarget : nullptr;
}
}
