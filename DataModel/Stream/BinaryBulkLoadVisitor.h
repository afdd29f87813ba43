#pragma once
// Reads what BinaryBulkSaveVisitor wrote.
#include <memory>
#include <vector>
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Stream/BulkLoadVisitor.h"
#include "Platform/Streams/Streams.h"

namespace Qv {
class Status;

// A segment is read in two steps: all entities are made, then their members are read, so that references find their
// targets. Both run on several threads when the options allow it; each entity is read by one, from a stream of its own.
class BinaryBulkLoadVisitor : public BulkLoadVisitor {
public:
  explicit BinaryBulkLoadVisitor(Segment* pSegment);  // after its meta stream has been read
  // For undo: gives an entity back the state that starts where the stream stands.
  BinaryBulkLoadVisitor(Entity* pEntity, IBinaryReadStream* pStream);
  BinaryBulkLoadVisitor(BinaryBulkLoadVisitor& other, tbb::split);
  ~BinaryBulkLoadVisitor() override;
  void load(Status& status);  // may throw; the entities that were made then go with the visitor and the segment's roots
  bool loadAnother(Entity* pEntity);  // for undo; false: no state can be read any more
  uint64 streamSize() const { return m_pStream ? m_pStream->size() : 0; }

private:
  using BulkLoadVisitor::onVisit;
  VisitorResult onVisit(MemberSet* pSet, bool returnPass) override;
  VisitorResult onVisit(Entity* pEntity, bool returnPass) override;
  const IReadStreamBase* stream() const override { return m_pCurrentStream; }

  struct Record {
    uint64 id;
    const IBinaryReadStream* pStream;
    StrongRef<Entity> entity;
  };
  struct Records;  // shared by all bodies of a parallel walk
  void initializeStream(Status& status);
  void findRecords();
  void buildEntities();
  void visitEntities(Status& status);
  void startEntity(Entity* pEntity);
  void finishEntity(Entity* pEntity);

  std::unique_ptr<Records> m_pOwned;  // null in a body that was split off
  Records* m_pRecords = nullptr;
  Segment* const m_pSegment;
  const IBinaryReadStream* m_pStream = nullptr;         // the whole part, or the undo stream
  const IBinaryReadStream* m_pCurrentStream = nullptr;  // of the entity being read
  Entity* m_pEntityBeingLoaded = nullptr;               // its common header is still to be read
};
}
