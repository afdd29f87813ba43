#pragma once
// A segment: the unit of loading, saving and change tracking inside an asset. It finds its entities by id.
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Segment/SegmentType.h"
#include "Platform/Objects/Locks.h"

#include <atomic>
#include <boost/uuid/uuid.hpp>
#include <cstdint>
#include <string>
#include <vector>

namespace Qv {
class Asset;
class Document;
class Entity;
class EntityEventSource;
class MetaType;
class MigrationHelper;
class MigrationStateValidator;
class SegmentAdapter;
class SegmentImpl;
class SegmentMigrator;
class Status;
class UniqueString;
class ValueMetaType;

// The asset owns its segments. A segment finds all its entities but keeps only its roots alive, and a save writes only
// what those roots reach: an entity that is owned only from another segment is not in the file. After a segment is
// closed, its address stays valid and is never reused, but only impl() may be called.
//
// Segments and entities belong to the thread that owns the document: the UI thread, unless it has handed that over
// (TransactionUtil::TxnMgrThreadScope). Other threads may read along while the owner changes nothing. While it changes
// something, they may only ask an open segment for counts, ids and names, and get at an entity through a
// LockingPassiveRef that the owner has made.
class Segment {
public:
  // ---- Creation and end ----
  // Adds an empty segment to the asset. Without a name it takes the identifier of its type; names may repeat. The
  // result is null, with an alert, when there is no type, when the asset's type has no segment type of that kind, or
  // when the segment would share its folder in the file with another one, as "A1" does with the eleventh "A". The flag
  // has no effect: the type tells whether the segment is transient.
  static Segment* create(Asset* asset, const std::string& name, SegmentType* type, bool = false);
  static Segment* create(Asset* asset, const std::string& name, SegmentType::EVelkornType type, bool = false);
  static Segment* create(Asset* asset, SegmentType* type, bool = false);
  static Segment* create(Asset* asset, SegmentType::EVelkornType type, bool = false);
  // For the readers of a package: the segment counts as being on disk, with nothing loaded yet.
  static Segment* create(Asset* asset, unsigned int id, const std::string& name, SegmentType* type);
  // A segment without an asset, for scratch data that is neither saved nor undone. The caller closes it.
  static Segment* makeTransientStandalone(const std::string& name);
  // Destroys the segment. An asset closes its segments itself. Remove the roots of an asset's segment first: while any
  // entity lives, the close reports that as a leak and returns false, and the segment is fit only for another close.
  // During the segment's load, a save of its document, or an event about it, the close is refused with an alert, and
  // returns false.
  bool close();

  static int getObjectCount() { return s_nObjectCount; }
  static unsigned int standaloneSegments();
  static Segment* standaloneSegment(unsigned int index);       // in the order of their creation
  static Segment* standaloneSegment(const std::string& name);  // the first of that name, or null

  // ---- Identity and state ----
  SegmentImpl* impl() const { return m_pImpl.load(std::memory_order_acquire); }  // null once the segment is closed
  // These three are null for a standalone segment.
  Asset* asset() const;
  Document* document() const;
  SegmentType* segmentType() const;
  unsigned int id() const;             // unique in the asset, and the same after every open
  unsigned int sessionWideID() const;  // its handle in text commands
  const std::string& userName() const;
  // The name with its number among the asset's segments of that name, such as "Design1". The package folder has this
  // name.
  const std::wstring& uniqueName() const;
  std::wstring toString() const;
  bool isTransient() const;     // no save writes it
  bool isTransactable() const;  // its type lets changes be undone
  bool isTransacting() const;   // it is transactable, and its asset records changes now
  bool isStandalone() const;
  bool isMetaLoaded() const;
  bool isBulkLoaded() const;  // its entities are in memory; true for a new segment
  bool isBulkLoading() const;
  bool existsOnDisk() const;
  // The application owns the adapter and destroys it when the segment closes. Setting another adapter destroys the
  // former one.
  SegmentAdapter* adapter() const;
  void adapter(SegmentAdapter* newAdapter);
  EntityEventSource* entityEventSource();  // tells of the creation, changes and deletion of the segment's entities

  // ---- Entities ----
  // A segment of an opened document has none until its asset is first used: see Asset::fullyInitializeIfNeeded.
  StrongRef<Entity> entity(uint64 id) const;  // null when there is none
  unsigned int entities() const;
  void entities(std::vector<StrongRef<Entity>>& entities) const;  // appends them by ascending id
  uint64 getHighestId() const;                                    // the id that the next new entity gets
  void resetHighestId(uint64 id);  // makes all later ids greater than this one; the counter never goes back

  // ---- Roots ----
  // Keeps the entity alive under the name, as a change that can be undone. Like any edit, it does not mark the asset
  // dirty. A null entity, an entity of another segment and an empty name are refused with an alert; a name that is in
  // use raises an alert and goes to the new entity. Of several names of one entity a file keeps only the first.
  void addRoot(StrongRef<Entity> entity, const std::string& name);
  void removeRoot(const std::string& name);                     // the entity is deleted unless something else owns it
  StrongRef<Entity> rootEntity(const std::string& name) const;  // null when there is none
  unsigned int rootEntities() const;
  // These two append to the list, in the order of the names.
  void rootEntities(std::vector<StrongRef<Entity>>& entities) const;
  void rootEntityIds(std::vector<std::string>& names) const;

  // ---- Loading and saving ----
  // These are steps of an open, of an asset's first use and of a save, which an application does not call by itself.
  void loadMeta(Status& status);  // throws for data that is damaged or of a version that cannot be read
  void loadBulk(Status& status);  // a failure goes into the status and leaves the segment without entities
  void unloadBulk();              // lets the roots go, with all changes that were not saved
  void save(Status& status);      // writes into the document's package in memory, not to its file
  // Asks for the hook postSegmentLoad while the segment loads, on any thread. The hook runs once for each entity or
  // value, when all segments of the load have been read. At other times this does nothing.
  void addPostSegmentLoadCallback(Entity* entity);
  void addPostSegmentLoadCallback(void* value, ValueMetaType* metaType, Segment* segment);

  // ---- Migration (Migration/Migrator.h tells the order of its steps) ----
  bool isMigrating() const;
  void markMigrating();
  // Any thread may ask for a migrator while the segment loads, and asking makes it run. The result is null when no
  // class is registered under the name, and null with an alert when the segment's type doesn't declare it.
  SegmentMigrator* segmentMigrator(const std::string& name);
  // Takes ownership of the helper.
  void registerMigrationHelper(void* instance, MetaType* metaType, MigrationHelper* helper);
  void unregisterMigrationHelper(void* instance, MetaType* metaType);
  MigrationStateValidator* getMigrationStateValidator() const;  // null except while its migrators run
  // These two return what the stored segment says of the class. If it doesn't name the class, they return the present
  // values.
  std::uint32_t persistedMetaTypeVersion(const MetaType* metaType) const;
  const UniqueString* persistedBaseMetaTypeId(const MetaType* metaType) const;

  Segment() = default;  // for SegmentImpl, which keeps the facades
  Segment(const Segment&) = delete;
  Segment& operator=(const Segment&) = delete;

private:
  friend class SegmentImpl;
  template <class T>
  friend class ::VelkornObjectsCounter;
  static std::atomic<std::int32_t> s_nObjectCount;
  std::atomic<SegmentImpl*> m_pImpl = nullptr;
  std::atomic<bool> m_bLive = false;  // true until the segment starts to close
  // The segment's id and its asset's identifier when it entered the asset. References sort their targets by them, also
  // after the segment has been closed.
  unsigned int m_idForOrder = 0;
  boost::uuids::uuid m_assetForOrder{};
};
}
