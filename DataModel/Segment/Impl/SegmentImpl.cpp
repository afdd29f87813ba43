/*
 * Keeps the in-memory state of a segment: its entity table, its id counter, its named roots, and
 * its place in a process-wide registry. Construction makes a facade, then sets the id, and
 * enterAsset() makes the segment known to its asset; unregister() marks the facade dead but leaves
 * it in the registry. Ids come from one rising counter plus a list of ranges that it skipped, and
 * the two must be read together. Roots are stored by name and by entity id, and both maps change
 * together under the writer lock.
 */
#include "DataModel/Segment/Impl/SegmentImpl.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/MultiThread/SegmentSaver.h"
#include "DataModel/Refs/LockingPassiveRef.h"
#include "DataModel/Segment/Impl/SegmentBinaryMetaStreamer.h"
#include "DataModel/Segment/SegmentAdapter.h"
#include "DataModel/Segment/TextCommandsContext.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/Impl/EntityBulletin.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Objects/AddIn.h"

#include <algorithm>
#include <deque>

namespace Qv {
// ---- all segments of the process ----

struct SegmentImpl::Registry {
  // Guards the members below. It is separate from the lock word of each segment.
  LockWord lock;
  std::deque<Segment> facades;  // never freed: references may ask a segment that closed long ago whether it lives
  std::vector<Segment*> standalone;
  std::map<std::string, Segment*> standaloneByName;  // the first segment of each name
  // Standalone segments have no asset to number them, so they count up here. Ids of closed
  // segments aren't used again.
  unsigned int nextStandaloneId = 0;

  // A deque that grows at its end doesn't move its elements, so the returned pointer stays valid
  // for the rest of the process.
  Segment* newFacade() {
    const ScopedLock guard(lock, ScopedLock::eWriter);
    return &facades.emplace_back();
  }
};

// The registry is made at the first call and never deleted, so it can still be used while static
// objects are destroyed at exit.
SegmentImpl::Registry& SegmentImpl::registry() {
  static auto& registry = *new Registry;
  return registry;
}

unsigned int SegmentImpl::standaloneSegments() {
  const ScopedLock guard(registry().lock, ScopedLock::eReader);
  return static_cast<unsigned int>(registry().standalone.size());
}

// The count and this lookup lock separately, so a segment that closes in between can make an index
// stale. The result is then null, after an alert.
Segment* SegmentImpl::standaloneSegment(unsigned int index) {
  const ScopedLock guard(registry().lock, ScopedLock::eReader);
  const auto& segments = registry().standalone;
  return QV_CHECK(index < segments.size(), "index < c_standaloneSegments.size()") ? segments[index] : nullptr;
}

Segment* SegmentImpl::standaloneSegment(const std::string& name) {
  const ScopedLock guard(registry().lock, ScopedLock::eReader);
  const auto found = registry().standaloneByName.find(name);
  return found == registry().standaloneByName.end() ? nullptr : found->second;
}

// ---- construction ----

SegmentImpl::SegmentImpl(Asset* asset, const std::string& name, SegmentType* type)
    : m_pInterface(registry().newFacade()),
      m_pAsset(asset),
      m_userName(name),
      m_pType(type),
      m_bTransient(!type || type->transient()),
      m_bStandalone(!asset) {
  if (type) m_persistedMaxMigratorNumbers = type->maxMigratorNumbers();  // a new segment counts as current
  m_entityEventSource.segment(m_pInterface);
  // The order matters: the implementation is stored before the live flag. A thread that sees the
  // flag through isLiveSegment(), which reads it with acquire, also sees this pointer.
  m_pInterface->m_pImpl.store(this, std::memory_order_release);
  m_pInterface->m_bLive.store(true, std::memory_order_release);
}

// For a segment of an asset, the id must be set before this call, since it is copied into the
// facade here. A standalone segment skips that block and just gets its handle.
void SegmentImpl::enterAsset() {
  if (m_pAsset) {
    // These copies let idForOrder() and assetForOrder() answer from the facade alone, even after
    // the segment has closed.
    m_pInterface->m_idForOrder = m_id;
    m_pInterface->m_assetForOrder = m_pAsset->guid();
    AutoSaveGate::pass(nullptr);
    // m_bTransactable is still false at this point. So in a fully initialized asset, the arrival
    // of a non-transient segment is also noted as an unrecorded change.
    beforeChange();
    m_pAsset->impl()->_add(m_pInterface);
    m_bTransactable = TransactionOptionGroup::get()->entityTxnEnable() && m_pType->transacting();
  }
  m_handle = TextCommandsContext::get()->registerPointer(UniqueString::find("segment", true), m_pInterface);
}

// Whether a save could store the segment in a folder of its own. A segment that shares its folder could never be saved,
// since segments can't be renamed.
static bool canBeStored(const Asset* asset, const std::string& name, const SegmentType* type) {
  if (type->transient()) return true;
  std::vector<std::string> names;
  bool hasSimilar = false;  // most segments have no similar name, so there is nothing to compare
  for (unsigned i = 0; i < asset->segments(); ++i) {
    const std::string& other = asset->segment(i)->userName();
    // Names matter here only if one is the beginning of the other. For a new "Part", the names
    // "Part1" and "Par" are collected, but "Port" is not.
    if (asset->segment(i)->isTransient() || !(other.starts_with(name) || name.starts_with(other))) continue;
    names.push_back(other);
    hasSimilar = hasSimilar || other != name;
  }
  // Equal names alone don't count as similar. A second "Part" beside one "Part" is accepted here,
  // but if "Part1" exists too, the whole list is tested.
  if (!hasSimilar) return true;
  names.push_back(name);
  return SegmentSaver::sharedFolder(names).empty();
}

// Both checks come before construction, so a refused segment leaves no trace in the asset or the
// registry.
Segment* SegmentImpl::create(Asset* asset, const std::string& name, SegmentType* type) {
  if (!QV_CHECK(type, "A segment of an asset needs a type")) return nullptr;
  if (!QV_CHECK(canBeStored(asset, name, type), "A file would have two segments in one folder")) return nullptr;
  auto* const segment = new SegmentImpl(asset, name, type);
  segment->m_id = asset->impl()->nextAvailableSegmentId(true);
  segment->enterAsset();
  return initializedByAddIn(segment);
}

// The name isn't tested for a shared folder here, because the segment is already stored. It starts
// with nothing loaded, and loadMeta() and loadBulk() fill it later.
Segment* SegmentImpl::create(Asset* asset, unsigned int id, const std::string& name, SegmentType* type) {
  if (!QV_CHECK(type, "A segment of an asset needs a type")) return nullptr;
  auto* const segment = new SegmentImpl(asset, name, type);
  segment->m_id = id;
  segment->m_bMetaLoaded = segment->m_bBulkLoaded = false;
  segment->m_bExistsOnDisk = true;
  // This must be asked before enterAsset() adds the segment itself to the asset. A duplicate id
  // raises an alert, but the segment is still made.
  QV_CHECK(!asset->impl()->segmentWithId(id), "m_pAsset->impl()->segmentWithId(m_id) == NULL");
  segment->enterAsset();
  return initializedByAddIn(segment);
}

Segment* SegmentImpl::createStandalone(const std::string& name) {
  auto* const segment = new SegmentImpl(nullptr, name, nullptr);
  // Without an asset, uniqueName() returns this member as it is, so it has to be set here. No
  // number is appended.
  segment->m_uniqueName = ToIString(name);
  segment->enterAsset();
  const ScopedLock guard(registry().lock, ScopedLock::eWriter);
  registry().standalone.push_back(segment->m_pInterface);
  // emplace() leaves an existing entry alone, so a later segment of the same name can be reached
  // by its index but not by its name.
  registry().standaloneByName.emplace(name, segment->m_pInterface);
  segment->m_id = registry().nextStandaloneId++;
  return segment->m_pInterface;
}

// Gives the add-in that owns the segment type a chance to set up the new segment. The add-in is
// loaded if its interface isn't there yet. Temporary types have no add-in, and an add-in without
// the initializing interface is passed over.
Segment* SegmentImpl::initializedByAddIn(SegmentImpl* segment) {
  Segment* const interface = segment->m_pInterface;
  const SegmentType& type = *segment->m_pType;
  AddIn* const addIn =
      SegmentType::isTempSegmentType(type.velkornType()) ? nullptr : AddInMgr::get()->addIn(type.addIn());
  if (!addIn) return interface;
  Status status;  // ignored, since failures of the add-in don't concern the segment
  if (!addIn->serverAddInInterface()) addIn->loadInterface(status, true);
  Object* const object = addIn->addInInterface();
  if (void* const p = object ? object->queryInterface(IAddInInitializeSegment::interfaceId()) : nullptr)
    static_cast<IAddInInitializeSegment*>(p)->postCreateSegment(interface, status);
  return interface;
}

void SegmentImpl::unregister() {
  // The live flag falls first, so isLiveSegment() already says no while the remaining steps take
  // the segment out of the tables.
  m_pInterface->m_bLive.store(false, std::memory_order_release);
  LockingPassiveRefBase::segmentCloses();
  m_bClosing = true;
  TextCommandsContext::get()->unregisterPointer(m_handle);
  if (!m_bStandalone) return;
  const ScopedLock guard(registry().lock, ScopedLock::eWriter);
  std::erase(registry().standalone, m_pInterface);
  const auto byName = registry().standaloneByName.find(m_userName);
  // The name may belong to another standalone segment that was made earlier. That entry must
  // survive when this one closes.
  if (byName != registry().standaloneByName.end() && byName->second == m_pInterface)
    registry().standaloneByName.erase(byName);
}

// ---- identity and state ----

bool SegmentImpl::isTransacting() const {
  return m_bTransactable && QV_CHECK(m_pAsset != NULL) && m_pAsset->isTransacting();
}

// The segment destroys the adapter it held before. Setting the same adapter again keeps it, and
// null just destroys the old one.
void SegmentImpl::adapter(SegmentAdapter* adapter) {
  if (m_pAdapter && m_pAdapter != adapter) m_pAdapter->destroy();
  m_pAdapter = adapter;
}

// The name is worked out at the first call and then kept, so it doesn't change when an earlier
// segment leaves the asset. The number counts the segments of the same name up to and including
// this one: the second "Body" becomes "Body2".
const std::wstring& SegmentImpl::uniqueName() {
  if (!m_uniqueName.empty() || !m_pAsset) return m_uniqueName;
  unsigned int number = 0;
  for (unsigned int i = 0; i < m_pAsset->segments(); ++i) {
    const Segment* const segment = m_pAsset->segment(i);
    if (segment->userName() == m_userName) ++number;
    if (segment == m_pInterface) break;
  }
  return m_uniqueName = ToIString(m_userName) + std::to_wstring(number);
}

std::wstring SegmentImpl::toString() const {
  return formatText(std::wstring(L"Segment name: %1%, type: %2%, Bulk Loaded: %3%, On disk: %4%, Transient: %5%, "
                                 L"Migrating: %6%, Next Available ID: %7%"),
                    m_uniqueName, m_pType ? m_pType->identifier() : std::string("None"), isBulkLoaded(), existsOnDisk(),
                    m_bTransient, m_bMigrating, getHighestId());
}

// ---- entities ----

void SegmentImpl::beforeChange() const {
  passAutoSaveGate();
  // A standalone segment has no type and is therefore transient, so it returns here and the null
  // asset isn't touched below.
  if (m_bTransient) return;
  m_pAsset->impl()->noteUnmarkedChange();
  // A transactable segment has its changes recorded by transactions. For others the document is
  // told that something changed without a record, except while the asset is still being set up.
  if (!m_bTransactable && m_pAsset->fullyInitialized()) m_pAsset->document()->impl()->noteUnrecordedChange();
}

void SegmentImpl::_add(Entity* entity) {
  QV_CHECK(entity->segment() == interface(), "pEntity->segment() == interface()");
  bool isNewId = false;
  // Within a ParallelEntering scope the table can take such ids from several threads at once, so
  // the lock word would only slow the load. Other ids need the writer lock.
  if (m_entities.isShared(entity->id())) {
    isNewId = m_entities.enter(entity);
  } else {
    const ScopedLock guard(m_lock, ScopedLock::eWriter);
    isNewId = m_entities.enter(entity);
  }
  QV_CHECK(isNewId);
}

void SegmentImpl::_addAndResetHighestId(Entity* entity) {
  // The counter is raised first, so the id is already below it when the entity can be found in the
  // table.
  _resetNextAvailableId(entity->id());
  _add(entity);
}

void SegmentImpl::_remove(Entity* entity) {
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  const bool wasEntered = m_entities.remove(entity);
  // Without this, the set would keep the id of an entity that is gone.
  if (wasEntered && !m_idsAskingForPreSave.empty()) m_idsAskingForPreSave.erase(entity->id());
  QV_CHECK(wasEntered);
}

void SegmentImpl::withEntity(uint64 id, const std::function<void(Entity*)>& use) const {
  // _remove() needs the writer lock, so it waits until `use` has returned. For the same reason,
  // `use` would block itself if it caused a removal.
  const ScopedLock guard(m_lock, ScopedLock::eReader);
  use(_entity(id));
}

const EntityMetaType* SegmentImpl::metaTypeOf(uint64 id) const {
  const EntityMetaType* type = nullptr;
  withEntity(id, [&](const Entity* entity) {
    // An entity that is still being made, or that has no state, is treated like a missing one,
    // because its class can't be relied on yet.
    if (entity && !entity->isCreating() && !entity->isWithoutState()) type = entity->metaType();
  });
  return type;
}

void SegmentImpl::entities(std::vector<StrongRef<Entity>>& entities) const {
  const ScopedLock guard(m_lock, ScopedLock::eReader);
  entities.reserve(entities.size() + m_entities.size());
  // The strong references are taken under the lock, so the entities stay alive after it is
  // released. The list is appended to, not replaced.
  m_entities.forEach([&](Entity* entity) { entities.emplace_back(entity); });
}

void SegmentImpl::noteComplete(const Entity* entity) {
  if (m_bTransient || !DataModelCallback::performsPreSegmentSave() || !entity->metaType()->needsPreSaveSegment())
    return;
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  m_idsAskingForPreSave.insert(entity->id());
}

void SegmentImpl::entitiesAskingForPreSave(std::vector<StrongRef<Entity>>& entities) const {
  const ScopedLock guard(m_lock, ScopedLock::eReader);
  // An id whose entity is no longer in the table is skipped.
  for (const uint64 id : m_idsAskingForPreSave)
    if (Entity* const entity = m_entities.find(id)) entities.emplace_back(entity);
}

void SegmentImpl::_resetNextAvailableId(uint64 id) {
  uint64 next = getHighestId();
  if (id < next) return;
  passAutoSaveGate();
  // An existing segment that is loaded has given away its ids already, so its counter may not be raised in this way.
  QV_CHECK(!m_bExistsOnDisk || !m_bBulkLoaded || persistedVersion() < 2,
           "!m_bExistsOnDisk || !m_bBulkLoaded || m_nPersistedVersion < 2");
  // Raises the counter and never lowers it: with the counter at 10, id 12 makes it 13. A failed
  // exchange reloads `next`, so the loop also ends when another thread has already moved the
  // counter past the id.
  while (id >= next && !m_nextAvailableId.compare_exchange_weak(next, id + 1, std::memory_order_relaxed)) {}
}

// The next new entity gets the id after the stored counter. The stored id itself isn't used: if the program went on
// working after that save, it has given this id to an entity.
void SegmentImpl::loadHighestId(uint64 id) {
  updatePersistedHighestId(id);
  // The counter is already past the stored value, for instance through entities with larger ids,
  // so no id needs to be skipped.
  if (id < getHighestId()) return;
  _resetNextAvailableId(id);
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  // For a stored counter of 50, the next new entity gets 51, and the range 50 to 51 records that
  // 50 was skipped and not given away.
  m_passedOverIds.emplace_back(id, id + 1);
}

uint64 SegmentImpl::highestIdToSave() const {
  const ScopedLock guard(m_lock, ScopedLock::eReader);
  const uint64 next = getHighestId();
  // While no entity has been made since the last skip, the start of the skipped range is written,
  // so loading and saving alone don't raise the stored counter. After a stored 50 the counter is
  // 51 and 50 is saved; once an entity has taken 51, the counter 52 is saved.
  return !m_passedOverIds.empty() && m_passedOverIds.back().second == next ? m_passedOverIds.back().first : next;
}

void SegmentImpl::await(uint64 id) {
  // A larger id must come from a damaged reference. It must not use up the ids.
  constexpr uint64 mostNewEntities = 1 << 28;
  const uint64 stored = persistedHighestId();
  // The first comparison also keeps the unsigned subtraction from wrapping. Ids below the stored
  // counter aren't awaited, as this version of the file already covers them.
  if (id >= stored && id - stored < mostNewEntities && !wasGivenAway(id)) m_endOfAwaitedIds.raiseTo(id + 1);
}

// The awaited ids are kept just as an end, so ids below a named one count as awaited too, unless
// they were given away.
bool SegmentImpl::isAwaited(uint64 id) const { return id < m_endOfAwaitedIds.get() && !wasGivenAway(id); }

// An id below the counter was given away unless it lies in a skipped range. With the counter at 51
// and the range 50 to 51, this is true for 49 and false for 50 and 51.
bool SegmentImpl::wasGivenAway(uint64 id) const {
  if (id >= getHighestId()) return false;
  const ScopedLock guard(m_lock, ScopedLock::eReader);
  return std::ranges::none_of(m_passedOverIds, [id](const auto& ids) { return id >= ids.first && id < ids.second; });
}

void SegmentImpl::passOverAwaitedIds() {
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  const uint64 end = m_endOfAwaitedIds.get();
  uint64 next = getHighestId();
  // Moves the counter to the end of the awaited ids, so from 51 to 60 if 59 is the largest one
  // named. Another thread may do this first; then `next` is reloaded as 60 or more and the loop
  // stops.
  while (next < end && !m_nextAvailableId.compare_exchange_weak(next, end, std::memory_order_relaxed)) {}
  // A successful exchange leaves the old counter in `next`, so this holds just for the thread that
  // moved it, and the range is noted once.
  if (next < end) m_passedOverIds.emplace_back(next, end);
}

// ---- roots ----

// Notes the names that the entity has now, before its first change in a transaction. An undo gives these back.
void SegmentImpl::recordRootChange(Entity* entity) {
  // During undo, redo or abort the recorded names are being put back, so they must not be recorded
  // again.
  if (!entity || !entity->isTransacting() || entity->isDoingUndoRedoOrAbort()) return;
  entity->transactChange(DataChange::eAll);
  if (EntityBulletin* const bulletin = entity->bulletin()) bulletin->noteRootNames();
}

StrongRef<Entity> SegmentImpl::eraseRoot(Roots::iterator root) {
  // The reference is moved out and returned, so the caller can let go of the entity after the lock
  // is released.
  StrongRef<Entity> entity = std::move(root->second);
  const auto names = m_rootNames.find(entity->id());
  // The list holds views of the keys in m_roots. The view must go before the root is erased below,
  // which frees the key it points to.
  names->second.erase(std::lower_bound(names->second.begin(), names->second.end(), root->first));
  if (names->second.empty()) {
    m_rootNames.erase(names);
    entity->m_bRoot = false;
  }
  m_roots.erase(root);
  return entity;
}

StrongRef<Entity> SegmentImpl::setRoot(const std::string& name, const StrongRef<Entity>& entity) {
  StrongRef<Entity> replaced;
  if (const auto root = m_roots.find(name); root != m_roots.end()) replaced = eraseRoot(root);
  // This lookup must follow eraseRoot(), which may have erased this very list if the entity
  // already had the name as its only one.
  std::vector<std::string_view>& names = m_rootNames[entity->id()];
  names.reserve(names.size() + 1);  // reserves first: a root whose name is missing here would outlast an abort
  // The view is made from the key inside the map and not from the parameter. Map nodes don't move,
  // so it stays valid until the root is erased.
  const std::string& key = m_roots.emplace(name, entity).first->first;
  names.insert(std::lower_bound(names.begin(), names.end(), key), key);
  entity->m_bRoot = true;
  return replaced;
}

void SegmentImpl::addRoot(const StrongRef<Entity>& entity, const std::string& name) {
  beforeChange();
  // A record with an empty name says that the entity is no root.
  if (!QV_CHECK(entity, "pRootEntity") || !QV_CHECK(!name.empty(), "A root needs a name")) return;
  if (!QV_CHECK(entity->segment() == interface(), "pRootEntity->segment() == interface()")) return;
  // rootEntity() takes the reader lock itself, so the lookup and both records come before the
  // writer lock. A name already in use raises an alert, but the new entity still replaces the
  // former one.
  const StrongRef<Entity> former = rootEntity(name);
  QV_CHECK(former.isNull(), "!_rootEntity(id)");
  recordRootChange(former.target());
  recordRootChange(entity.target());
  StrongRef<Entity> replaced;  // declared before the lock, so released after it: a dying entity takes the lock
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  replaced = setRoot(name, entity);
}

void SegmentImpl::removeRoot(const std::string& name) {
  beforeChange();
  const StrongRef<Entity> entity = rootEntity(name);
  if (!QV_CHECK(entity, "pEntity")) return;
  recordRootChange(entity.target());
  StrongRef<Entity> removed;
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  // The name is looked up again, because the lock was free between the first lookup and this one.
  if (const auto root = m_roots.find(name); root != m_roots.end()) removed = eraseRoot(root);
}

StrongRef<Entity> SegmentImpl::rootEntity(const std::string& name) const {
  const ScopedLock guard(m_lock, ScopedLock::eReader);
  const auto root = m_roots.find(name);
  return root == m_roots.end() ? StrongRef<Entity>() : root->second;
}

unsigned int SegmentImpl::rootEntities() const {
  const ScopedLock guard(m_lock, ScopedLock::eReader);
  return static_cast<unsigned int>(m_roots.size());
}

void SegmentImpl::rootEntities(std::vector<StrongRef<Entity>>& entities) const {
  const ScopedLock guard(m_lock, ScopedLock::eReader);
  entities.reserve(entities.size() + m_roots.size());
  // An entity with several names is listed once for each of them, in the order of the names.
  // rootIds() gives each id once.
  for (const auto& [name, entity] : m_roots) entities.push_back(entity);
}

void SegmentImpl::rootEntityIds(std::vector<std::string>& names) const {
  const ScopedLock guard(m_lock, ScopedLock::eReader);
  names.reserve(names.size() + m_roots.size());
  for (const auto& [name, entity] : m_roots) names.push_back(name);
}

std::vector<std::string> SegmentImpl::rootNames(const Entity* entity) const {
  const ScopedLock guard(m_lock, ScopedLock::eReader);
  const auto names = m_rootNames.find(entity->id());
  if (names == m_rootNames.end()) return {};
  // Copies the text, since the views are valid only while the roots exist and the lock is held.
  return {names->second.begin(), names->second.end()};
}

std::string SegmentImpl::firstRootName(const Entity* entity) const {
  // Asks the entity first, so an entity without names costs no lock.
  if (!entity->hasRootNames()) return {};
  const ScopedLock guard(m_lock, ScopedLock::eReader);
  const auto names = m_rootNames.find(entity->id());
  return names == m_rootNames.end() ? std::string() : std::string(names->second.front());
}

std::vector<uint64> SegmentImpl::rootIds() const {
  std::vector<uint64> ids;
  const ScopedLock guard(m_lock, ScopedLock::eReader);
  for (const auto& [id, names] : m_rootNames)
    if (!names.empty()) ids.push_back(id);  // a list is empty when there was no memory for the first name
  // The hash map has no useful order, so the ids are sorted to keep the promised ascending order.
  std::sort(ids.begin(), ids.end());
  return ids;
}

std::vector<std::string> SegmentImpl::takeRootNames(Entity* entity) {
  // These copies are needed because eraseRoot() destroys the keys behind the views. The call takes
  // the reader lock, so it has to come before the writer lock.
  std::vector<std::string> names = rootNames(entity);
  if (names.empty()) return names;
  std::vector<StrongRef<Entity>> removed;
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  for (const std::string& name : names)
    if (const auto root = m_roots.find(name); root != m_roots.end()) removed.push_back(eraseRoot(root));
  return names;
}

void SegmentImpl::giveRootNames(Entity* root, const std::vector<std::string>& names) {
  // Declared before the lock, like `removed` in takeRootNames(), so that replaced entities are
  // released when the lock is free again.
  std::vector<StrongRef<Entity>> replaced;
  const StrongRef<Entity> entity(root);
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  for (const std::string& name : names) replaced.push_back(setRoot(name, entity));
}

bool SegmentImpl::isOrLiesIn(const Segment* segment, const void* object) {
  // The live test comes first, so a closed segment isn't asked for its asset or document.
  return isLiveSegment(segment) && (object == segment || object == segment->asset() || object == segment->document());
}
}
