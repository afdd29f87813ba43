#include "DataModel/entity/EntityMetaType.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Objects/AddIn.h"

namespace Qv {
EntityMetaType::EntityMetaType(const std::string& addInId, const UniqueString* pIdentifier, const std::string& name,
                               std::uint32_t version, const UniqueString* pBaseIdentifier, EType type)
    : MetaType(pIdentifier, name, version, pBaseIdentifier, addInId), m_type(type) {
  memberSet()->meta(this);
}

StrongRefCreator<Entity> EntityMetaType::create(Segment* pSegment) {
  pSegment->impl()->beforeChange();
  return create(pSegment, pSegment->impl()->_getAndIncrementNextAvailableId());
}

StrongRefCreator<Entity> EntityMetaType::create(Segment* segment, uint64 id) {
  StrongRefCreator<Entity> entity = onCreate(segment, id);
  if (entity) segment->impl()->noteComplete(entity.target());
  return entity;
}

std::uint64_t EntityMetaType::onSizeInBytes() const { return sizeof(Entity); }

Status EntityMetaType::onLoadFromUndoStream(Visitor* pVisitor, Entity* pEntity) {
  pVisitor->visitOnly(Entity::extractIVisitable(pEntity));
  return pVisitor->visitorStatus();
}

// ---- member sets ----

MemberSet* EntityMetaType::baseMemberSet() const {
  const EntityMetaType* const pBase = baseType();
  return pBase ? pBase->memberSet() : nullptr;
}

void EntityMetaType::markCoreAddIn() {
  const AddIn* const pAddIn = AddInMgr::get()->addIn(addInIdentifier());
  if (pAddIn && pAddIn->isCoreAddIn()) type(eCore);
}

void EntityMetaType::onMigratingMemberSet(Entity*, std::uint32_t, MemberSet*) {}

void EntityMetaType::onCreateMigrationHelper(Entity*) {}

void EntityMetaType::migratingMemberSetIfNeeded(Entity* entity, std::uint32_t ver) {
  QV_CHECK(ver < version());
  makeOlderMemberSet(ver, [&](MemberSet* set) { onMigratingMemberSet(entity, ver, set); });
}

// Only the segment's own records are old. What an undo or a paste makes later is current.
void EntityMetaType::prepareMigration(Entity* entity) {
  const SegmentImpl& segment = *entity->segment()->impl();
  if (!segment.storesOlderTypes() || !segment.isBulkLoading()) return;
  const std::uint32_t stored = segment.persistedMetaTypeVersion(this);
  if (stored >= version()) return;
  entity->migratingVersion(this, stored);
  onCreateMigrationHelper(entity);
  migratingMemberSetIfNeeded(entity, stored);
  entity->markMigrating();
}

// ---- callbacks ----

bool EntityMetaType::needsPreSaveSegment() const {
  return asksFor(&DataModelCallback::shouldPerformPreSegmentSave, m_preSaveSegment);
}
bool EntityMetaType::needsPostLoadSegment() const {
  return asksFor(&DataModelCallback::shouldPerformPostSegmentLoad, m_postLoadSegment);
}
bool EntityMetaType::needsPreCloneCopy() const {
  return asksFor(&DataModelCallback::shouldPerformPreCloneCopy, m_preCloneCopy);
}
bool EntityMetaType::needsPostClonePaste() const {
  return asksFor(&DataModelCallback::shouldPerformPostClonePaste, m_postClonePaste);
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
  forEachCallback([&](DataModelCallback& callback) { callback.preSegmentSave(pEntity); });
}

void EntityMetaType::postLoadSegment(Entity* pEntity) {
  forEachCallback([&](DataModelCallback& callback) { callback.postSegmentLoad(pEntity); });
}

void EntityMetaType::preCloneCopy(Entity* pEntity, CloningStream* pStream, CloningContext* pContext) {
  forEachCallback([&](DataModelCallback& callback) { callback.preCloneCopy(pEntity, pStream, pContext); });
}

void EntityMetaType::postClonePaste(Entity* pEntity, CloningStream* pStream, CloningContext* pContext) {
  forEachCallback([&](DataModelCallback& callback) { callback.postClonePaste(pEntity, pStream, pContext); });
}

// ---- the meta type of Entity itself ----

namespace {
class EntityMetaTypeConcrete : public EntityMetaType {
public:
  EntityMetaTypeConcrete()
      : EntityMetaType({}, UniqueString::find("98542EB9-A4F2-4137-A808-DBB5B3CD6159", true), "EntityMetaType", 0,
                       nullptr, eConcrete) {}

protected:
  StrongRefCreator<Entity> onCreate(Segment*, uint64) override { return {}; }
};
}

EntityMetaType* Entity::staticMetaType() {
  static EntityMetaTypeConcrete metaType;
  return &metaType;
}
}
