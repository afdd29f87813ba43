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

// The states of the entities that a document's history needs. Records stay where they are; the stream becomes shorter
// only when a transaction is aborted, and empty when the history is. The stream's part() holds the newest records.
class EntityTxnStream : public ITempStream {
public:
  static constexpr int positionBits = 40;
  static constexpr uint64 noPosition = (1ull << positionBits) - 1;
  EntityTxnStream();
  ~EntityTxnStream() override;

  // Where the entity's state stands now; noPosition: it could not be written. A state that equals the one at `former`
  // is not written again. Several threads may append at once, as the hooks of a save do when they change their
  // entities.
  uint64 append(Entity* entity, uint64 former = noPosition);
  uint64 end() const { return m_end; }
  static uint64 statesOfAll() { return s_states.load(std::memory_order_relaxed) & noPosition; }  // written so far
  void shorten(uint64 end);  // unless a state behind it is still needed

  // Puts the states into the temporary folder. That is worth while only when they fill more than one block.
  bool hasStatesToSpool() const { return m_olderStates.takesMemory(); }
  void spool();

  // Bulletins say when they come and go.
  void addBulletin() { ++m_bulletins; }
  void removeBulletin();
  bool hasBulletins() const { return m_bulletins != 0; }

  // The header of a state: parts u8, [hasObservers: observers], [hasSubjects: own subjects]
  static void saveHeader(const Entity* entity, IWriteStreamBase* stream, const VisitorContext& context);
  static void loadHeader(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context);

  // An entity that dies without a bulletin to bring it back. When a later replay looks for it, it is made again. Its
  // state follows as soon as no other state is being read.
  static bool isLostWithOwner(const Entity* dying);
  void keepLostEntity(Entity* entity);
  void forgetLostEntity(const Segment* segment, uint64 id) { m_lostEntities.erase({segment, id}); }  // it is there
  Entity* makeLostEntity(Segment* segment, uint64 id);         // null: there was none
  static Entity* findLostEntity(Segment* segment, uint64 id);  // the same, in the stream of the segment's document

  // The names of an entity as a root, before the transaction of a bulletin and before it was undone.
  struct RootNames {
    std::vector<std::string> before, after;
  };
  RootNames& rootNames(const EntityBulletin* bulletin);  // stays where it is until it is forgotten
  void forgetRootNames(const EntityBulletin* bulletin);

private:
  struct Lost {
    uint64 position;
    EntityMetaType* metaType;
    std::uint32_t scheduledForDeletion;  // an undo had taken it away, and somebody still held it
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
  const IBinaryReadStream* streamAt(uint64 position);  // null: the state can't be read
  void closeBlock(std::size_t expectedSize);           // of the next one
  void cutAt(uint64 end);
  bool standsAt(const RecordStream& record, uint64 position);

  static inline constinit std::atomic<uint64> s_states = 0;
  tbb::spin_mutex m_mutex;  // held for an append or a look-up, not while an entity is asked for its state
  uint64 m_end = 0;
  OlderStates m_olderStates;  // all before the part
  std::atomic<std::size_t> m_bulletins = 0;
  std::vector<std::unique_ptr<Record>> m_spareRecords;  // an append takes one, and gives it back
  std::unique_ptr<BinaryBulkLoadVisitor> m_pLoader;     // reading a state never leads to reading another
  bool m_bLoading = false;
  std::unordered_map<Key, Lost, Hash> m_lostEntities;
  uint64 m_lastLostPosition = 0;
  std::vector<std::pair<StrongRef<Entity>, uint64>> m_toLoad;
  std::unordered_map<const EntityBulletin*, RootNames> m_rootNames;
};
}
