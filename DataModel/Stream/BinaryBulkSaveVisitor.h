#pragma once
// Writes entities in the binary form.
#include "DataModel/Stream/BulkSaveVisitor.h"
#include "Platform/Streams/Streams.h"

#include <memory>
#include <string>

namespace Qv {
class MetaType;
class Status;
class ZipContentWriter;
class ZipFolder;

//   bulk   = record*                  ; no header; by ascending id, each record from its position to the next one's
//   record = header, [hasMap: map], memberSet+    ; from the entity's own class to Entity; members by id
// In a segment a non-core entity has the common header of EntityMetaTypeRecords.cpp before the first core class.
class BinaryBulkSaveVisitor : public BulkSaveVisitor {
public:
  // Writes all entities that the segment's roots reach, into the segment's part "BulkStream.dat" or the given stream.
  // The segment then has the meta-type records and positions that its meta stream needs.
  BinaryBulkSaveVisitor(Segment* segment, IWriteStreamBase* stream);
  BinaryBulkSaveVisitor(Entity* entity, IWriteStreamBase* stream);  // the state of one entity, for undo
  ~BinaryBulkSaveVisitor() override;
  static const std::wstring& bulkStreamPartName();
  void save(Status& status);         // after a failure the part is as it was
  bool saveAnother(Entity* entity);  // false when no further state can be written

private:
  struct Batch;
  using Round = std::span<const std::unique_ptr<BinaryBulkSaveVisitor>>;  // the writers of the round's batches
  BinaryBulkSaveVisitor(BinaryBulkSaveVisitor& other, tbb::split);        // writes batches on another thread

  using BulkSaveVisitor::onVisit;
  VisitorResult onVisit(MemberSet* set, bool returnPass) override;
  VisitorResult onVisit(Entity* entity, bool returnPass) override;

  void initializeStream();
  void saveCollectedEntities();
  void append(Round round, std::size_t job, uint64 start);
  void startRecord(Entity* entity);
  const std::string& indexText(const MetaType* metaType);

  ZipFolder* m_pFolder = nullptr;  // these two are null when a stream was given
  std::unique_ptr<ZipContentWriter> m_pPartWriter;
  std::unique_ptr<Batch> m_pBatch;            // null unless this visitor was split off
  Entity* m_pPendingEntity = nullptr;         // the entity whose common header is still to be written
  const MetaType* m_pLastMetaType = nullptr;  // most neighbours are of the same class
  std::string m_lastIndexText;
};
}
