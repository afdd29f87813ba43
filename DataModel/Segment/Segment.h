#pragma once
// A segment: the unit of loading, saving and change tracking inside an asset. It finds its entities by id.
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Segment/SegmentType.h"
#include "Platform/Objects/Locks.h"

#include <atomic>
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

// Entities keep themselves out of the table when they die; the segment keeps only its roots alive. The facade itself is
// never freed, so that whoever has kept its address can still ask whether the segment lives.
class Segment {
public:
  // Creation. A new segment counts as loaded; one with a stored id is on disk and has nothing loaded yet.
  static Segment* create(Asset* asset, const std::string& name, SegmentType* type, bool = false);
  static Segment* create(Asset* asset, const std::string& name, SegmentType::EVelkornType type, bool = false);
  static Segment* create(Asset* asset, SegmentType* type, bool = false);
  static Segment* create(Asset* asset, SegmentType::EVelkornType type, bool = false);
  static Segment* create(Asset* asset, unsigned int id, const std::string& name, SegmentType* type);
  static Segment* makeTransientStandalone(const std::string& name);  // without an asset, for scratch data
  bool close();  // true: the segment is gone; false: it stays with the entities that are still referenced

  static int getObjectCount() { return s_nObjectCount; }
  static unsigned int standaloneSegments();
  static Segment* standaloneSegment(unsigned int index);
  static Segment* standaloneSegment(const std::string& name);  // the first of that name, or null

  // Identity and state
  SegmentImpl* impl() const { return m_pImpl.load(std::memory_order_acquire); }  // null once the segment is gone
  Asset* asset() const;  // null for a standalone segment; so are the next two
  Document* document() const;
  SegmentType* segmentType() const;
  unsigned int id() const;             // unique in the asset
  unsigned int sessionWideID() const;  // its handle in text commands
  const std::string& userName() const;
  const std::wstring& uniqueName() const;  // also the name of its folder in the package
  std::wstring toString() const;
  bool isTransient() const;
  bool isTransactable() const;
  bool isTransacting() const;
  bool isStandalone() const;
  bool isMetaLoaded() const;
  bool isBulkLoaded() const;
  bool isBulkLoading() const;
  bool existsOnDisk() const;
  SegmentAdapter* adapter() const;
  void adapter(SegmentAdapter* newAdapter);  // destroys the one before
  EntityEventSource* entityEventSource();

  // Entities. Lists are appended to.
  StrongRef<Entity> entity(uint64 id) const;
  unsigned int entities() const;
  void entities(std::vector<StrongRef<Entity>>& entities) const;  // by ascending id
  uint64 getHighestId() const;                                    // the id that the next new entity gets
  void resetHighestId(uint64 id);                                 // the next id is above this one from now on

  // Roots: entities that the segment keeps alive under a name.
  void addRoot(StrongRef<Entity> entity, const std::string& name);
  void removeRoot(const std::string& name);
  StrongRef<Entity> rootEntity(const std::string& name) const;
  unsigned int rootEntities() const;
  void rootEntities(std::vector<StrongRef<Entity>>& entities) const;  // these two in the order of the names
  void rootEntityIds(std::vector<std::string>& names) const;

  // Loading and saving; failures go into the status.
  void loadMeta(Status& status);
  void loadBulk(Status& status);
  void unloadBulk();
  void save(Status& status);
  void addPostSegmentLoadCallback(Entity* entity);
  void addPostSegmentLoadCallback(void* value, ValueMetaType* metaType, Segment* segment);

  // Migration
  bool isMigrating() const;
  void markMigrating();
  // While the segment loads, on any thread. Asking for a migrator makes it run. Null when no class is registered under
  // the name, and with an alert when the segment's type doesn't declare it.
  SegmentMigrator* segmentMigrator(const std::string& name);
  void registerMigrationHelper(void* instance, MetaType* metaType, MigrationHelper* helper);  // takes the helper
  void unregisterMigrationHelper(void* instance, MetaType* metaType);
  MigrationStateValidator* getMigrationStateValidator() const;
  std::uint32_t persistedMetaTypeVersion(const MetaType* metaType) const;  // as the segment was stored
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
  std::atomic<bool> m_bLive = false;  // until it starts to close
};
}
