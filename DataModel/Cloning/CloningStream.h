#pragma once
// The copied entities of one segment, from a copy to the last of its pastes.
#include "DataModel/Cloning/CloneRefMetaPersister.h"
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Stream/ITempStream.h"

#include <map>
#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

namespace Qv {
class BlobLists;
class IBlobFolder;
class ZipFolder;
class CloneManager;
class CloningContext;
class EntityMetaType;
class ValueMetaType;

// The clone manager makes and drives the streams, on its own thread. Hooks get the stream of their entity: they find
// clones and originals through it, and ask for further hooks.
class CloningStream : public ITempStream {
public:
  // What is known of a written entity beside its record, which holds the rest of its header and its members.
  struct Record {
    uint64 id;
    uint64 position;
    EntityMetaType* metaType;  // whose members are written
    bool isHeaderOnly;         // the entity was cut off
  };
  struct Clone {
    const Record* record;
    StrongRef<Entity> entity;
  };

  CloningStream(const std::wstring& name, Segment* source, std::vector<PassiveRef<Entity>> entities);
  ~CloningStream() override;

  const CloneManager& manager() const { return m_manager; }  // of the thread that made the stream
  Segment* sourceSegment() const { return m_pSourceSegment; }
  Segment* targetSegment() const { return m_pTargetSegment; }           // null outside a paste
  CloningContext* cloningContext() const { return m_pCloningContext; }  // null outside a copy and a paste
  void cloningContext(CloningContext* context) { m_pCloningContext = context; }

  // The clones of the paste under way. An original may have been deleted since the copy: only its id counts.
  StrongRef<Entity> clonedEntity(uint64 originalId) const;
  StrongRef<Entity> clonedEntity(const PassiveRef<Entity>& original) const;
  PassiveRef<Entity> originalEntity(uint64 cloneId) const;
  PassiveRef<Entity> originalEntity(const PassiveRef<Entity>& clone) const;
  bool isClonedEntity(uint64 id) const { return findClone(id) != nullptr; }

  // Asks for the post-paste hook of an entity or a value, once. What a hook asks for runs in a further pass. The final
  // hooks run when no others are left. An entity that is added to the final ones is taken out of the others.
  void addPostClonePasteCallback(Entity* entity, bool final);
  void addPostClonePasteCallback(void* value, ValueMetaType* metaType, Segment* segment, bool final);

  // Copying. Entities that are added after the stream has been written are not copied.
  void addEntityToClone(const PassiveRef<Entity>& entity) { m_entitiesToClone.push_back(entity); }
  void write(Status& status);
  void addRecord(const Record& record, const std::string& rootName);  // by ascending id

  // The steps of a paste. Each is taken by all streams before the next, so that references find their clones.
  void makeClones(Segment* target);
  void readClones(Status& status);
  void finishClones(Status& status);
  void handOverClones(std::map<PassiveRef<Entity>, StrongRef<Entity>>& clones);
  void clearClones();  // drops all that belongs to the copy or the paste under way; the records stay

  // The blobs of the copied entities, for their hooks. They exist only while the stream is written or a paste finishes.
  IBlobFolder* blobFolder(const std::wstring& name, bool isBlobFolder, bool create);
  ZipFolder* blobRootFolder();
  BlobLists& blobLists() { return *m_pBlobLists; }

  // For the visitors and the references that write and read the records.
  const std::vector<Clone>& clones() const { return m_clones; }
  Entity* cloneOf(uint64 originalId) const;
  CloneRefMetaPersister& refPersister() { return m_refPersister; }

private:
  struct ValueHook {
    void* value;
    ValueMetaType* metaType;
    Segment* segment;
    auto operator<=>(const ValueHook&) const = default;
  };
  struct Hooks {
    std::vector<StrongRef<Entity>> entities;  // in the order in which they were asked for
    std::unordered_set<const Entity*> left;   // have gone over to the final hooks
    std::vector<ValueHook> values;
  };

  bool onCache(const Object*) override;
  bool onRestore(Segment* target, uint64 position) override;
  bool onRestore(Object*, uint64) override { return false; }
  const Clone* findClone(uint64 cloneId) const;
  void processCallbacks(Hooks& hooks);
  void loadBlobs(Status& status);

  const CloneManager& m_manager;
  const std::wstring m_name;
  Segment* const m_pSourceSegment;
  std::vector<PassiveRef<Entity>> m_entitiesToClone;
  std::vector<Record> m_records;  // by ascending id
  std::map<uint64, std::string> m_rootNames;
  CloneRefMetaPersister m_refPersister;

  // Only while a copy or a paste is under way:
  CloningContext* m_pCloningContext = nullptr;
  Segment* m_pTargetSegment = nullptr;
  std::vector<Clone> m_clones;  // in the order of the records, so their own ids ascend too
  Hooks m_hooks, m_finalHooks;
  const std::unique_ptr<BlobLists> m_pBlobLists;
};
}
