/*
 * Numbers the entity classes, creates their entities, readies older ones for migration and passes
 * load, save and clone events to callbacks. Creation runs through create(), which leaves the
 * making to onCreate() and then reports the new entity to its segment. When a record in the
 * segment's file is older than the class, prepareMigration() sets the entity up for it, and
 * storedVersion() tells the load callbacks which version they deal with. The save and load hooks
 * climb to the base class's meta type before they run their own callback. The identifier numbers
 * index one shared list that only grows.
 */
#include "DataModel/entity/EntityMetaType.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Objects/AddIn.h"

#include <tbb/concurrent_vector.h>

namespace Qv {
namespace {
// The list is allocated once and never deleted, so numbers can still be looked up while static
// objects are destroyed. The null at index 0 keeps 0 free: the first identifier added gets 1.
tbb::concurrent_vector<const UniqueString*>& identifiers() {
  static auto& identifiers = *new tbb::concurrent_vector<const UniqueString*>{nullptr};
  return identifiers;
}

// push_back() returns the position of the new element itself, so two threads that register classes
// at once get different numbers. Using size() afterwards could count the other thread's element
// too.
std::uint32_t takeNumber(const UniqueString* identifier) {
  return static_cast<std::uint32_t>(identifiers().push_back(identifier) - identifiers().begin());
}
}

EntityMetaType::EntityMetaType(const std::string& addInId, const UniqueString* identifier, const std::string& name,
                               std::uint32_t version, const UniqueString* baseIdentifier, EType type)
    : MetaType(identifier, name, version, baseIdentifier, addInId),
      m_type(type),
      m_identifierNumber(takeNumber(identifier)) {
  memberSet()->meta(this);
}

// There is no range check. The number must be 0 or come from identifierNumber().
const UniqueString* EntityMetaType::identifierWithNumber(std::uint32_t number) { return identifiers()[number]; }

StrongRefCreator<Entity> EntityMetaType::create(Segment* segment) {
  // This comes before the id is taken, so that no id is used up if it throws.
  segment->impl()->beforeChange();
  return create(segment, segment->impl()->_getAndIncrementNextAvailableId());
}

// Uses the given id and leaves the segment's id counter alone, as make() needs for stored
// entities. A null from onCreate() is passed on without noteComplete(), so the caller has to test
// for it.
StrongRefCreator<Entity> EntityMetaType::create(Segment* segment, uint64 id) {
  StrongRefCreator<Entity> entity = onCreate(segment, id);
  if (entity) segment->impl()->noteComplete(entity.target());
  return entity;
}

std::uint64_t EntityMetaType::onSizeInBytes() const { return sizeof(Entity); }

Status EntityMetaType::onLoadFromUndoStream(Visitor* visitor, Entity* entity) {
  visitor->visitOnly(Entity::extractIVisitable(entity));
  return visitor->visitorStatus();
}

// ---- member sets ----

MemberSet* EntityMetaType::baseMemberSet() const {
  const EntityMetaType* const base = baseType();
  return base ? base->memberSet() : nullptr;
}

// The class stays unmarked if its add-in isn't found. The bit joins those already set: eConcrete
// (2) becomes 6.
void EntityMetaType::markCoreAddIn() {
  const AddIn* const addIn = AddInMgr::get()->addIn(addInIdentifier());
  if (addIn && addIn->isCoreAddIn()) type(eCore);
}

void EntityMetaType::onMigratingMemberSet(Entity*, std::uint32_t, MemberSet*) {}

void EntityMetaType::onCreateMigrationHelper(Entity*) {}

void EntityMetaType::migratingMemberSetIfNeeded(Entity* entity, std::uint32_t ver) {
  QV_CHECK(ver < version());
  makeOlderMemberSet(ver, [&](MemberSet* set) { onMigratingMemberSet(entity, ver, set); });
}

// Prepares the entity for reading an older version. Only the records in the segment's file can be old, not the streams
// of an undo or a paste.
void EntityMetaType::prepareMigration(Entity* entity) {
  const SegmentImpl& segment = *entity->segment()->impl();
  if (!segment.storesOlderTypes() || !segment.isBulkLoading()) return;
  const std::uint32_t stored = segment.persistedMetaTypeVersion(this);
  // With version() 5, a stored 3 goes on to migrate, and a stored 5 stops here.
  if (stored >= version()) return;
  // The version is set before the hooks run, so that they work on an entity that already has it.
  // The mark comes last and is left out if a hook throws.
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

// Asks about this class alone, since each class of an entity has its own version. If the segment
// answers NOT_MIGRATING_VERSION, the current version counts, even though the entity is migrating.
std::uint32_t EntityMetaType::storedVersion(const Entity* entity) const {
  if (!entity->isMigrating()) return version();
  const std::uint32_t stored = entity->segment()->persistedMetaTypeVersion(this);
  return stored == Entity::NOT_MIGRATING_VERSION ? version() : stored;
}

void EntityMetaType::onPreSave(Entity* entity, IWriteStreamBase* stream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (EntityMetaType* const base = baseType()) base->onPreSave(entity, stream, context);
  if (m_pCallback) m_pCallback->preSave(entity, stream, context);
}

void EntityMetaType::onPostSave(Entity* entity, IWriteStreamBase* stream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (EntityMetaType* const base = baseType()) base->onPostSave(entity, stream, context);
  if (m_pCallback) m_pCallback->postSave(entity, stream, context);
}

void EntityMetaType::onPreLoad(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (EntityMetaType* const base = baseType()) base->onPreLoad(entity, stream, context);
  if (m_pCallback) m_pCallback->preLoad(entity, storedVersion(entity), stream, context);
}

void EntityMetaType::onPostLoad(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (EntityMetaType* const base = baseType()) base->onPostLoad(entity, stream, context);
  // Without a callback of its own, the class needn't register the entity below. A base class that
  // has one did so in the call above.
  if (!m_pCallback) return;
  m_pCallback->postLoad(entity, storedVersion(entity), stream, context);
  if (!context.isCloning() && !entity->isTransacting() && needsPostLoadSegment())
    entity->segment()->addPostSegmentLoadCallback(entity);
}

void EntityMetaType::onPostMigrate(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context) {
  // Must be read before entity->onPostMigrate(). Once the entity no longer counts as migrating,
  // storedVersion() returns the current version.
  const std::uint32_t stored = storedVersion(entity);
  entity->onPostMigrate();
  if (m_pCallback) m_pCallback->postMigrate(entity, stored, stream, context);
}

void EntityMetaType::preSaveSegment(Entity* entity) {
  forEachCallback([&](DataModelCallback& callback) { callback.preSegmentSave(entity); });
}

void EntityMetaType::postLoadSegment(Entity* entity) {
  forEachCallback([&](DataModelCallback& callback) { callback.postSegmentLoad(entity); });
}

void EntityMetaType::preCloneCopy(Entity* entity, CloningStream* stream, CloningContext* context) {
  forEachCallback([&](DataModelCallback& callback) { callback.preCloneCopy(entity, stream, context); });
}

void EntityMetaType::postClonePaste(Entity* entity, CloningStream* stream, CloningContext* context) {
  forEachCallback([&](DataModelCallback& callback) { callback.postClonePaste(entity, stream, context); });
}

// ---- the meta type of Entity itself ----

namespace {
// Entity has no base class, and onCreate() returns null, so no plain Entity can be made. As the
// type isn't abstract, make() gets as far as create() and then throws. With version 0, no stored
// version is lower, so prepareMigration() never migrates for it.
class EntityMetaTypeConcrete : public EntityMetaType {
public:
  EntityMetaTypeConcrete()
      : EntityMetaType({}, UniqueString::find("98542EB9-A4F2-4137-A808-DBB5B3CD6159", true), "EntityMetaType", 0,
                       nullptr, eConcrete) {}

protected:
  StrongRefCreator<Entity> onCreate(Segment*, uint64) override { return {}; }
};
}

EntityMetaType* Entity::s_metaType() {
  static EntityMetaTypeConcrete metaType;
  return &metaType;
}
}
