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
constexpr std::size_t entitiesInBatch = 512, batchesInRound = 24;
constexpr std::size_t smallRecord = 40;  // bytes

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
};

BinaryBulkSaveVisitor::BinaryBulkSaveVisitor(Segment* segment, IWriteStreamBase* output) : BulkSaveVisitor(segment) {
  stream(output);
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
  static const auto& name = *new std::wstring(L"BulkStream.dat");
  return name;
}

void BinaryBulkSaveVisitor::initializeStream() {
  m_pFolder = segment()->impl()->streamFolder();
  if (!m_pFolder) return addStatus(StatusCode::makeError(L"Initializing segment bulk stream failed!"));
  const uint64 expectedSize = std::max<uint64>(segment()->impl()->bulkSize(), collectedEntities().size() * smallRecord);
  m_pPartWriter = std::make_unique<ZipContentWriter>(expectedSize);
  stream(m_pPartWriter.get());
}

void BinaryBulkSaveVisitor::save(Status& status) {
  if (visitorContext().isUndoRedoOrAbort())
    visit();
  else if (!visitorStatus().isError())
    saveCollectedEntities();
  if (m_pFolder && !visitorStatus().isError()) m_pFolder->createPart(bulkStreamPartName(), m_pPartWriter->finish());
  status += visitorStatus();
}

// The batches of a round are written side by side and then appended in order: the bytes are those of a single thread.
void BinaryBulkSaveVisitor::saveCollectedEntities() {
  const std::span<const StrongRef<Entity>> entities = collectedEntities();
  if (entities.size() < 4 * entitiesInBatch || !isMultiThreaded()) return visitEach(entities);
  std::vector<std::unique_ptr<BinaryBulkSaveVisitor>> writers;
  while (writers.size() < batchesInRound) writers.emplace_back(new BinaryBulkSaveVisitor(*this, tbb::split()));
  for (std::size_t first = 0; first < entities.size() && !visitorStatus().isError();
       first += batchesInRound * entitiesInBatch) {
    const auto start = [&](std::size_t batch) { return std::min(entities.size(), first + batch * entitiesInBatch); };
    parallelFor(IndexRange(0, batchesInRound), /*workerName*/ nullptr, [&](const IndexRange& batches) {
      for (std::size_t i = batches.begin(); i != batches.end(); ++i)
        writers[i]->visitEach(entities.subspan(start(i), start(i + 1) - start(i)));
    });
    for (const auto& writer : writers) {
      if (visitorStatus().isError()) break;
      if (writer->visitorStatus().isError()) join(*writer);
      append(*writer->m_pBatch);
    }
  }
  if (visitorStatus().isError()) return;
  for (const auto& writer : writers) join(*writer);  // warnings
}

void BinaryBulkSaveVisitor::append(Batch& batch) {
  IBinaryWriteStream* const output = binary(stream());
  SegmentImpl& segment = *this->segment()->impl();
  const uint64 start = output->position();
  for (const auto& [id, position] : batch.positions) segment.setEntityPosition(id, start + position);
  for (const auto& [id, position] : batch.commonDataPositions) segment.setCommonDataPosition(id, start + position);
  constexpr uint64 mostInOneWrite = 1 << 30;
  for (uint64 at = 0; at < batch.records.size(); at += mostInOneWrite)
    output->write(batch.records.bytes() + at,
                  static_cast<unsigned int>(std::min(batch.records.size() - at, mostInOneWrite)));
  batch.records.clear();
  batch.positions.clear();
  batch.commonDataPositions.clear();
}

bool BinaryBulkSaveVisitor::saveAnother(Entity* entity) {
  segment(entity->segment());
  visitOnly(Entity::extractIVisitable(entity));
  return !visitorStatus().isError();
}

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
  m_pPendingEntity = metaType->isCore() ? nullptr : entity;
  metaType->save(entity, indexText(metaType), stream(), visitorContext());
}

// For undo the text that names the entity's class stays empty: whoever restores the state has the entity.
VisitorResult BinaryBulkSaveVisitor::onVisit(Entity* entity, bool returnPass) {
  static const auto& noMetaText = *new std::string;
  if (isCancelled(autoSaveCancelled)) return {};  // asked on both passes: the entity may have changed in between
  EntityMetaType* const metaType = entity->metaType();
  if (returnPass)
    metaType->postSave(entity, stream(), visitorContext());
  else if (visitorContext().isUndoRedoOrAbort())
    metaType->save(entity, noMetaText, stream(), visitorContext());
  else
    startRecord(entity);
  return {};
}

// Where the core classes begin, a second header lets a reader start that doesn't know the entity's own class.
VisitorResult BinaryBulkSaveVisitor::onVisit(MemberSet* set, bool returnPass) {
  EntityMetaType* const metaType = m_pPendingEntity && !returnPass ? set->entityMetaType() : nullptr;
  if (!metaType || !metaType->isCore()) return {};
  Entity* const entity = std::exchange(m_pPendingEntity, nullptr);
  const uint64 position = binary(stream())->position();
  if (m_pBatch)
    m_pBatch->commonDataPositions.emplace_back(entity->id(), position);
  else
    segment()->impl()->setCommonDataPosition(entity->id(), position);
  metaType->saveCommonDataInfo(entity, std::to_string(segment()->impl()->persistedMetaTypeIndex(metaType)), stream(),
                               visitorContext());
  return {};
}
}
