// The members of a detector in binary streams:
//   detector = derivedAssetGuid, [undo, clone: comparator u64], n u32, entry{n}
//   entry    = source ref, derived ref, types, upToDate bool
//   types    = version 1: m u32, id str{m} | version 0: index i32
#include "DataModel/entity/EntityChangeDetector.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/entity/EntityChange.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

#include <algorithm>
#include <stdexcept>

namespace Qv {
QV_IMPLEMENT_INTERFACE(EntityChangeDetector, "Qv::EntityChangeDetector", Entity, IEntityObserver)
QV_IMPLEMENT_ENTITY_CLASS(EntityChangeDetector, Entity, "", "61E7AE7D-E41F-40C6-BDDE-673C774F8024", 1)

namespace {
// An unloaded target counts as an entity even if the reference itself is null. Without the second
// test, removeEntryIfNotRequred() could drop an entry whose entities are merely out of memory.
bool namesAnEntity(const PassiveRef<Entity>& reference) { return reference.isNotNull() || !reference.isTargetLoaded(); }

bool isDerivedFromItself(const PassiveRef<Entity>& source, const PassiveRef<Entity>& derived, DataChange::EChangeType,
                         const DataChange*, const boost::uuids::uuid&) {
  return source == derived;
}

// Logs before throwing, so the failure is recorded even when a caller catches the exception.
[[noreturn]] void refuseArgument(const std::string& text) {
  AppLogMgr::appLog(AppLogMgr::eFailure, text);
  throw std::invalid_argument(text);
}

void requireEntity(const PassiveRef<Entity>& reference, bool isSource) {
  if (!namesAnEntity(reference))
    refuseArgument(isSource ? "Input Source Entity is null" : "Input Derived Entity is null");
}

std::wstring describeTracked(const PassiveRef<Entity>& entity) {
  if (!entity) return {};
  return formatText(L"AssetSessionWideID:%1% Id:%2% MetaType:%3%",
                    entity->asset() ? entity->asset()->sessionWideID() : 0, entity->id(), entity->metaType()->name());
}
}

// ---- the stored form ----

class EntityChangeDetectorDMCallback : public DataModelCallback {
  void onPreSave(Entity* entity, IWriteStreamBase*, Context) override {
    static_cast<EntityChangeDetector*>(entity)->storeEntries();
  }
  // Entries of version 0 are read into the migration helper, and postMigrate() appends them.
  // restoreEntries() begins by clearing the entries, so it runs only for the newer form.
  void onPostLoad(Entity* entity, std::uint32_t version, const IReadStreamBase*, Context) override {
    if (version != 0) static_cast<EntityChangeDetector*>(entity)->restoreEntries();
  }
};

StrongRefCreator<EntityChangeDetector> EntityChangeDetector::make(Segment* segment,
                                                                  const boost::uuids::uuid& derivedAssetGuid) {
  return created(new EntityChangeDetector(segment, derivedAssetGuid));
}

EntityChangeDetector::EntityChangeDetector(Segment* segment, const boost::uuids::uuid& derivedAssetGuid)
    : Entity(segment), m_derivedAssetGuid(derivedAssetGuid), m_entityComparator(isDerivedFromItself) {
  initializeMemberSetIfNeeded();
}

// Leaves the asset guid nil until the members are read. The comparator has to be set here because
// files don't contain one.
EntityChangeDetector::EntityChangeDetector(Segment* segment, uint64 id)
    : Entity(segment, id), m_entityComparator(isDerivedFromItself) {
  initializeMemberSetIfNeeded();
}

void EntityChangeDetector::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  // Both forms use the same member name, but version 0 has an int where the current form has a
  // list of ids. So the old data needs a target of its own type in the migration helper.
  if (version == 0)
    migrationHelper().addNewMember(set, "trackerEntities", &EntityChangeDetectorMigrationHelper::trackerEntities);
  else
    set->addNewMember("trackerEntities", &m_trackerEntitiesData);
  set->addNewMember("derivedAssetGuid", &m_derivedAssetGuid);
  // A function pointer is only valid in the running process, so it must not get into a file.
  set->addNewMember("entityComparator", &m_entityComparator)->clear(Member::ePersist);
  // One callback without state serves all detectors, since it gets the entity with each call.
  static EntityChangeDetectorDMCallback callback;
  s_metaType()->dataModelCallback(&callback);
}

// Writes the entries in the order of their positions, but not the positions themselves. Entries at
// 0, 3 and 7 come back in a new detector as 0, 1 and 2. The list is cleared first, or a second
// save would store each entry twice.
void EntityChangeDetector::storeEntries() {
  m_trackerEntitiesData.clear();
  for (const auto& [position, entry] : m_trackerEntities)
    m_trackerEntitiesData.push_back(
        {{entry.entities[eSource], entry.entities[eDerived]}, {entry.watched.ids(), entry.upToDate}});
}

// Moves the references out of the stored form. A copy would look for the entities, which an undo may not have restored
// yet.
void EntityChangeDetector::restoreEntries() {
  // An undo can load into a detector that still has entries, and these must not mix with the
  // restored ones.
  clearEntries();
  for (auto& [entities, state] : m_trackerEntitiesData) {
    EChangeType watched;
    // The kinds are stored as separate ids and are combined again here, one by one.
    for (const std::string& id : state.first) DataChange::set(watched, EChangeType::fromId(id));
    // append() fills the indexes but subscribes to nothing. Loaded entities are observed after a
    // call of subscribeToLoadedBaseEntities().
    append(std::move(entities.first), std::move(entities.second), watched, state.second);
  }
  m_trackerEntitiesData.clear();
}

// Does for version 0 what restoreEntries() does for the newer form, with the old index translated
// into kinds of change.
EMigrationStatus EntityChangeDetector::postMigrate(std::uint32_t) {
  for (auto& [entities, state] : migrationHelper()->trackerEntities)
    append(std::move(entities.first), std::move(entities.second), DataChangeMigrator::fromOldIndex(state.first),
           state.second);
  return EMigrationStatus::eComplete;
}

// ---- entries and their indexes ----

void EntityChangeDetector::append(Ref source, Ref derived, const EChangeType& watched, bool upToDate) {
  // The counter only grows, and clearEntries() doesn't reset it. So a position that was kept
  // during a report can't come to mean another entry; at worst it is no longer found.
  const Position position = m_nextPosition++;
  // The ids are read before the references are moved into the entry, since a moved reference may
  // not have its id any more.
  const uint64 sourceId = source.getEntityId(), derivedId = derived.getEntityId();
  // The new position is higher than all others, so the end is the right hint and the insertion
  // needs no search.
  m_trackerEntities.emplace_hint(
      m_trackerEntities.end(), position,
      Entry{{std::move(source), std::move(derived)}, watched, upToDate, {sourceId, derivedId}});
  // An unset entity is indexed too, under the null id. find() never returns it, but each entry
  // thus has exactly one pair in each index, which setEntity() and the removal rely on.
  m_positionsById[eSource].emplace(sourceId, position);
  m_positionsById[eDerived].emplace(derivedId, position);
}

void EntityChangeDetector::clearEntries() {
  m_trackerEntities.clear();
  for (auto& index : m_positionsById) index.clear();
}

// Replaces one entity of an entry and keeps the index and the subscriptions in step. If the source
// with id 17 at position 4 gives way to id 23, the pair {17, 4} leaves the source index and {23,
// 4} enters it.
void EntityChangeDetector::setEntity(Position position, ERole role, const Ref& entity) {
  Entry& entry = m_trackerEntities.at(position);
  const Ref former = std::exchange(entry.entities[role], Ref(entity));
  // Uses the id from the time of indexing. The former reference may have lost its id, and then the
  // old pair would stay in the index.
  m_positionsById[role].erase({entry.indexedIds[role], position});
  entry.indexedIds[role] = entity.getEntityId();
  m_positionsById[role].emplace(entry.indexedIds[role], position);
  observe(entity);
  // Has to come last: it searches the entries, and before the update it would still find the
  // former entity in this one. If the new entity equals the former, it is found again and stays
  // observed.
  stopObservingIfUnused(former);
}

// Entries are searched by the entity's id, since the rest of a reference changes when its entity is loaded. Then the
// references are compared as well, since another segment may have an entity with the same id.
std::vector<EntityChangeDetector::Position> EntityChangeDetector::find(ERole role, const Ref& entity,
                                                                       bool firstOnly) const {
  std::vector<Position> positions;
  const uint64 id = entity.getEntityId();
  // Unset references never match, so entries without a derived entity aren't taken for entries
  // that share one.
  if (id == Ref::nullId) return positions;
  const auto& index = m_positionsById[role];
  // The pairs are sorted by id, then by position. With {17, 2}, {17, 5} and {23, 1}, a search for
  // 17 starts at position 2, goes on to 5 and ends at 23. So the result has the oldest entry
  // first.
  for (auto one = index.lower_bound({id, 0}); one != index.end() && one->first == id; ++one) {
    if (!(m_trackerEntities.at(one->second).entities[role] == entity)) continue;
    positions.push_back(one->second);
    if (firstOnly) break;
  }
  return positions;
}

// Gives the oldest matching entry and throws when there is none, so callers can pass the result to
// at() directly.
EntityChangeDetector::Position EntityChangeDetector::tracked(ERole role, const Ref& entity) const {
  requireEntity(entity, role == eSource);
  const std::vector<Position> found = find(role, entity, /*firstOnly*/ true);
  if (found.empty())
    refuseArgument(formatText(
        role == eSource ? "Source Entity with id:%1% is not tracked" : "Derived Entity with id:%1% is not tracked",
        entity.getEntityId()));
  return found.front();
}

void EntityChangeDetector::observe(const Ref& entity) {
  // An entity in several entries gets only one subscription, so a single unsubscribe ends it. A
  // detector that tracks itself doesn't subscribe to itself.
  if (entity && entity.target() != this && !entity->hasEntityObserver(this)) entity->subscribe(this);
}

void EntityChangeDetector::stopObservingIfUnused(const Ref& entity) {
  if (!entity || !entity->hasEntityObserver(this)) return;
  // Both roles are searched, since an entity can be the source of one entry and the derived entity
  // of another.
  if (find(eSource, entity, /*firstOnly*/ true).empty() && find(eDerived, entity, /*firstOnly*/ true).empty())
    entity->unsubscribe(this);
}

// ---- changes ----

// Changes an entry and reports that. Receivers may change the detector too. So the entry is searched again after each
// report.
template <class Change>
void EntityChangeDetector::record(Position position, EType type, const EChangeType* changeType, Change change) {
  auto found = m_trackerEntities.find(position);
  if (found == m_trackerEntities.end()) return;
  // Declared before the scope and therefore destroyed after it. The detector, like the details
  // below, must still exist when the end of the scope sends the second report.
  const StrongRef<Entity> alive(this);
  const Entry& entry = found->second;
  EntityChangeDetectorDataChange details(this, entry.entities[eSource], entry.entities[eDerived],
                                         changeType ? *changeType : entry.watched, type);
  const EntityChange scope(this, DataChange::eTransacted, DataChange::eProperties, DataChange::ePreAndPost, &details,
                           /*active*/ true);
  // If a receiver of the first report removed the entry, `change` isn't called, and `entry` above
  // must not be used any more.
  found = m_trackerEntities.find(position);
  if (found != m_trackerEntities.end()) change(found->second);
}

void EntityChangeDetector::entityComparator(Comparator comparator) {
  const EntityChange change(this, DataChange::eNone);
  // Null brings the default back, since onObservedEntityPostChange() calls the comparator without
  // testing it.
  m_entityComparator = comparator ? comparator : isDerivedFromItself;
}

// Reports a duplicate without throwing, and the callers then simply return. An unset source is
// never refused, because find() returns nothing for it. That lets replaceSourceEntity() accept a
// null source.
bool EntityChangeDetector::refusesAsSource(const Ref& source) const {
  if (find(eSource, source, /*firstOnly*/ true).empty()) return false;
  const std::string text = formatText("Source Entity with id:%1% is already tracked", source.getEntityId());
  AppLogMgr::appLog(AppLogMgr::eFailure, text);
  QV_ALERT(text);
  return true;
}

void EntityChangeDetector::addEntity(const Ref& source, const Ref& derived, const EChangeType& watched, bool upToDate) {
  requireEntity(source, /*isSource*/ true);
  // Checked before the scope opens, so a plain duplicate causes no change report.
  if (refusesAsSource(source)) return;
  const StrongRef<Entity> alive(this);
  EntityChangeDetectorDataChange details(this, source, derived, watched, EType::eEntityAddedToTrack);
  const EntityChange scope(this, DataChange::eTransacted, DataChange::eProperties, DataChange::ePreAndPost, &details,
                           /*active*/ true);
  if (refusesAsSource(source)) return;  // a receiver has added the same source meanwhile
  append(source, derived, watched, upToDate);
  observe(source);
  observe(derived);
}

void EntityChangeDetector::addEntity(const Ref& source, const EChangeType& watched, bool upToDate) {
  addEntity(source, Ref(), watched, upToDate);
}

// Each pair is added and reported on its own. A source that is already tracked is skipped and the
// rest follow, but an unset source throws after the pairs before it were added.
void EntityChangeDetector::addEntities(const std::vector<std::pair<Ref, Ref>>& sourcesAndDerived,
                                       const EChangeType& watched, bool upToDate) {
  for (const auto& [source, derived] : sourcesAndDerived) addEntity(source, derived, watched, upToDate);
}

void EntityChangeDetector::entityUpdated(const Ref& source, const Ref& derived) {
  const Position position = tracked(eSource, source);
  // With the same derived entity only the flag can change, and if it is already set, nothing is
  // reported.
  if (m_trackerEntities.at(position).entities[eDerived] == derived) return markEntryUptoDate(position);
  record(position, EType::eDerivedEntityUpdated, nullptr, [&](Entry& entry) {
    entry.upToDate = true;
    setEntity(position, eDerived, derived);
  });
}

void EntityChangeDetector::replaceSourceEntity(const Ref& oldSource, const Ref& newSource, bool upToDate) {
  const Position position = tracked(eSource, oldSource);
  // The old source is itself tracked, so without the first test a call that only changes the flag
  // would be refused.
  if (!(newSource == oldSource) && refusesAsSource(newSource)) return;
  record(position, EType::eDerivedEntityUpdated, nullptr, [&](Entry& entry) {
    entry.upToDate = upToDate;
    setEntity(position, eSource, newSource);
    // With a null new source and no derived entity, the entry has nothing left to track. This must
    // stay the last step, since `entry` may be gone afterwards.
    removeEntryIfNotRequred(position);
  });
}

void EntityChangeDetector::markEntryUptoDate(Position position) {
  // Avoids a report and an undo step when nothing changes. The position must exist, or at()
  // throws.
  if (m_trackerEntities.at(position).upToDate) return;
  record(position, EType::eDerivedEntityUpdated, nullptr, [](Entry& entry) { entry.upToDate = true; });
}

void EntityChangeDetector::markUptoDate() {
  const StrongRef<Entity> alive(this);
  // The positions are collected first, because removals and receivers of the reports can change
  // the map during the loops.
  std::vector<Position> positions;
  for (const auto& [position, entry] : m_trackerEntities) positions.push_back(position);
  for (const Position position : positions) removeEntryIfNotRequred(position);
  // Entries can have vanished in the loop above or through a receiver, and markEntryUptoDate()
  // would throw for them.
  for (const Position position : positions)
    if (m_trackerEntities.count(position) != 0) markEntryUptoDate(position);
}

void EntityChangeDetector::markUptoDateForSourceEntity(const Ref& source) {
  markEntryUptoDate(tracked(eSource, source));
}
// Marks only the oldest entry with this derived entity. Other entries that share it keep their
// flags.
void EntityChangeDetector::markUptoDateForDerivedEntity(const Ref& derived) {
  markEntryUptoDate(tracked(eDerived, derived));
}

// Removes an entry once neither of its references names an entity. It returns false if the entry
// stays or is already gone.
bool EntityChangeDetector::removeEntryIfNotRequred(Position position) {
  const auto found = m_trackerEntities.find(position);
  if (found == m_trackerEntities.end() ||
      std::any_of(found->second.entities, std::end(found->second.entities), namesAnEntity))
    return false;
  record(position, EType::eEntityRemovedFromTracker, nullptr, [&](const Entry& entry) {
    // The pairs are erased first, since the ids they are found by are part of the entry. No
    // unsubscribing is needed, as setEntity() did it when the entities left.
    for (const ERole role : {eSource, eDerived}) m_positionsById[role].erase({entry.indexedIds[role], position});
    m_trackerEntities.erase(position);
  });
  return true;
}

// The scope is opened first: if a receiver refuses the change, the entries must still be there and observed.
void EntityChangeDetector::reset() {
  const EntityChange change(this, DataChange::eNone);
  // The entries are taken out before the unsubscribing. Otherwise stopObservingIfUnused() would
  // find each entity still in use and keep the subscription.
  const std::map<Position, Entry> entries = std::exchange(m_trackerEntities, {});
  // The map is already empty, but the indexes must be emptied too, or find() would look up
  // positions that no longer exist and throw.
  clearEntries();
  for (const auto& [position, entry] : entries)
    for (const Ref& entity : entry.entities) stopObservingIfUnused(entity);
}

void EntityChangeDetector::subscribeToLoadedBaseEntities(Asset* asset) {
  for (const auto& [position, entry] : m_trackerEntities)
    for (const Ref& entity : entry.entities)
      if (entity && entity->asset() == asset) observe(entity);
}

void EntityChangeDetector::onPreDeletion(DataChange::ETransact transact) {
  // Ends the subscriptions while the detector still exists, so that no entity keeps it as an
  // observer.
  reset();
  Entity::onPreDeletion(transact);
}

// ---- what happens to the tracked entities ----

void EntityChangeDetector::onObservedEntityPostChange(StrongRef<Entity> entity, DataChange::ETransact transact,
                                                      const EChangeType& change, DataChange* details) {
  if (DataChange::test(transact, DataChange::eReplay) || DataChange::test(transact, DataChange::ePreview)) return;
  // Only sources are looked up, so a change of a derived entity never affects a flag. The first
  // match is enough, as a source has one entry.
  const std::vector<Position> found = find(eSource, entity, /*firstOnly*/ true);
  if (found.empty()) return;
  // A copy, since the comparator may change the detector and so invalidate a reference to the
  // entry.
  const Entry before = m_trackerEntities.at(found.front());
  if (!DataChange::testAny(change, before.watched)) return;
  const StrongRef<Entity> alive(this);
  const bool upToDate = m_entityComparator(entity, before.entities[eDerived], change, details, m_derivedAssetGuid);
  // The comparator's answer works both ways: it can also make an outdated entry up to date again.
  // An answer equal to the present flag is not reported.
  if (upToDate != before.upToDate)
    record(found.front(), EType::eSourceEntityChanged, &change, [&](Entry& entry) { entry.upToDate = upToDate; });
}

// When its asset closes, an entity only leaves the memory. It is still in the file, so it stays in the detector.
void EntityChangeDetector::onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact transact) {
  if (DataChange::test(transact, DataChange::eReplay) || (entity->asset() && entity->asset()->isClosing())) return;
  const StrongRef<Entity> alive(this);
  // All matches are needed here, since several entries can share a derived entity. If an entity is
  // derived from itself, this line clears it as the source, and the entry survives until the next
  // line clears the other role.
  deleteEntityEntries(find(eSource, entity, /*firstOnly*/ false), /*sourceDeleted*/ true);
  deleteEntityEntries(find(eDerived, entity, /*firstOnly*/ false), /*sourceDeleted*/ false);
}

void EntityChangeDetector::deleteEntityEntries(const std::vector<Position>& positions, bool sourceDeleted) {
  for (const Position position : positions) {
    record(position, sourceDeleted ? EType::eSourceEntityDeleted : EType::eDerivedEntityDeleted, nullptr,
           [&](Entry& entry) {
             // A derived entity that outlives its source is marked as outdated. So (A, B, true)
             // becomes (unset, B, false) when A is deleted, and the entry goes when B is deleted
             // as well.
             if (sourceDeleted && namesAnEntity(entry.entities[eDerived])) entry.upToDate = false;
             setEntity(position, sourceDeleted ? eSource : eDerived, Ref());
           });
    removeEntryIfNotRequred(position);
  }
}

// ---- questions ----

EntityChangeDetector::Tracking EntityChangeDetector::tracking(ERole role, const Ref& entity) const {
  // An untracked entity gives false here instead of the exception from tracked(), but an unset one
  // still throws.
  requireEntity(entity, role == eSource);
  const std::vector<Position> found = find(role, entity, /*firstOnly*/ true);
  if (found.empty()) return {};
  const Entry& entry = m_trackerEntities.at(found.front());
  return {true, {entry.entities[role == eSource ? eDerived : eSource], entry.watched, entry.upToDate}};
}

EntityChangeDetector::Tracking EntityChangeDetector::isTrackingSourceEntity(const Ref& source) const {
  return tracking(eSource, source);
}
EntityChangeDetector::Tracking EntityChangeDetector::isTrackingDerivedEntity(const Ref& derived) const {
  return tracking(eDerived, derived);
}

bool EntityChangeDetector::isDerivedEntityUptoDate(const Ref& source) const {
  return m_trackerEntities.at(tracked(eSource, source)).upToDate;
}
bool EntityChangeDetector::isUptoDate(const Ref& derived) const {
  return m_trackerEntities.at(tracked(eDerived, derived)).upToDate;
}

// Also true for a detector without entries.
bool EntityChangeDetector::isUptoDate() const {
  return std::all_of(m_trackerEntities.begin(), m_trackerEntities.end(),
                     [](const auto& one) { return one.second.upToDate; });
}

std::wstring EntityChangeDetector::onToString() {
  std::wstring lines;
  for (const auto& [position, entry] : m_trackerEntities)
    lines += formatText(L"SourceEntity: %1%, DerivedEntity: %2%, ObservedChangeType: %3%, IsUptoDate: %4%\n",
                        describeTracked(entry.entities[eSource]), describeTracked(entry.entities[eDerived]),
                        entry.watched.id(), entry.upToDate ? "true" : "false");
  return formatText(L"BaseInfo:%1%\nEntityChangeDetectorDetails:\n%2%", Entity::onToString(), lines);
}
}
