#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Visitor/Visitor.h"
#include "DataModel/entity/Impl/EntitySubjects.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Objects/AddIn.h"

namespace Qv {
struct EntityMetaType::OlderMemberSet {
  std::uint32_t version;
  MemberSet set;
  OlderMemberSet* pNext;
};

EntityMetaType::EntityMetaType(const std::string& addInId, const UniqueString* pIdentifier, const std::string& name,
                               std::uint32_t version, const UniqueString* pBaseIdentifier, EType type)
    : MetaType(pIdentifier, name, version, pBaseIdentifier, addInId),
      m_pMemberSet(std::make_unique<MemberSet>()),
      m_type(type) {
  m_pMemberSet->meta(this);
}

EntityMetaType::~EntityMetaType() {
  for (OlderMemberSet* pOlder = m_pOlderMemberSets; pOlder;) delete std::exchange(pOlder, pOlder->pNext);
}

StrongRefCreator<Entity> EntityMetaType::create(Segment* pSegment) {
  return onCreate(pSegment, pSegment->impl()->_getAndIncrementNextAvailableId());
}

std::uint64_t EntityMetaType::onSizeInBytes() const { return sizeof(Entity); }

Status EntityMetaType::onLoadFromUndoStream(Visitor* pVisitor, Entity* pEntity) {
  pVisitor->visitOnly(Entity::extractIVisitable(pEntity));
  return pVisitor->visitorStatus();
}

EntityMetaType* EntityMetaType::baseType() const {
  if (!baseIdentifier()) return nullptr;
  EntityMetaType* pBase = m_pBaseType.load(std::memory_order_relaxed);
  if (!pBase) {
    pBase = dynamic_cast<EntityMetaType*>(MetaTypeMgr::get()->metaType(baseIdentifier()));
    m_pBaseType.store(pBase, std::memory_order_relaxed);
  }
  return pBase;
}

// ---- member sets ----

MemberSet* EntityMetaType::memberSet(std::uint32_t version) const {
  if (version == Entity::NOT_MIGRATING_VERSION || version == this->version()) return m_pMemberSet.get();
  OlderMemberSet* pOlder = m_pOlderMemberSets.load(std::memory_order_acquire);
  while (pOlder && pOlder->version != version) pOlder = pOlder->pNext;
  return pOlder ? &pOlder->set : nullptr;
}

MemberSet* EntityMetaType::baseMemberSet() const {
  const EntityMetaType* const pBase = baseType();
  return pBase ? pBase->m_pMemberSet.get() : nullptr;
}

void EntityMetaType::markCoreAddIn() {
  const AddIn* const pAddIn = AddInMgr::get()->addIn(addInIdentifier());
  if (pAddIn && pAddIn->isCoreAddIn()) type(eCore);
}

void EntityMetaType::onMigratingMemberSet(Entity*, std::uint32_t, MemberSet*) {}

void EntityMetaType::migratingMemberSetIfNeeded(Entity* pEntity, std::uint32_t ver) {
  QV_CHECK(ver < version());
  if (memberSet(ver)) return;
  const ScopedLock lock(m_pMemberSet->mutex(), ScopedLock::eWriter, 0, 0);
  if (memberSet(ver)) return;
  auto pOlder = std::make_unique<OlderMemberSet>();
  pOlder->version = ver;
  pOlder->set.meta(this);
  onMigratingMemberSet(pEntity, ver, &pOlder->set);
  const UniqueString* const pBaseId = pEntity->segment()->persistedBaseMetaTypeId(this);
  if (const auto* const pBase = dynamic_cast<EntityMetaType*>(MetaTypeMgr::get()->metaType(pBaseId)))
    pOlder->set.base(pBase->m_pMemberSet.get());
  pOlder->set.markReady();
  pOlder->pNext = m_pOlderMemberSets;
  m_pOlderMemberSets.store(pOlder.release(), std::memory_order_release);
}

void EntityMetaType::prepareMigration(Entity* pEntity) {
  const Segment* const pSegment = pEntity->segment();
  if (!pSegment->impl()->storesOlderTypes()) return;
  const std::uint32_t stored = pSegment->persistedMetaTypeVersion(this);
  if (stored >= version() || !pSegment->asset()->isMigrating()) return;
  pEntity->migratingVersion(this, stored);
  migratingMemberSetIfNeeded(pEntity, stored);
  pEntity->markMigrating();
}

// ---- callbacks ----

void EntityMetaType::dataModelCallback(DataModelCallback* pCallback) {
  QV_CHECK(pCallback);
  m_pCallback = pCallback;
}

// Two threads may compute an answer at once; it is the same.
bool EntityMetaType::cached(CachedAnswer& answer, bool (DataModelCallback::*should)() const,
                            bool (EntityMetaType::*ask)() const) const {
  if (answer.known.load(std::memory_order_acquire)) return answer.value;
  const EntityMetaType* const pBase = baseType();
  const bool value = (m_pCallback && (m_pCallback->*should)()) || (pBase && (pBase->*ask)());
  answer.value = value;
  answer.known.store(true, std::memory_order_release);
  return value;
}

bool EntityMetaType::needsPreSaveSegment() const {
  return cached(m_preSaveSegment, &DataModelCallback::shouldPerformPreSegmentSave, &EntityMetaType::needsPreSaveSegment);
}
bool EntityMetaType::needsPostLoadSegment() const {
  return cached(m_postLoadSegment, &DataModelCallback::shouldPerformPostSegmentLoad,
                &EntityMetaType::needsPostLoadSegment);
}
bool EntityMetaType::needsPreCloneCopy() const {
  return cached(m_preCloneCopy, &DataModelCallback::shouldPerformPreCloneCopy, &EntityMetaType::needsPreCloneCopy);
}
bool EntityMetaType::needsPostClonePaste() const {
  return cached(m_postClonePaste, &DataModelCallback::shouldPerformPostClonePaste,
                &EntityMetaType::needsPostClonePaste);
}

// Most chains have no callback at all; then the hooks around each entity are one test.
bool EntityMetaType::hasCallbacks() const {
  if (m_callbacks.known.load(std::memory_order_acquire)) return m_callbacks.value;
  const EntityMetaType* const pBase = baseType();
  const bool value = m_pCallback || (pBase && pBase->hasCallbacks());
  m_callbacks.value = value;
  if (m_pMemberSet->isReady() || value) m_callbacks.known.store(true, std::memory_order_release);
  return value;
}

std::uint32_t EntityMetaType::storedVersion(const Entity* pEntity) const {
  if (!pEntity->isMigrating()) return version();
  const std::uint32_t stored = pEntity->segment()->persistedMetaTypeVersion(this);
  return stored == Entity::NOT_MIGRATING_VERSION ? version() : stored;
}

void EntityMetaType::onPreSave(Entity* pEntity, IWriteStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (EntityMetaType* const pBase = baseType()) pBase->onPreSave(pEntity, pStream, context);
  if (m_pCallback) m_pCallback->preSave(pEntity, pStream, context);
}

void EntityMetaType::onPostSave(Entity* pEntity, IWriteStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (EntityMetaType* const pBase = baseType()) pBase->onPostSave(pEntity, pStream, context);
  if (m_pCallback) m_pCallback->postSave(pEntity, pStream, context);
}

void EntityMetaType::onPreLoad(Entity* pEntity, const IReadStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (EntityMetaType* const pBase = baseType()) pBase->onPreLoad(pEntity, pStream, context);
  if (m_pCallback) m_pCallback->preLoad(pEntity, storedVersion(pEntity), pStream, context);
}

void EntityMetaType::onPostLoad(Entity* pEntity, const IReadStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (EntityMetaType* const pBase = baseType()) pBase->onPostLoad(pEntity, pStream, context);
  if (!m_pCallback) return;
  m_pCallback->postLoad(pEntity, storedVersion(pEntity), pStream, context);
  if (!context.isCloning() && !pEntity->isTransacting() && needsPostLoadSegment())
    pEntity->segment()->addPostSegmentLoadCallback(pEntity);
}

void EntityMetaType::onPostMigrate(Entity* pEntity, const IReadStreamBase* pStream, const VisitorContext& context) {
  const std::uint32_t stored = storedVersion(pEntity);
  pEntity->onPostMigrate();
  if (m_pCallback) m_pCallback->postMigrate(pEntity, stored, pStream, context);
}

void EntityMetaType::preSaveSegment(Entity* pEntity) {
  for (EntityMetaType* pType = this; pType; pType = pType->baseType())
    if (pType->m_pCallback) pType->m_pCallback->preSegmentSave(pEntity);
}

void EntityMetaType::restoreSubscriptions(Entity* pEntity) {
  EntitySubjects* const pSubjects = pEntity->m_pSubjects;
  if (pSubjects && pSubjects->isRestorationPending()) pSubjects->restoreSubscriptions();
}

void EntityMetaType::postLoadSegment(Entity* pEntity) {
  restoreSubscriptions(pEntity);
  for (EntityMetaType* pType = this; pType; pType = pType->baseType())
    if (pType->m_pCallback) pType->m_pCallback->postSegmentLoad(pEntity);
}

void EntityMetaType::preCloneCopy(Entity* pEntity, CloningStream* pStream, CloningContext* pContext) {
  for (EntityMetaType* pType = this; pType; pType = pType->baseType())
    if (pType->m_pCallback) pType->m_pCallback->preCloneCopy(pEntity, pStream, pContext);
}

void EntityMetaType::postClonePaste(Entity* pEntity, CloningStream* pStream, CloningContext* pContext) {
  for (EntityMetaType* pType = this; pType; pType = pType->baseType())
    if (pType->m_pCallback) pType->m_pCallback->postClonePaste(pEntity, pStream, pContext);
}

// ---- the meta type of Entity itself ----

namespace {
class EntityMetaTypeConcrete : public EntityMetaType {
public:
  EntityMetaTypeConcrete()
      : EntityMetaType({}, UniqueString::find("98542EB9-A4F2-4137-A808-DBB5B3CD6159", true), "EntityMetaType", 0, nullptr,
                       eConcrete) {}

protected:
  StrongRefCreator<Entity> onCreate(Segment*, uint64) override { return {}; }
};
}

EntityMetaType* Entity::staticMetaType() {
  static EntityMetaTypeConcrete metaType;
  return &metaType;
}
}
