#pragma once
// The copied entities of one segment, from the copy until the last of its pastes.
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

// The clone manager makes the streams and calls them on its own thread. Hooks get the stream of their entity. They can
// use it to find clones and originals, and to ask for further hooks.
class CloningStream : public ITempStream {
public:
  // Describes a copied entity. The rest of its header, and its members, are in the stream at `position`.
  struct Record {
    uint64 id;
    uint64 position;
    EntityMetaType* metaType;  // the class whose members were written
    bool isHeaderOnly;         // true when the entity was cut off
  };
  struct Clone {
    const Record* record;
    StrongRef<Entity> entity;
  };

  CloningStream(const std::wstring& name, Segment* source, std::vector<PassiveRef<Entity>> entities);
  ~CloningStream() override;

  const CloneManager& manager() const { return m_manager; }  // the manager of the thread that has made the stream
  Segment* sourceSegment() const { return m_pSourceSegment; }
  Segment* targetSegment() const { return m_pTargetSegment; }           // null except during a paste
  CloningContext* cloningContext() const { return m_pCloningContext; }  // null except during a copy or a paste
  void cloningContext(CloningContext* context) { m_pCloningContext = context; }

  // The clones of the running paste. An original may have been deleted since the copy, so it is found by its id alone.
  StrongRef<Entity> clonedEntity(uint64 originalId) const;
  StrongRef<Entity> clonedEntity(const PassiveRef<Entity>& original) const;
  PassiveRef<Entity> originalEntity(uint64 cloneId) const;
  PassiveRef<Entity> originalEntity(const PassiveRef<Entity>& clone) const;
  bool isClonedEntity(uint64 id) const { return findClone(id) != nullptr; }

  // Asks for the post-paste hook of an entity or a value. Each hook runs only once. If a hook asks for others, they run
  // in another pass. The final hooks run when no others are left. An entity that asks for a final hook loses its normal
  // one.
  void addPostClonePasteCallback(Entity* entity, bool final);
  void addPostClonePasteCallback(void* value, ValueMetaType* metaType, Segment* segment, bool final);

  // Copying. An entity that is added after the stream has been written is not copied.
  void addEntityToClone(const PassiveRef<Entity>& entity) { m_entitiesToClone.push_back(entity); }
  void write(Status& status);
  void addRecord(const Record& record, const std::string& rootName);  // add the records by ascending id

  // The steps of a paste. All streams take one step before any takes the next, so that references find their clones.
  void makeClones(Segment* target);
  void readClones(Status& status);
  void finishClones(Status& status);
  void handOverClones(std::map<PassiveRef<Entity>, StrongRef<Entity>>& clones);
  void clearClones();  // Forgets everything that belongs to the running copy or paste. The records stay.

  // The blobs of the copied entities, for their hooks. They exist only while the stream is written, and at the end of a
  // paste.
  IBlobFolder* blobFolder(const std::wstring& name, bool isBlobFolder, bool create);
  ZipFolder* blobRootFolder();
  BlobLists& blobLists() { return *m_pBlobLists; }

  // For the classes that write and read the records.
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
    std::vector<StrongRef<Entity>> entities;  // in the order in which the hooks were requested
    std::unordered_set<const Entity*> left;   // the entities that will get a final hook instead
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

  // The following members are set only during a copy or a paste.
  CloningContext* m_pCloningContext = nullptr;
  Segment* m_pTargetSegment = nullptr;
  std::vector<Clone> m_clones;  // in the order of the records, so the ids of the clones are ascending too
  Hooks m_hooks, m_finalHooks;
  const std::unique_ptr<BlobLists> m_pBlobLists;
};
}
