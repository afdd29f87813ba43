#pragma once
// Remembers entities that were derived from others, and tells whether each is still up to date with its source.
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
// The stored form of the entries: each has a source and a derived entity, the watched kinds of change, and whether the
// derived entity is up to date.
template <class ChangeTypes>
using StoredTrackerEntities =
    std::list<std::pair<std::pair<PassiveRef<Entity>, PassiveRef<Entity>>, std::pair<ChangeTypes, bool>>>;

struct EntityChangeDetectorMigrationHelper : MigrationHelper {
  using MigrationHelper::MigrationHelper;
  StoredTrackerEntities<int> trackerEntities;  // version 0 stored the kinds of change as an index
};

// The detector is an entity, so its entries are saved, undone and redone. It observes the entities in its entries.
// After a watched change of a source, it asks the comparator whether the derived entity is still up to date. A deleted
// entity is removed from its entry.
// A reference counts as set when it names an entity, even one that isn't loaded. The functions throw
// std::invalid_argument for a source that isn't set, and for an entity that must be tracked but isn't.
class EntityChangeDetector : public Entity, public IEntityObserver {
public:
  using Ref = PassiveRef<Entity>;
  using EChangeType = DataChange::EChangeType;
  // Returns whether the derived entity is still up to date after that change of its source.
  using Comparator = bool (*)(const Ref& source, const Ref& derived, EChangeType change, const DataChange* details,
                              const boost::uuids::uuid& derivedAssetGuid);
  // Whether the entity is tracked. If so, also the other entity of its entry, the watched kinds of change, and whether
  // the derived entity is up to date.
  using Tracking = std::pair<bool, std::tuple<Ref, EChangeType, bool>>;

  static MemberSet* memberSet() { return s_metaType()->memberSet(); }
  static StrongRefCreator<EntityChangeDetector> make(Segment* segment, const boost::uuids::uuid& derivedAssetGuid);
  const boost::uuids::uuid& derivedAssetGuid() const { return m_derivedAssetGuid; }
  // The comparator survives an undo and a paste, but isn't saved in files. Without one, any watched change of a source
  // makes its derived entity outdated, unless the derived entity is the source itself.
  void entityComparator(Comparator comparator);

  // Each source has only one entry. If there is an entry already, this is refused with an alert. Several sources may
  // have the same derived entity.
  void addEntity(const Ref& source, const Ref& derived, const EChangeType& watched, bool upToDate);
  void addEntity(const Ref& source, const EChangeType& watched, bool upToDate);
  void addEntities(const std::vector<std::pair<Ref, Ref>>& sourcesAndDerived, const EChangeType& watched,
                   bool upToDate);
  // Marks the entry of the source as up to date. `derived` may be a new entity.
  void entityUpdated(const Ref& source, const Ref& derived);
  void replaceSourceEntity(const Ref& oldSource, const Ref& newSource, bool upToDate);  // the new source may be null
  void markUptoDate();
  void markUptoDateForSourceEntity(const Ref& source);
  void markUptoDateForDerivedEntity(const Ref& derived);
  void reset();  // removes all entries
  // Call this when tracked entities were loaded after the detector, so that it can observe them.
  void subscribeToLoadedBaseEntities(Asset* asset);

  // If a derived entity is in several entries, the first one is returned.
  Tracking isTrackingSourceEntity(const Ref& source) const;
  Tracking isTrackingDerivedEntity(const Ref& derived) const;
  bool isDerivedEntityUptoDate(const Ref& source) const;
  bool isUptoDate(const Ref& derived) const;
  bool isUptoDate() const;  // true when all entries are up to date

  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

protected:
  EntityChangeDetector(Segment* segment, const boost::uuids::uuid& derivedAssetGuid);
  EntityChangeDetector(Segment* segment, uint64 id);
  std::wstring onToString() override;
  void version(std::uint32_t version) { migratingVersion(s_metaType(), version); }
  void onPreDeletion(DataChange::ETransact transact) override;
  void onObservedEntityPostChange(StrongRef<Entity> entity, DataChange::ETransact transact, const EChangeType& change,
                                  DataChange* details) override;
  void onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact transact) override;
  QV_ENTITY_CLASS(EntityChangeDetector)
  QV_MIGRATION_HELPER(EntityChangeDetectorMigrationHelper)

private:
  friend class EntityChangeDetectorDMCallback;
  using EType = EntityChangeDetectorDataChange::EType;
  using Position = std::size_t;  // later entries have higher positions
  enum ERole { eSource, eDerived };
  struct Entry {
    Ref entities[2];  // the indexes are of the type ERole
    EChangeType watched;
    bool upToDate;
    // The ids when the entry was indexed. They are kept here since a reference loses its id when its entity is gone.
    uint64 indexedIds[2];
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
  std::set<std::pair<uint64, Position>> m_positionsById[2];  // the indexes are of the type ERole
  Position m_nextPosition = 0;
  boost::uuids::uuid m_derivedAssetGuid{};
  Comparator m_entityComparator;
  // The entries as visitors see them. Filled before each write.
  StoredTrackerEntities<std::vector<std::string>> m_trackerEntitiesData;
};
using EntityChangeDetectorMetaType = ConcreteEntityMetaType<EntityChangeDetector>;
}
