#pragma once
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Segment/Impl/EntityTable.h"
#include "DataModel/Segment/Impl/StoredSegment.h"
#include "DataModel/Segment/Impl/UnknownTypes.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/EntityEvents.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Objects/ScalableAllocated.h"

#include <boost/uuid/uuid.hpp>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

namespace Qv {
class MigrationHelperTable;
class MigratorTable;
class Member;
class SegmentDataLoader;
class SegmentTestor;
class ValueMetaType;
class ZipFolder;

class SegmentImpl : VelkornObjectsCounter<Segment>, public ScalableAllocated {
public:
  // These make a new segment, a stored segment with its id, and a standalone segment.
  static Segment* create(Asset* asset, const std::string& name, SegmentType* type);
  static Segment* create(Asset* asset, unsigned int id, const std::string& name, SegmentType* type);
  static Segment* createStandalone(const std::string& name);
  SegmentImpl(const SegmentImpl&) = delete;
  SegmentImpl& operator=(const SegmentImpl&) = delete;

  // False as soon as the segment starts to close. The pointer may also be to a segment that was closed long ago.
  static bool isLiveSegment(const Segment* segment) {
    return segment && segment->m_bLive.load(std::memory_order_acquire);
  }
  // These two may be asked about closed segments as well.
  static unsigned int idForOrder(const Segment* segment) { return segment->m_idForOrder; }
  static const boost::uuids::uuid& assetForOrder(const Segment* segment) { return segment->m_assetForOrder; }
  static unsigned int standaloneSegments();
  static Segment* standaloneSegment(unsigned int index);
  static Segment* standaloneSegment(const std::string& name);

  Segment* interface() const { return m_pInterface; }
  Asset* asset() const { return m_pAsset; }
  SegmentType* segmentType() const { return m_pType; }
  // How files name the segment's type. A type that is not registered here is written back as it was read.
  struct StoredType {
    std::string identifier, addIn;
    std::uint32_t kind = SegmentType::eUnknown;
  };
  StoredType storedType() const {
    return isTypeKnown() ? StoredType{m_pType->identifier(), m_pType->addIn(), m_pType->velkornType()} : m_unknownType;
  }
  bool isTypeKnown() const { return m_unknownType.identifier.empty(); }
  void unknownType(StoredType type) { m_unknownType = std::move(type); }
  // Whether the segment is alive, and `object` is the segment itself, its asset or its document.
  static bool isOrLiesIn(const Segment* segment, const void* object);
  unsigned int id() const { return m_id; }
  void id(unsigned int id) { m_id = id; }  // sets the stored id
  unsigned int sessionWideID() const { return m_handle; }
  const std::string& userName() const { return m_userName; }
  void userName(const std::string& name) { m_userName = name; }  // sets the stored name
  const std::wstring& uniqueName();
  void uniqueName(const std::wstring& name) { m_uniqueName = name; }  // called when its folder has been renamed
  std::wstring toString() const;
  bool isTransient() const { return m_bTransient; }
  bool isTransactable() const { return m_bTransactable; }
  bool isTransacting() const;
  bool isStandalone() const { return m_bStandalone; }
  bool isMetaLoaded() const { return m_bMetaLoaded; }
  bool isBulkLoaded() const { return m_bBulkLoaded; }
  bool isBulkLoading() const { return m_bBulkLoading; }
  bool existsOnDisk() const { return m_bExistsOnDisk; }
  bool isClosing() const { return m_bClosing; }
  SegmentAdapter* adapter() const { return m_pAdapter; }
  void adapter(SegmentAdapter* newAdapter);
  EntityEventSource& entityEventSource() { return m_entityEventSource; }
  SegmentDataLoader* segmentDataLoader() const { return m_pSegmentDataLoader; }
  void setSegmentDataLoader(SegmentDataLoader* loader) { m_pSegmentDataLoader = loader; }
  SegmentTestor* segmentTestor() const { return m_pSegmentTestor; }
  void setSegmentTestor(SegmentTestor* testor) { m_pSegmentTestor = testor; }

  // Call this before each write to the segment's entities or roots, and before any lock is taken. It passes the
  // auto-save gate and marks the asset for the next backup.
  void beforeChange() const;

  // ---- Entities ----
  void _add(Entity* entity);                   // adds a new entity, which already has its id
  void _addAndResetHighestId(Entity* entity);  // adds an entity with a given id; the next id is the one after it
  void _remove(Entity* entity);
  class ParallelEntering {  // the scope in which several threads make stored entities
  public:
    explicit ParallelEntering(SegmentImpl& segment) : m_entities(segment.m_entities) { m_entities.share(); }
    ~ParallelEntering() { m_entities.endSharing(); }
    ParallelEntering(const ParallelEntering&) = delete;
    ParallelEntering& operator=(const ParallelEntering&) = delete;

  private:
    EntityTable& m_entities;
  };
  Entity* _entity(uint64 id) const { return m_entities.find(id); }  // needs no lock
  // Calls `use` with the entity, or with null. No other thread can free the entity meanwhile, and `use` must not make
  // or release entities.
  void withEntity(uint64 id, const std::function<void(Entity*)>& use) const;
  // May also be asked while another thread works on the segment. Null when there is no such entity, or when it is just
  // being made.
  const EntityMetaType* metaTypeOf(uint64 id) const;
  unsigned int entities() const { return m_entities.size(); }
  void entities(std::vector<StrongRef<Entity>>& entities) const;
  static bool isStorableId(uint64 id) { return id < 1ull << 63; }  // a larger id or counter in a file means damage
  // Called for each entity once it is constructed, since its class is known only then. The segment remembers entities
  // whose class wants a call before saves. So a backup need not look at each entity while the UI thread waits.
  void noteComplete(const Entity* entity);
  void entitiesAskingForPreSave(std::vector<StrongRef<Entity>>& entities) const;
  uint64 _getAndIncrementNextAvailableId() {
    if (getHighestId() < m_endOfAwaitedIds.get()) passOverAwaitedIds();
    return m_nextAvailableId.fetch_add(1, std::memory_order_relaxed);
  }
  uint64 getHighestId() const { return m_nextAvailableId.load(std::memory_order_relaxed); }
  void _resetNextAvailableId(uint64 id);
  // Another document may have been saved with a later version of this segment's file. Then it may name entities that
  // this version has never had. Their ids are awaited: no new entity gets such an id, and references to them stay as
  // they are stored.
  void await(uint64 id);  // notes an id that a file names; does nothing if the id was given away
  bool isAwaited(uint64 id) const;
  bool awaitsAny() const { return m_endOfAwaitedIds.get() != 0; }
  void loadHighestId(uint64 id);
  uint64 highestIdToSave() const;  // the stored counter, until a new entity gets an id
  uint64 persistedHighestId() const { return m_stored.highestId.get(); }
  void updatePersistedHighestId(uint64 id) { m_stored.highestId.raiseTo(id); }
  uint64 backedUpHighestId() const { return m_backedUpHighestId.load(std::memory_order_relaxed); }

  // Roots. The first two functions record the change. The last two are for undo, redo and abort, which restore recorded
  // names.
  void addRoot(const StrongRef<Entity>& entity, const std::string& name);
  void removeRoot(const std::string& name);
  StrongRef<Entity> rootEntity(const std::string& name) const;
  unsigned int rootEntities() const;
  void rootEntities(std::vector<StrongRef<Entity>>& entities) const;
  void rootEntityIds(std::vector<std::string>& names) const;
  std::vector<std::string> rootNames(const Entity* entity) const;  // the names are in byte order
  std::vector<std::string> takeRootNames(Entity* entity);  // removes the names, so the entity is no root afterwards
  void giveRootNames(Entity* entity, const std::vector<std::string>& names);
  // The first name in byte order; empty when the entity is no root.
  std::string firstRootName(const Entity* entity) const;
  std::vector<uint64> rootIds() const;  // ascending

  // Stored meta types. The record at position p has the index 256 + p.
  static constexpr unsigned int MIN_PERSISTED_ENTITY_META_TYPE_INDEX = 256;
  void buildMetaTypeRecords(const std::vector<StrongRef<Entity>>& entities, const std::set<ValueMetaType*>& valueTypes);
  void clearPersistedMetaTypes();
  unsigned int addPersistedMetaType(MetaTypeRecord record);             // returns the index of the record
  unsigned int persistedMetaTypeIndex(const MetaType* metaType) const;  // 0: none
  bool isValidPersistedMetaTypeIndex(unsigned int index) const {
    return index - MIN_PERSISTED_ENTITY_META_TYPE_INDEX < m_stored.metaTypes.size();
  }
  const MetaTypeRecord& persistedMetaType(unsigned int index) const;
  const std::vector<MetaTypeRecord>& persistedMetaTypes() const { return m_stored.metaTypes; }
  void findEntityMetaTypes();  // finds the classes of the records; call this before a bulk stream is read
  // Whether the segment stores an older version of a class. This is known after findEntityMetaTypes().
  bool storesOlderTypes() const { return m_stored.hasOlderTypes; }
  // Loads the add-in of the type if necessary; null for an unknown type.
  static MetaType* findStoredType(const MetaTypeRecord& record);
  bool storesMetaType(const std::string& identifier) const;
  UnknownTypes& unknownTypes() { return m_unknownTypes; }
  std::uint32_t persistedMetaTypeVersion(const MetaType* metaType) const;
  const UniqueString* persistedBaseMetaTypeId(const MetaType* metaType) const;
  // Whether an older version of the class, or of one of its bases, derived from an unknown class.
  bool hadUnknownBase(const MetaType* metaType) const;

  // Where each entity's record starts in the binary bulk stream, and where the data of its core base classes starts.
  using Positions = StoredSegment::Positions;
  void setEntityPosition(uint64 id, uint64 position) { setPosition(m_stored.entityPositions, id, position); }
  void setCommonDataPosition(uint64 id, uint64 position) { setPosition(m_stored.commonDataPositions, id, position); }
  uint64 entityOffset(uint64 id) const;
  uint64 commonDataPosition(uint64 id) const;  // 0: none
  const Positions& entityPositions() const { return m_stored.entityPositions; }
  const Positions& commonDataPositions() const { return m_stored.commonDataPositions; }
  void clearEntityPositions(std::size_t expected = 0);

  // ---- Further data of the meta stream ----
  std::vector<boost::uuids::uuid>& previousSavedVersions() { return m_stored.previousVersions; }
  boost::uuids::uuid currentVersion() const { return m_stored.currentVersion; }
  void currentVersion(const boost::uuids::uuid& version) { m_stored.currentVersion = version; }
  SoftwareVersion::VersionInfo lastSavedSoftwareVersion() const { return m_stored.softwareVersion; }
  void lastSavedSoftwareVersion(SoftwareVersion::VersionInfo version) { m_stored.softwareVersion = version; }
  std::uint32_t persistedVersion() const { return m_stored.streamVersion; }
  void persistedVersion(std::uint32_t version) { m_stored.streamVersion = version; }
  XSegRefTable& xSegRefTable() {
    passAutoSaveGate();
    return m_stored.xSegRefTable;
  }
  uint64 bulkSize() const { return m_stored.bulkSize; }

  // Migration. For each module there is the number of the last migrator that the stored data has been through, plus
  // one.
  const MaxMigratorNumbers& persistedMaxMigratorNumbers() const { return m_persistedMaxMigratorNumbers; }
  void clearPersistedMaxMigratorNumbers() { m_persistedMaxMigratorNumbers.clear(); }
  void setPersistedMaxMigratorNumber(const std::string& module, unsigned int number) {
    m_persistedMaxMigratorNumbers[module] = number;
  }
  bool isMigrating() const { return m_bMigrating; }
  void markMigrating() { m_bMigrating = true; }
  bool isMigrated() const { return m_bMigrated; }
  void markMigrated();
  void clearMigrated() { m_bMigrated = false; }
  // Whether the segment is migrating, or its type has migrators that the stored data has not been through.
  bool isBehind() const;
  void prepareSegmentMigrators();
  SegmentMigrator* segmentMigrator(const std::string& name);
  void segmentMigrateIfNeed(Status& status);
  // Call this when the whole load has succeeded. It sets the marks and numbers, and returns whether data was migrated.
  bool acceptMigration();
  void clearSegmentMigrators();
  MigrationStateValidator* getMigrationStateValidator() const { return m_pMigrationStateValidator; }
  void registerMigrationHelper(void* instance, MetaType* metaType, MigrationHelper* helper);
  void unregisterMigrationHelper(void* instance, MetaType* metaType);
  void clearMigrationHelpers();

  // Passive references of other segments that were read before this segment was loaded. The load of this segment then
  // tests the classes of their targets.
  struct UncheckedRef {
    PassiveRef<Entity> owner;
    uint64 targetId;
    bool (*acceptsTarget)(Entity*);
  };
  void addUncheckedRef(UncheckedRef ref);  // any thread may call this
  std::vector<UncheckedRef> takeUncheckedRefs();

  // References into other segments that the last save of the document has written.
  struct ForeignRef {
    uint64 ownerId;
    const Member* member;  // null for a named value
    Segment* targetSegment;
    uint64 targetId;
    bool isStrong;
    bool isNull;  // true when the reference was written as null, since its target would not be found
  };
  void addWrittenForeignRef(const ForeignRef& ref);  // any thread may call this
  std::vector<ForeignRef> takeWrittenForeignRefs() { return std::exchange(m_writtenForeignRefs, {}); }
  // The guids of the assets for which such references wait, since their documents are not open.
  void addAwaitedAsset(const std::wstring& guid);  // any thread may call this
  std::set<std::wstring> takeAwaitedAssets() { return std::exchange(m_awaitedAssets, {}); }
  bool isPersisted(uint64 entityId) const;  // the streams in the package hold the entity

  // ---- Loading and saving ----
  void loadMeta(Status& status);  // throws for data that can't be read
  void loadBulk(Status& status);  // after a failure the segment has no entities
  void unloadBulk();
  void save(Status& status);
  // These read and write files outside the package, and keep what the segment knows of its own streams. loadFromFile
  // reads a file that was saved with a SegmentTestor. The segment must have no entities, and has none after a failure.
  void loadFromFile(const std::wstring& path, bool withEntities, Status& status);
  // Writes both streams into one file.
  void saveToSimpleFile(const std::wstring& path, bool binary, bool append, Status& status);
  bool isBinary() const;
  bool isStoredInBinary();  // tells the form of the stored streams, even if the next save will write the other one
  void markUnloaded() { m_bMetaLoaded = m_bBulkLoaded = false; }
  // The folder of both streams
  const ZipFolder* storedFolder();  // the folder from which the streams are read; null when nothing is stored
  ZipFolder* streamFolder();  // the folder to which the streams are written; null, after an alert, when there is none

  // ---- Closing ----
  void holdEntity(const StrongRef<Entity>& entity);  // keeps the entity alive until releaseEntities()
  void releaseEntities();  // releases the roots and the held entities; from then on, nothing counts as loaded
  // Also releases entities that are held only by each other.
  static void releaseEntities(const std::vector<Segment*>& segments);
  bool close();
  bool discard();  // closes a segment that isn't known outside its asset yet

private:
  struct Registry;
  static Registry& registry();
  SegmentImpl(Asset* asset, const std::string& name, SegmentType* type);
  ~SegmentImpl();
  // While a backup reads the segment, m_stored has the data of the backup. So call this before you use the segment's
  // own data.
  void passAutoSaveGate() const {
    if (AutoSaveGate::isAnythingLent() && m_pAsset) AutoSaveGate::pass(m_pInterface->document());
  }
  void enterAsset();  // does the last steps of each construction
  bool wasGivenAway(uint64 id) const;
  void passOverAwaitedIds();
  static Segment* initializedByAddIn(SegmentImpl* segment);

  using Roots = std::map<std::string, StrongRef<Entity>>;
  static void recordRootChange(Entity* entity);
  StrongRef<Entity> setRoot(const std::string& name, const StrongRef<Entity>& entity);  // these two take no lock
  StrongRef<Entity> eraseRoot(Roots::iterator root);
  unsigned int addMetaTypeWithBases(MetaType* metaType);  // returns the index of the type
  static void setPosition(Positions& positions, uint64 id, uint64 position);
  class ExchangedStored;
  void saveBinary(Status& status);
  void saveXml(Status& status);
  void deleteParts(const std::vector<std::wstring>& names, const Status& status);
  void reportLoadError(const char* scope, const wchar_t* event, const std::string& errorCode,
                       const std::wstring& text) const;
  void dropEntities();
  void unregister();
  void reportLeaks() const;

  Segment* const m_pInterface;
  Asset* const m_pAsset;
  std::string m_userName;
  SegmentType* const m_pType;
  StoredType m_unknownType;
  unsigned int m_id = 0;
  bool m_bTransient;
  bool m_bTransactable = false;
  const bool m_bStandalone;
  bool m_bMetaLoaded = true;
  std::atomic<bool> m_bBulkLoaded = true;
  std::atomic<bool> m_bExistsOnDisk = false;
  bool m_bClosing = false;
  std::atomic<bool> m_bBulkLoading = false;
  bool m_bMigrating = false;
  bool m_bMigrated = false;
  std::wstring m_uniqueName;
  unsigned int m_handle = 0;
  SegmentAdapter* m_pAdapter = nullptr;
  EntityEventSource m_entityEventSource;
  SegmentDataLoader* m_pSegmentDataLoader = nullptr;
  SegmentTestor* m_pSegmentTestor = nullptr;
  MigratorTable* m_pSegmentMigrators = nullptr;  // owned; set from the load to the end of the migration
  std::atomic<MigrationHelperTable*> m_pMigrationHelpers = nullptr;  // owned; made for the first helper
  MigrationStateValidator* m_pMigrationStateValidator = nullptr;

  // These are changed under the lock word. The table and the counters are read without it.
  mutable LockWord m_lock;
  EntityTable m_entities;
  std::atomic<uint64> m_nextAvailableId = 0;
  std::atomic<uint64> m_backedUpHighestId = 0;
  RisingId m_endOfAwaitedIds;
  std::vector<std::pair<uint64, uint64>> m_passedOverIds;  // each range has its first id and the id after its last
  Roots m_roots;
  // For each entity id the keys of m_roots, sorted.
  std::unordered_map<uint64, std::vector<std::string_view>> m_rootNames;
  std::vector<StrongRef<Entity>> m_heldEntities;
  std::set<uint64> m_idsAskingForPreSave;
  std::vector<UncheckedRef> m_uncheckedRefs;

  // Only the one thread that saves or loads the segment writes these.
  StoredSegment m_stored{m_pInterface};
  std::vector<ForeignRef> m_writtenForeignRefs;
  std::set<std::wstring> m_awaitedAssets;
  MaxMigratorNumbers m_persistedMaxMigratorNumbers;
  UnknownTypes m_unknownTypes{m_pInterface};
};
}
