#pragma once
// Keeps track of entities that were derived from others, and tells whether each is still up to date with its source.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"
#include "DataModel/entity/EntityChangeDetectorDataChange.h"
#include "DataModel/entity/IEntityObserver.h"

#include <boost/uuid/uuid.hpp>
#include <list>
#include <map>
#include <set>
#include <tuple>
#include <utility>
#include <vector>

namespace Qv {
// An entry as it is stored: (source, derived), (the watched kinds of change, up to date).
template <class ChangeTypes>
using StoredTrackerEntities =
    std::list<std::pair<std::pair<PassiveRef<Entity>, PassiveRef<Entity>>, std::pair<ChangeTypes, bool>>>;

struct EntityChangeDetectorMigrationHelper : MigrationHelper {
  using MigrationHelper::MigrationHelper;
  StoredTrackerEntities<int> trackerEntities;  // version 0 stored an index for the kinds
};

// The detector is an entity itself, so its entries are saved, undone and redone. It observes the entities in them: it
// asks the comparator after a watched change of a source, and takes a deleted entity out of its entry. A reference
// counts as set while it names an entity, loaded or not. Functions throw std::invalid_argument for a source that is not
// set, and for an entity that must be tracked but isn't.
class EntityChangeDetector : public Entity, public IEntityObserver {
public:
  using Ref = PassiveRef<Entity>;
  using EChangeType = DataChange::EChangeType;
  // Answers whether the derived entity is up to date after that change of its source.
  using Comparator = bool (*)(const Ref& source, const Ref& derived, EChangeType change, const DataChange* details,
                              const boost::uuids::uuid& derivedAssetGuid);
  // Whether the entity is tracked; then the other entity of its entry, the watched kinds, and whether it is up to date.
  using Tracking = std::pair<bool, std::tuple<Ref, EChangeType, bool>>;

  static MemberSet* memberSet() { return s_metaType()->memberSet(); }
  static StrongRefCreator<EntityChangeDetector> make(Segment* segment, const boost::uuids::uuid& derivedAssetGuid);
  const boost::uuids::uuid& derivedAssetGuid() const { return m_derivedAssetGuid; }
  // Undo and paste keep the comparator, a file doesn't. By default any watched change of a source outdates its derived
  // entity, unless that is the source itself.
  void entityComparator(Comparator comparator);

  // A source has one entry at most: another is refused with an alert. An entity may be derived from several.
  void addEntity(const Ref& source, const Ref& derived, const EChangeType& watched, bool upToDate);
  void addEntity(const Ref& source, const EChangeType& watched, bool upToDate);
  void addEntities(const std::vector<std::pair<Ref, Ref>>& sourcesAndDerived, const EChangeType& watched,
                   bool upToDate);
  void entityUpdated(const Ref& source, const Ref& derived);  // `derived` is up to date now, and may be a new entity
  void replaceSourceEntity(const Ref& oldSource, const Ref& newSource, bool upToDate);  // the new one may be null
  void markUptoDate();
  void markUptoDateForSourceEntity(const Ref& source);
  void markUptoDateForDerivedEntity(const Ref& derived);
  void reset();                                      // forgets all entries
  void subscribeToLoadedBaseEntities(Asset* asset);  // for tracked entities that were loaded after the detector

  // A derived entity may be in several entries: the first one answers.
  Tracking isTrackingSourceEntity(const Ref& source) const;
  Tracking isTrackingDerivedEntity(const Ref& derived) const;
  bool isDerivedEntityUptoDate(const Ref& source) const;
  bool isUptoDate(const Ref& derived) const;
  bool isUptoDate() const;  // all entries are

  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

protected:
  EntityChangeDetector(Segment* segment, const boost::uuids::uuid& derivedAssetGuid);
  EntityChangeDetector(Segment* segment, uint64 id);
  std::wstring onToString() override;
  void onPreDeletion(DataChange::ETransact transact) override;
  void onObservedEntityPostChange(StrongRef<Entity> entity, DataChange::ETransact transact, const EChangeType& change,
                                  DataChange* details) override;
  void onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact transact) override;
  QV_ENTITY_CLASS(EntityChangeDetector)
  QV_MIGRATION_HELPER(EntityChangeDetectorMigrationHelper)

private:
  friend class EntityChangeDetectorDMCallback;
  using EType = EntityChangeDetectorDataChange::EType;
  using Position = std::size_t;  // rises from entry to entry
  enum ERole { eSource, eDerived };
  struct Entry {
    Ref entities[2];  // by role
    EChangeType watched;
    bool upToDate;
    uint64 indexedIds[2];  // a reference loses its id when it learns that its entity is gone
  };

  EMigrationStatus postMigrate(std::uint32_t storedVersion);
  void storeEntries();
  void restoreEntries();

  void append(Ref source, Ref derived, const EChangeType& watched, bool upToDate);
  void clearEntries();
  void setEntity(Position position, ERole role, const Ref& entity);
  std::vector<Position> find(ERole role, const Ref& entity, bool firstOnly) const;
  Position tracked(ERole role, const Ref& entity) const;
  Tracking tracking(ERole role, const Ref& entity) const;
  bool refusesAsSource(const Ref& source) const;
  template <class Change>
  void record(Position position, EType type, const EChangeType* changeType, Change change);
  void markEntryUptoDate(Position position);
  void deleteEntityEntries(const std::vector<Position>& positions, bool sourceDeleted);
  bool removeEntryIfNotRequred(Position position);
  void observe(const Ref& entity);
  void stopObservingIfUnused(const Ref& entity);

  std::map<Position, Entry> m_trackerEntities;
  std::set<std::pair<uint64, Position>> m_positionsById[2];  // by role
  Position m_nextPosition = 0;
  boost::uuids::uuid m_derivedAssetGuid{};
  Comparator m_entityComparator;
  StoredTrackerEntities<std::vector<std::string>> m_trackerEntitiesData;  // what visitors see; filled before each write
};
using EntityChangeDetectorMetaType = ConcreteEntityMetaType<EntityChangeDetector>;
}
