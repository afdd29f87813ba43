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

// A segment is read in two steps: all entities are made, then their members are read, so that references find their
// targets. Both run on several threads when the options allow it; each has a stream of its own, which shows it no more
// than the record of one entity.
class BinaryBulkLoadVisitor : public BulkLoadVisitor {
public:
  explicit BinaryBulkLoadVisitor(Segment* segment);  // after its meta stream has been read
  // For undo: gives an entity back the state that starts where the stream stands.
  BinaryBulkLoadVisitor(Entity* entity, IBinaryReadStream* stream);
  BinaryBulkLoadVisitor(BinaryBulkLoadVisitor& other, tbb::split);
  ~BinaryBulkLoadVisitor() override;
  void load(Status& status);  // may throw; the entities made by then end with the visitor and the segment's roots
  bool loadAnother(Entity* entity, const IBinaryReadStream* stream);  // for undo; false: no state can be read any more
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
  std::unique_ptr<ZipSubStream> m_pReader;  // at the record of the entity being read; null for undo
  const IBinaryReadStream* m_pStream = nullptr;
  Entity* m_pEntityBeingLoaded = nullptr;  // its common header is still to be read
  bool m_bPassesOver = false;              // the rest of the record is skipped, since it cannot be read
};
}
