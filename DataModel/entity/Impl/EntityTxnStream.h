#pragma once
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Stream/ITempStream.h"
#include "DataModel/entity/Impl/OlderStates.h"

#include <atomic>
#include <memory>
#include <string>
#include <tbb/spin_mutex.h>
#include <unordered_map>
#include <vector>

namespace Qv {
class BinaryBulkLoadVisitor;
class EntityBulletin;
class EntityMetaType;
class RecordStream;
class VisitorContext;

// The states of entities that the history of a document needs. A record never moves. The stream is cut only when a
// transaction is aborted, and emptied when the history is empty. part() contains the newest records.
class EntityTxnStream : public ITempStream {
public:
  static constexpr int positionBits = 40;
  static constexpr uint64 noPosition = (1ull << positionBits) - 1;
  EntityTxnStream();
  ~EntityTxnStream() override;

  // Records the present state of the entity, and returns its position, or noPosition when that fails. If the state is
  // the same as the one at `former`, the result is `former`. Several threads may call this at once, since the hooks of
  // a save may change their entities.
  uint64 append(Entity* entity, uint64 former = noPosition);
  uint64 end() const { return m_end; }
  // The number of states that all documents have recorded so far.
  static uint64 statesOfAll() { return s_states.load(std::memory_order_relaxed) & noPosition; }
  void shorten(uint64 end);  // does nothing when a state behind this position is still needed

  // Moves the states into the temporary folder. That is useful only when they fill more than one block.
  bool hasStatesToSpool() const { return m_olderStates.takesMemory(); }
  void spool();

  // Bulletins call these when they are made and destroyed.
  void addBulletin() { ++m_bulletins; }
  void removeBulletin();
  bool hasBulletins() const { return m_bulletins != 0; }

  // The header of a state: parts u8, [hasObservers: observers], [hasSubjects: own subjects].
  static void saveHeader(const Entity* entity, IWriteStreamBase* stream, const VisitorContext& context);
  static void loadHeader(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context);

  // Lost entities: those that were destroyed without a bulletin that could bring them back. When a later replay looks
  // for such an entity, it is made again. Its members are restored as soon as no other state is being read.
  static bool isLostWithOwner(const Entity* dying);
  void keepLostEntity(Entity* entity);
  // Call this when the entity exists again.
  void forgetLostEntity(const Segment* segment, uint64 id) { m_lostEntities.erase({segment, id}); }
  Entity* makeLostEntity(Segment* segment, uint64 id);         // null when no such entity was lost
  static Entity* findLostEntity(Segment* segment, uint64 id);  // does the same in the stream of the segment's document

  // The root names of an entity, before a transaction and before its undo.
  struct RootNames {
    std::vector<std::string> before, after;
  };
  RootNames& rootNames(const EntityBulletin* bulletin);  // the reference stays valid until the names are forgotten
  void forgetRootNames(const EntityBulletin* bulletin);

private:
  struct Lost {
    uint64 position;
    EntityMetaType* metaType;
    std::uint32_t scheduledForDeletion;  // not 0 when an undo had deleted the entity while somebody still held it
  };
  struct Key {
    const Segment* segment;
    uint64 id;
    bool operator==(const Key&) const = default;
  };
  struct Hash {
    std::size_t operator()(const Key& key) const {
      return std::hash<const void*>()(key.segment) ^ (key.id * 0x9e3779b97f4a7c15ull);
    }
  };
  enum EPart : unsigned char { hasObservers = 1, hasSubjects = 2, hasMap = 4 };
  class Record;

  bool onCache(const Object* object) override;
  bool onRestore(Segment*, uint64) override { return false; }
  bool onRestore(Object* object, uint64 position) override;
  std::unique_ptr<Record> takeRecord();
  bool load(Entity* entity, uint64 position);
  const IBinaryReadStream* streamAt(uint64 position);  // null when the state can't be read
  void closeBlock(std::size_t expectedSize);           // `expectedSize` is the size of the next block
  void cutAt(uint64 end);
  bool standsAt(const RecordStream& record, uint64 position);

  static inline constinit std::atomic<uint64> s_states = 0;
  tbb::spin_mutex m_mutex;  // held to add or find a record, but not while the state of an entity is being written
  uint64 m_end = 0;
  OlderStates m_olderStates;  // all states before part()
  std::atomic<std::size_t> m_bulletins = 0;
  std::vector<std::unique_ptr<Record>> m_spareRecords;  // append() takes one of these, and gives it back
  // One loader is enough: while a state is being read, no other one is.
  std::unique_ptr<BinaryBulkLoadVisitor> m_pLoader;
  bool m_bLoading = false;
  std::unordered_map<Key, Lost, Hash> m_lostEntities;
  uint64 m_lastLostPosition = 0;
  std::vector<std::pair<StrongRef<Entity>, uint64>> m_toLoad;
  std::unordered_map<const EntityBulletin*, RootNames> m_rootNames;
};
}
