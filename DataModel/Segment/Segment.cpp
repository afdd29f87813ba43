/*
 * The facade of a segment, which holds almost no logic: calls go through impl() to the SegmentImpl
 * that has the data, and the create overloads first work out a type and a name. The facade
 * outlives its SegmentImpl, and once the segment is closed impl() returns null. Only rootEntity
 * tests for that; the other forwarding methods need an open segment. The two callback methods at
 * the end pass their request to the loader of a running load.
 */
#include "DataModel/Segment/Segment.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/MultiThread/SegmentDataLoader.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"

namespace Qv {
std::atomic<std::int32_t> Segment::s_nObjectCount = 0;

Segment* Segment::create(Asset* asset, const std::string& name, SegmentType* type, bool) {
  return SegmentImpl::create(asset, name, type);
}
// The kind is looked up for this asset, because asset types differ in the segment types they have.
// A failed lookup is not handled here: the null type goes on to SegmentImpl::create, which refuses
// it.
Segment* Segment::create(Asset* asset, const std::string& name, SegmentType::EVelkornType type, bool) {
  return SegmentImpl::create(asset, name, SegmentTypeMgr::get()->segmentType(asset, type));
}
// The test for null only protects the call of identifier(). A null type still reaches
// SegmentImpl::create, with an empty name, so that the refusal happens in one place.
Segment* Segment::create(Asset* asset, SegmentType* type, bool) {
  return SegmentImpl::create(asset, type ? type->identifier() : std::string(), type);
}
Segment* Segment::create(Asset* asset, SegmentType::EVelkornType type, bool) {
  return create(asset, SegmentTypeMgr::get()->segmentType(asset, type));
}
// The caller supplies the id, since a stored segment has to keep the one it had when it was saved.
Segment* Segment::create(Asset* asset, unsigned int id, const std::string& name, SegmentType* type) {
  return SegmentImpl::create(asset, id, name, type);
}
Segment* Segment::makeTransientStandalone(const std::string& name) { return SegmentImpl::createStandalone(name); }
bool Segment::close() { return impl()->close(); }

unsigned int Segment::standaloneSegments() { return SegmentImpl::standaloneSegments(); }
Segment* Segment::standaloneSegment(unsigned int index) { return SegmentImpl::standaloneSegment(index); }
Segment* Segment::standaloneSegment(const std::string& name) { return SegmentImpl::standaloneSegment(name); }

Asset* Segment::asset() const { return impl()->asset(); }
// A standalone segment has no asset, so the test makes its document null too.
Document* Segment::document() const { return asset() ? asset()->document() : nullptr; }
SegmentType* Segment::segmentType() const { return impl()->segmentType(); }
unsigned int Segment::id() const { return impl()->id(); }
unsigned int Segment::sessionWideID() const { return impl()->sessionWideID(); }
const std::string& Segment::userName() const { return impl()->userName(); }
const std::wstring& Segment::uniqueName() const { return impl()->uniqueName(); }
std::wstring Segment::toString() const { return impl()->toString(); }
bool Segment::isTransient() const { return impl()->isTransient(); }
bool Segment::isTransactable() const { return impl()->isTransactable(); }
bool Segment::isTransacting() const { return impl()->isTransacting(); }
bool Segment::isStandalone() const { return impl()->isStandalone(); }
bool Segment::isMetaLoaded() const { return impl()->isMetaLoaded(); }
bool Segment::isBulkLoaded() const { return impl()->isBulkLoaded(); }
bool Segment::isBulkLoading() const { return impl()->isBulkLoading(); }
bool Segment::existsOnDisk() const { return impl()->existsOnDisk(); }
SegmentAdapter* Segment::adapter() const { return impl()->adapter(); }
void Segment::adapter(SegmentAdapter* adapter) { impl()->adapter(adapter); }
EntityEventSource* Segment::entityEventSource() { return &impl()->entityEventSource(); }

// The result is a strong reference and keeps the entity alive. Let it go before the segment
// closes, or the close reports a leak.
StrongRef<Entity> Segment::entity(uint64 id) const { return impl()->_entity(id); }
unsigned int Segment::entities() const { return impl()->entities(); }
void Segment::entities(std::vector<StrongRef<Entity>>& entities) const { impl()->entities(entities); }
uint64 Segment::getHighestId() const { return impl()->getHighestId(); }
// The id given counts as taken: after resetHighestId(100) the next entity gets at least 101. If
// the counter already stands at 500, it stays there.
void Segment::resetHighestId(uint64 id) { impl()->_resetNextAvailableId(id); }

void Segment::addRoot(StrongRef<Entity> entity, const std::string& name) { impl()->addRoot(entity, name); }
void Segment::removeRoot(const std::string& name) { impl()->removeRoot(name); }
StrongRef<Entity> Segment::rootEntity(const std::string& name) const {
  // Reads the atomic pointer once, so that the test and the call use the same value. A closed
  // segment gives an empty reference.
  const SegmentImpl* const implementation = impl();
  return implementation ? implementation->rootEntity(name) : StrongRef<Entity>();
}
unsigned int Segment::rootEntities() const { return impl()->rootEntities(); }
void Segment::rootEntities(std::vector<StrongRef<Entity>>& entities) const { impl()->rootEntities(entities); }
void Segment::rootEntityIds(std::vector<std::string>& names) const { impl()->rootEntityIds(names); }

void Segment::loadMeta(Status& status) { impl()->loadMeta(status); }
// Failures arrive differently from those of loadMeta: that one throws for damaged data, while this
// one reports through the status, which the caller has to check.
void Segment::loadBulk(Status& status) { impl()->loadBulk(status); }
void Segment::unloadBulk() { impl()->unloadBulk(); }
void Segment::save(Status& status) { impl()->save(status); }

bool Segment::isMigrating() const { return impl()->isMigrating(); }
void Segment::markMigrating() { impl()->markMigrating(); }
SegmentMigrator* Segment::segmentMigrator(const std::string& name) { return impl()->segmentMigrator(name); }
// Instance and class together identify the helper, so unregisterMigrationHelper needs the same
// pair.
void Segment::registerMigrationHelper(void* instance, MetaType* metaType, MigrationHelper* helper) {
  impl()->registerMigrationHelper(instance, metaType, helper);
}
void Segment::unregisterMigrationHelper(void* instance, MetaType* metaType) {
  impl()->unregisterMigrationHelper(instance, metaType);
}
MigrationStateValidator* Segment::getMigrationStateValidator() const { return impl()->getMigrationStateValidator(); }
std::uint32_t Segment::persistedMetaTypeVersion(const MetaType* metaType) const {
  return impl()->persistedMetaTypeVersion(metaType);
}
const UniqueString* Segment::persistedBaseMetaTypeId(const MetaType* metaType) const {
  return impl()->persistedBaseMetaTypeId(metaType);
}

// ---- steps after a load ----

void Segment::addPostSegmentLoadCallback(Entity* entity) {
  // The loader is null when no load is running, and the request is then dropped. Hooks can
  // therefore ask without checking isBulkLoading first.
  if (SegmentDataLoader* const loader = impl()->segmentDataLoader()) loader->addEntityCallback(entity);
}

void Segment::addPostSegmentLoadCallback(void* value, ValueMetaType* metaType, Segment* segment) {
  // The loader is that of this segment; the segment in the argument is just passed along with the
  // value.
  if (SegmentDataLoader* const loader = impl()->segmentDataLoader())
    loader->addValueInstanceCallback(value, metaType, segment);
}
}
