/*
 * Writes the entities of a segment, or the state of one entity for undo, as binary records and
 * tells the segment where each record begins. The walk visits an entity first, which writes its
 * header, and then its member sets, the first core one of which may get a second header. In a
 * large segment, split-off visitors fill batches in memory while the main visitor appends finished
 * ones to its stream and turns their relative positions into absolute ones. The zip part is
 * created at the very end, and only if no error was met.
 */
#include "DataModel/Stream/BinaryBulkSaveVisitor.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/Impl/RecordStream.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Parallel.h"
#include "Platform/Base/Strings.h"
#include "Platform/Streams/ZipContentWriter.h"
#include "Platform/Streams/ZipPackage.h"

#include <algorithm>
#include <vector>

namespace Qv {
namespace {
constexpr std::size_t entitiesInBatch = 512, batchesInRound = 10;
// The first job numbers of a round append; the numbers from appendJobs on write batches, so job 3
// writes batch 0.
enum EAppendJob : std::size_t { eRecords, ePositions, eCommonDataPositions, appendJobs };
constexpr std::size_t smallRecord = 40;  // bytes

// The text is looked up on the first call and kept, so a later change of language doesn't reach
// it.
const StatusCode& autoSaveCancelled() {
  static const StatusCode code =
      StatusCode::makeError(StringTable::getLocalizedString("QvDataModel", "autoSaveCancelled_BinaryBulkSaveVisitor",
                                                            "Auto-save was canceled in BinaryBulkSaveVisitor.."),
                            "Auto-save cancelled");
  return code;
}
}

// The records of neighbouring entities, with positions that count from the first of them.
struct BinaryBulkSaveVisitor::Batch {
  RecordStream records;
  SegmentImpl::Positions positions, commonDataPositions;

  // Batches are reused, so the positions must go together with the records, or they would be
  // entered again for other bytes.
  void clear() {
    records.clear();
    positions.clear();
    commonDataPositions.clear();
  }
  void writeTo(IWriteStreamBase* output) const {
    // The length is passed as an unsigned int, so a large batch goes out in pieces: 2.5 GiB take
    // writes of 1, 1 and 0.5 GiB. An empty batch writes nothing.
    constexpr uint64 mostInOneWrite = 1 << 30;
    for (uint64 at = 0; at < records.size(); at += mostInOneWrite)
      output->write(records.bytes() + at, static_cast<unsigned int>(std::min(records.size() - at, mostInOneWrite)));
  }
};

BinaryBulkSaveVisitor::BinaryBulkSaveVisitor(Segment* segment, IWriteStreamBase* output) : BulkSaveVisitor(segment) {
  stream(output);
  // Has to come before initializeStream, which estimates the part's size from the number of
  // entities.
  collectEntities();
  if (!output) initializeStream();
  writesDirectlyTo(binary(stream()));
}

BinaryBulkSaveVisitor::BinaryBulkSaveVisitor(Entity* entity, IWriteStreamBase* output)
    : BulkSaveVisitor(entity->segment(), Entity::extractIVisitable(entity)) {
  context().isUndoRedoOrAbort(true);
  stream(output);
  writesDirectlyTo(binary(output));
}

BinaryBulkSaveVisitor::BinaryBulkSaveVisitor(BinaryBulkSaveVisitor& other, tbb::split)
    : BulkSaveVisitor(other, tbb::split()), m_pBatch(std::make_unique<Batch>()) {
  stream(&m_pBatch->records);
  writesDirectlyTo(&m_pBatch->records);
}

BinaryBulkSaveVisitor::~BinaryBulkSaveVisitor() = default;

const std::wstring& BinaryBulkSaveVisitor::bulkStreamPartName() {
  // The string is never freed, so the reference stays good even while static objects are destroyed
  // at exit.
  static const auto& name = *new std::wstring(L"BulkStream.dat");
  return name;
}

void BinaryBulkSaveVisitor::initializeStream() {
  m_pFolder = segment()->impl()->streamFolder();
  // The error stays in the visitor's status, where save() finds it and then writes no entities and
  // no part.
  if (!m_pFolder) return addStatus(StatusCode::makeError(L"Initializing segment bulk stream failed!"));
  // With 10,000 entities the estimate is at least 400,000 bytes, even if bulkSize() gives less.
  const uint64 expectedSize = std::max<uint64>(segment()->impl()->bulkSize(), collectedEntities().size() * smallRecord);
  m_pPartWriter = std::make_unique<ZipContentWriter>(expectedSize);
  stream(m_pPartWriter.get());
}

void BinaryBulkSaveVisitor::save(Status& status) {
  if (visitorContext().isUndoRedoOrAbort())
    visit();
  else if (!visitorStatus().isError())
    saveCollectedEntities();
  // The folder is null for undo and for a given stream; then the caller's stream already has the
  // bytes.
  if (m_pFolder && !visitorStatus().isError()) m_pFolder->createPart(bulkStreamPartName(), m_pPartWriter->finish());
  status += visitorStatus();
}

// The batches of a round are written side by side. Meanwhile the batches of the round before are appended in order. So
// the bytes are the same as with a single thread.
void BinaryBulkSaveVisitor::saveCollectedEntities() {
  std::span<const StrongRef<Entity>> left = collectedEntities();
  // Below 2048 entities, or without threads, this visitor writes straight to its own stream and
  // needs no batches.
  if (left.size() < 4 * entitiesInBatch || !isMultiThreaded()) return visitEach(left);
  std::vector<std::unique_ptr<BinaryBulkSaveVisitor>> writers;
  while (writers.size() < 2 * batchesInRound) writers.emplace_back(new BinaryBulkSaveVisitor(*this, tbb::split()));
  // Both rounds are views into the vector, so it must not grow from here on.
  Round writing = Round(writers).first(batchesInRound), written = Round(writers).last(batchesInRound);
  const auto hasFailed = [](const auto& writer) { return writer->visitorStatus().isError(); };
  // One more round runs after the last entity, to append what the round before wrote. With 6000
  // entities, the first round writes 5120, the second appends these and writes 880, and the third
  // just appends the 880.
  for (bool isLast = false; !isLast; std::swap(writing, written)) {
    isLast = left.empty();
    // Read before the jobs start, since the job that appends the records moves the stream on.
    const uint64 start = binary(stream())->position();
    // Clamped to what is left: with 880 entities, batch 0 gets 512, batch 1 gets 368 and the
    // others are empty.
    const auto first = [&](std::size_t batch) { return std::min(left.size(), batch * entitiesInBatch); };
    const auto run = [&](std::size_t job) {
      if (job < appendJobs) return append(written, job, start);
      const std::size_t batch = job - appendJobs;
      BinaryBulkSaveVisitor& writer = *writing[batch];
      writer.m_pBatch->clear();
      writer.visitEach(left.subspan(first(batch), first(batch + 1) - first(batch)));
    };
    parallelFor(IndexRange(0, appendJobs + batchesInRound), /*workerName*/ nullptr, [&](const IndexRange& jobs) {
      for (std::size_t job = jobs.begin(); job != jobs.end(); ++job) run(job);
    });
    // Checking the round just written is enough, since the other one passed this check before it
    // was swapped.
    if (const auto failed = std::ranges::find_if(writing, hasFailed); failed != writing.end()) return join(**failed);
    left = left.subspan(first(batchesInRound));
  }
  for (const auto& writer : writers) join(*writer);  // takes over the warnings
}

// The three jobs share no data, so they can run side by side. `start` is the position of the round's first record.
void BinaryBulkSaveVisitor::append(Round round, std::size_t job, uint64 start) {
  SegmentImpl& segment = *this->segment()->impl();
  for (const auto& writer : round) {
    const Batch& batch = *writer->m_pBatch;
    if (job == eRecords) {
      batch.writeTo(stream());
    } else if (job == ePositions) {
      for (const auto& [id, position] : batch.positions) segment.setEntityPosition(id, start + position);
    } else {
      for (const auto& [id, position] : batch.commonDataPositions) segment.setCommonDataPosition(id, start + position);
    }
    // Each job advances its own copy by the size of the records, even if it enters only positions.
    // With a start of 1000 and a first batch of 300 bytes, position 40 in the second batch becomes
    // 1340.
    start += batch.records.size();
  }
}

bool BinaryBulkSaveVisitor::saveAnother(Entity* entity) {
  segment(entity->segment());
  visitOnly(Entity::extractIVisitable(entity));
  return !visitorStatus().isError();
}

// Remembers just the last class. The returned reference changes its text when another class is
// asked for, so use it before the next call.
const std::string& BinaryBulkSaveVisitor::indexText(const MetaType* metaType) {
  if (metaType == m_pLastMetaType) return m_lastIndexText;
  const unsigned int index = segment()->impl()->persistedMetaTypeIndex(metaType);
  QV_CHECK(index > 0);
  m_pLastMetaType = metaType;
  return m_lastIndexText = std::to_string(index);
}

void BinaryBulkSaveVisitor::startRecord(Entity* entity) {
  EntityMetaType* const metaType = entity->metaType();
  const uint64 position = binary(stream())->position();
  if (m_pBatch)
    m_pBatch->positions.emplace_back(entity->id(), position);
  else
    segment()->impl()->setEntityPosition(entity->id(), position);
  // Set for each entity, so nothing pending is carried over from the one before. A core entity
  // needs no second header, since its own class is already core.
  m_pPendingEntity = metaType->isCore() ? nullptr : entity;
  metaType->save(entity, indexText(metaType), stream(), visitorContext());
}

// For undo, the name of the entity's class is left empty, since whoever restores the state has the entity.
VisitorResult BinaryBulkSaveVisitor::onVisit(Entity* entity, bool returnPass) {
  static const auto& noMetaText = *new std::string;
  // Asked before and after the entity's members, since the entity may have changed in between.
  if (isCancelled(autoSaveCancelled)) return {};
  EntityMetaType* const metaType = entity->metaType();
  if (returnPass)
    metaType->postSave(entity, stream(), visitorContext());
  else if (visitorContext().isUndoRedoOrAbort())
    metaType->save(entity, noMetaText, stream(), visitorContext());
  else
    startRecord(entity);
  return {};
}

// Writes a second header where the core classes begin. A reader that doesn't know the entity's own class starts there.
VisitorResult BinaryBulkSaveVisitor::onVisit(MemberSet* set, bool returnPass) {
  EntityMetaType* const metaType = m_pPendingEntity && !returnPass ? set->entityMetaType() : nullptr;
  if (!metaType || !metaType->isCore()) return {};
  // Clearing the pending entity here keeps its further core member sets from writing the header
  // again.
  Entity* const entity = std::exchange(m_pPendingEntity, nullptr);
  const uint64 position = binary(stream())->position();
  if (m_pBatch)
    m_pBatch->commonDataPositions.emplace_back(entity->id(), position);
  else
    segment()->impl()->setCommonDataPosition(entity->id(), position);
  // Doesn't go through indexText, which would push out the remembered class of the entity itself.
  metaType->saveCommonDataInfo(entity, std::to_string(segment()->impl()->persistedMetaTypeIndex(metaType)), stream(),
                               visitorContext());
  return {};
}
}
