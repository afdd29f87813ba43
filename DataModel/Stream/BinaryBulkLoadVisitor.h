#pragma once
// Reads what BinaryBulkSaveVisitor wrote.
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Stream/BulkLoadVisitor.h"
#include "Platform/Streams/Streams.h"

#include <memory>
#include <vector>

namespace Qv {
class Status;
class ZipSubStream;

// A segment is read in two steps: first all entities are made, then their members are read, so that references find
// their targets. Both steps run on several threads when the options allow it. Each thread has a stream of its own,
// which shows only the record of one entity at a time.
class BinaryBulkLoadVisitor : public BulkLoadVisitor {
public:
  explicit BinaryBulkLoadVisitor(Segment* segment);  // make it after the segment's meta stream has been read
  // For undo: restores an entity from the state at the present place of the stream.
  BinaryBulkLoadVisitor(Entity* entity, IBinaryReadStream* stream);
  BinaryBulkLoadVisitor(BinaryBulkLoadVisitor& other, tbb::split);
  ~BinaryBulkLoadVisitor() override;
  void load(Status& status);  // may throw; the entities made by then end with the visitor and the segment's roots
  // For undo; false when no further state can be read.
  bool loadAnother(Entity* entity, const IBinaryReadStream* stream);
  uint64 streamSize() const;
  void operator()(const tbb::blocked_range<std::size_t>& range);  // a part of a parallel walk

private:
  using BulkLoadVisitor::onVisit;
  VisitorResult onVisit(ValueHolder* holder, bool returnPass) override;
  VisitorResult onVisit(MemberSet* set, bool returnPass) override;
  VisitorResult onVisit(Entity* entity, bool returnPass) override;
  const IReadStreamBase* stream() const override { return m_pStream; }

  struct Records;  // shared by all bodies of a parallel walk
  void useReader(std::unique_ptr<ZipSubStream> reader);
  void initializeStream(Status& status);
  void checkPositions() const;
  void buildEntities();
  void visitEntities(Status& status);
  void startEntity(Entity* entity);
  void finishEntity(Entity* entity);

  std::unique_ptr<Records> m_pOwned;  // null in a body that was split off
  Records* m_pRecords = nullptr;
  std::unique_ptr<ZipSubStream> m_pReader;  // stands at the record of the entity that is being read; null for undo
  const IBinaryReadStream* m_pStream = nullptr;
  Entity* m_pEntityBeingLoaded = nullptr;  // the entity whose common header is still to be read
  bool m_bPassesOver = false;              // the rest of the record is skipped, since it cannot be read
};
}
