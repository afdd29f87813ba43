/*
 * Owns a counted target, or a description from which the target can be found later. resolve()
 * turns a pending reference into an owning one and drops the description. While a backup has data
 * on loan, resolveBesideBackup() keeps the description and only adds the target, so a reference
 * can hold both for a time; the next resolve() after that cleans up. Setters and assignments
 * change the fields before they release the old target, because the release can run code that
 * reaches this reference again.
 */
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
// With a segment the reference starts out pending, even if the entity is already in memory; the
// lookup waits for the first use. Without one it is null and the id is ignored.
StrongRefBase::StrongRefBase(Segment* segment, uint64 entityId) {
  if (segment) m_pXSegRef = new XSegEntityRef(segment, entityId);
  IIdleHandler::tick();
}

StrongRefBase::StrongRefBase(const PassiveRefBase& other) : StrongRefBase(other.getSegment(), other.getEntityId()) {}

void StrongRefBase::copyPending(const StrongRefBase& other) {
  m_pXSegRef = new XSegEntityRef(*other.m_pXSegRef);
  // resolveBesideBackup() may have stored a target beside the description, so the copy takes both
  // and counts the target for itself. The load is atomic to match that store.
  m_pTarget = std::atomic_ref(other.m_pTarget).load();
  addRef(m_pTarget);
}

void StrongRefBase::deleteXSegRef() const { delete std::exchange(m_pXSegRef, nullptr); }

// These functions release the old target last, since it may own the new target or this reference.
void StrongRefBase::setTarget(const RefCounted* target) {
  // The description goes even when the target is unchanged, since a reference can hold both after
  // a backup.
  if (m_pXSegRef) deleteXSegRef();
  if (target == m_pTarget) return;
  // The new target is counted before the old one is released; otherwise releasing an owner could
  // free the new target too.
  addRef(target);
  decRef(std::exchange(m_pTarget, const_cast<RefCounted*>(target)));
}

void StrongRefBase::setXSegRef(XSegEntityRef* ref) {
  delete std::exchange(m_pXSegRef, ref);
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
  // Both fields leave the source before anything is released, so the source is already null if the
  // release destroys or reads it.
  XSegEntityRef* const ref = std::exchange(other.m_pXSegRef, nullptr);
  RefCounted* const target = std::exchange(other.m_pTarget, nullptr);
  delete std::exchange(m_pXSegRef, ref);
  decRef(std::exchange(m_pTarget, target));
  return *this;
}

StrongRefBase& StrongRefBase::swap(StrongRefBase& other) noexcept {
  std::swap(m_pTarget, other.m_pTarget);
  std::swap(m_pXSegRef, other.m_pXSegRef);
  return other;
}

void StrongRefBase::setTarget(Segment* segment, uint64 entityId) {
  setXSegRef(segment ? new XSegEntityRef(segment, entityId) : nullptr);
}

void StrongRefBase::setTarget(Segment* source, const boost::uuids::uuid& documentUuid, const std::wstring& documentUrn,
                              const std::wstring& assetGuid, unsigned int segmentId, uint64 entityId,
                              const std::string& metaTypeId) {
  setXSegRef(documentUuid.is_nil()
                 ? nullptr
                 : new XSegEntityRef(source, documentUuid, documentUrn, assetGuid, segmentId, entityId, metaTypeId));
}

void StrongRefBase::setTarget(Segment* source, std::shared_ptr<LinkInfo> link, const std::wstring& assetGuid,
                              unsigned int segmentId, uint64 entityId, const std::string& metaTypeId) {
  setXSegRef(link ? new XSegEntityRef(source, std::move(link), assetGuid, segmentId, entityId, metaTypeId) : nullptr);
}

RefCounted* StrongRefBase::resolveAndValidate() const {
  // Must be read before get(), since resolving deletes the description and the reference would no
  // longer look pending.
  const bool wasPending = m_pXSegRef != nullptr;
  RefCounted* const target = get();
  Utility::DereferenceGuard::validateDereferenceImpl(interfaceOf<Entity>(target), /*checkMigration*/ wasPending);
  return target;
}

// Needs a description whenever m_pTarget is null. If nothing is found, the description stays and a
// later call tries again.
RefCounted* StrongRefBase::resolve() const {
  if (AutoSaveGate::isAnythingLent()) return resolveBesideBackup();
  if (m_pTarget) {
    // The target was stored beside a backup that has since ended, so the description is no longer
    // needed.
    deleteXSegRef();
  } else if (Entity* const found = m_pXSegRef->resolveToOwn()) {
    addRef(found);
    deleteXSegRef();
    m_pTarget = found;
  }
  return m_pTarget;
}

// The backup may be reading the description, so it stays. But the reference already keeps its target alive, since the
// caller may rely on that.
RefCounted* StrongRefBase::resolveBesideBackup() const {
  const std::atomic_ref target(m_pTarget);
  if (RefCounted* const owned = target.load()) return owned;
  Entity* const found = m_pXSegRef->resolveToOwn();
  if (found && !AutoSaveGate::isBackupThread()) {
    // Counted before it is published, so a thread that loads the pointer finds a target this
    // reference already owns. The backup thread skips this and returns the entity without storing
    // it.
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
  const Entity* entity = nullptr;
  const XSegEntityRef* pending = nullptr;

  // A target in memory wins over a description. A description that names nothing counts as null,
  // and the other getters may only be called when isNull() is false.
  Named(const RefCounted* target, const XSegEntityRef* ref) {
    if (target)
      entity = static_cast<const Entity*>(target);
    else if (ref && ref->isNotNull())
      pending = ref;
  }
  bool isNull() const { return !entity && !pending; }
  unsigned int segmentId() const {
    if (pending) return pending->targetSegmentId();
    // An entity outside a segment sorts as segment 0 with a nil asset.
    return entity->segment() ? entity->segment()->id() : 0;
  }
  uint64 id() const { return entity ? entity->id() : pending->targetEntityId(); }
  boost::uuids::uuid assetGuid() const {
    if (pending) return fromString(pending->targetAssetGuid());
    const Asset* const asset = entity->segment() ? entity->asset() : nullptr;
    return asset ? asset->guid() : boost::uuids::uuid{};
  }
};
}

int StrongRefBase::_order(const StrongRefBase& a, const StrongRefBase& b) {
  const RefCounted* const first = a.get();
  const RefCounted* const second = b.get();
  if (first && first == second) return 0;
  const RefCounted* const any = first ? first : second;
  // Objects that are not entities have no ids to compare, so their addresses decide.
  if (any && !any->isSameOrDerivedFrom(Entity::interfaceId())) return compareForOrder(first, second);
  // The descriptions are read only now, after both get() calls, because resolving may have deleted
  // them.
  const Named left(first, a.m_pXSegRef), right(second, b.m_pXSegRef);
  if (left.isNull() || right.isNull()) return compareForOrder(!left.isNull(), !right.isNull());
  // The same keys as in PassiveRefBase::_order(): segment 2 with entity 5 comes before segment 2
  // with entity 8, and the asset counts only if both are equal.
  if (const int order = compareForOrder(left.segmentId(), right.segmentId())) return order;
  if (const int order = compareForOrder(left.id(), right.id())) return order;
  if (const int order = compareForOrder(left.assetGuid(), right.assetGuid())) return order;
  if (left.pending && right.pending) return XSegEntityRef::_order(*left.pending, *right.pending);
  return compareForOrder(first, second);  // two versions of a document can hold the same entity
}

// A null reference counts as not loaded here, whereas a null passive reference counts as loaded.
bool StrongRefBase::isTargetLoaded() const { return m_pXSegRef ? m_pXSegRef->isTargetLoaded() : m_pTarget != nullptr; }
bool StrongRefBase::isUptoDate() const { return !m_pXSegRef || m_pXSegRef->isUptoDate(); }

void StrongRefBase::loadTarget(Status& status) {
  if (!m_pXSegRef) return;
  AutoSaveGate::pass(nullptr);
  m_pXSegRef->loadTarget(status);
  RefCounted* const target = status.isOk() ? m_pXSegRef->resolve() : nullptr;
  if (target) setTarget(target);  // else the reference stays pending, since an undo may bring the entity back
}

RefCounted* StrongRefBase::targetOfType(const StrongRefBase& source, const MetaType* metaType) {
  RefCounted* const target = source.get();
  // The target must be known to be an entity before the cast below. Null and other counted objects
  // give null, as does an entity of an unrelated type.
  if (!target || !target->isSameOrDerivedFrom(Entity::interfaceId())) return nullptr;
  return MetaType::isBaseOrSame(metaType, static_cast<Entity*>(target)->metaType()) ? target : nullptr;
}
}
