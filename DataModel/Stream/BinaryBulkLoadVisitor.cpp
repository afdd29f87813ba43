#include "DataModel/Stream/BinaryBulkLoadVisitor.h"
#include <tbb/parallel_for.h>
#include <tbb/parallel_reduce.h>
#include <tbb/task_arena.h>
#include "DataModel/Asset/Asset.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Stream/BinaryBulkSaveVisitor.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/ZipPackage.h"

namespace Qv {
namespace {
constexpr std::size_t grain = 64;  // entities that one thread takes at least
}

struct BinaryBulkLoadVisitor::Records : std::vector<Record> {
  ~Records() {
    for (const Record& record : *this) record.pStream->release();
  }
  bool isAddInMissing = false;  // nobody but the segment will hold the entities
};

BinaryBulkLoadVisitor::BinaryBulkLoadVisitor(Segment* pSegment)
    : BulkLoadVisitor(pSegment),
      m_pOwned(std::make_unique<Records>()),
      m_pRecords(m_pOwned.get()),
      m_pSegment(pSegment) {
  context().isLoadingCopiedAsset(pSegment->asset()->isLoadingCopiedAsset());
}

BinaryBulkLoadVisitor::BinaryBulkLoadVisitor(Entity* pEntity, IBinaryReadStream* pStream)
    : BulkLoadVisitor(pEntity->segment()),
      m_pSegment(pEntity->segment()),
      m_pStream(pStream),
      m_pCurrentStream(pStream),
      m_pEntityBeingLoaded(pEntity) {
  context().isUndoRedoOrAbort(true);
  readsDirectlyFrom(pStream);
}

BinaryBulkLoadVisitor::BinaryBulkLoadVisitor(BinaryBulkLoadVisitor& other, tbb::split)
    : BulkLoadVisitor(other, tbb::split()),
      m_pRecords(other.m_pRecords),
      m_pSegment(other.m_pSegment),
      m_pStream(other.m_pStream) {}

BinaryBulkLoadVisitor::~BinaryBulkLoadVisitor() = default;

void BinaryBulkLoadVisitor::load(Status& status) {
  if (visitorContext().isUndoRedoOrAbort()) {
    status += m_pEntityBeingLoaded->metaType()->loadFromUndoStream(this, m_pEntityBeingLoaded);
    return;
  }
  initializeStream(status);
  if (status.isError()) return;
  findRecords();
  buildEntities();
  visitEntities(status);
}

bool BinaryBulkLoadVisitor::loadAnother(Entity* pEntity) {
  segment(pEntity->segment());
  return !pEntity->metaType()->loadFromUndoStream(this, pEntity).isError();
}

// ---- a segment ----

void BinaryBulkLoadVisitor::initializeStream(Status& status) {
  const ZipFolder* const pFolder = m_pSegment->impl()->streamFolder();
  m_pStream = pFolder ? pFolder->getPart(BinaryBulkSaveVisitor::bulkStreamPartName()) : nullptr;
  if (!m_pStream) status.addError(L"Initializing segment bulk stream failed!");
}

void BinaryBulkLoadVisitor::findRecords() {
  const SegmentImpl::Positions& positions = m_pSegment->impl()->entityPositions();
  m_pRecords->reserve(positions.size());
  for (auto i = positions.begin(); i != positions.end(); ++i) {
    const uint64 end = i + 1 == positions.end() ? m_pStream->size() : i[1].second;
    if (i + 1 != positions.end() && end == i->second)
      throw Exception(L"Error: The offset for current entity is zero. The current operation will be aborted.",
                      "Zero offset found");
    if (end < i->second)
      throw Exception(L"Error: The offset for current entity is negative. The current operation will be aborted.",
                      "Negative offset found");
    m_pRecords->push_back({i->first, m_pStream->subStream(i->second, end - i->second), {}});
  }
}

// An entity that nothing can be made of (its class is gone, and so are those that it derives from) is left out.
void BinaryBulkLoadVisitor::buildEntities() {
  m_pSegment->impl()->findEntityMetaTypes();
  const auto build = [this](const tbb::blocked_range<std::size_t>& range) {
    const bool isWorker = !OS::platformIsUIThread();
    if (isWorker) OS::platformThreadSetName("_EntityBuilder");
    for (std::size_t i = range.begin(); i != range.end(); ++i) {
      Record& record = (*m_pRecords)[i];
      record.entity = EntityMetaType::make(m_pSegment, record.pStream, visitorContext(), record.id);
    }
    if (isWorker) OS::platformThreadSetName("");
  };
  try {
    const tbb::blocked_range<std::size_t> all(0, m_pRecords->size(), grain);
    if (MultiThreadOptionGroup::multiThreadLoad())
      tbb::this_task_arena::isolate(
          [&] { tbb::parallel_for(all, build); });  // a waiting thread stays with this segment
    else
      build(all);
  } catch (const Exception&) { throw; } catch (const std::exception&) {
    throw Exception(L"The file you are trying to open is corrupt! The current operation will be aborted!",
                    "Exception thrown while loading entity meta type information");
  }
  std::erase_if(*m_pRecords, [](const Record& record) {
    if (record.entity.isNotNull()) return false;
    record.pStream->release();
    return true;
  });
  std::vector<IVisitable*> entities;
  entities.reserve(m_pRecords->size());
  for (const Record& record : *m_pRecords) entities.push_back(Entity::extractIVisitable(record.entity.target()));
  visitables(entities);
  m_pRecords->isAddInMissing = m_pSegment->asset()->isAddInMissing();
}

void BinaryBulkLoadVisitor::visitEntities(Status& status) {
  visitorContext().isMigrating();  // found once, not by each thread
  if (MultiThreadOptionGroup::multiThreadLoad() && !m_pRecords->empty()) {
    const tbb::blocked_range<std::size_t> all(0, m_pRecords->size(), grain);
    tbb::this_task_arena::isolate([&] { tbb::parallel_reduce(all, *this); });
    completeTheVisit();
  } else {
    visit();
  }
  status += visitorStatus();
}

void BinaryBulkLoadVisitor::startEntity(Entity* pEntity) {
  m_pCurrentStream = (*m_pRecords)[visitorContext().currentIndexes().front()].pStream;
  readsDirectlyFrom(m_pCurrentStream);
  m_pCurrentStream->seek(0);
  pEntity->metaType()->load(pEntity, m_pCurrentStream, visitorContext());
  m_pEntityBeingLoaded = pEntity;
  if (m_pRecords->isAddInMissing) m_pSegment->impl()->holdEntity(pEntity);
}

void BinaryBulkLoadVisitor::finishEntity(Entity* pEntity) {
  // A value that begins at the end of the record reads as zero, once. Another read tells.
  char beyond;
  if (m_pCurrentStream->eof()) m_pCurrentStream->read(beyond);
  pEntity->metaType()->postLoad(pEntity, m_pCurrentStream, visitorContext());
  if (pEntity->isMigrating()) pEntity->metaType()->postMigrate(pEntity, m_pStream, visitorContext());
}

// ---- the walk ----

VisitorResult BinaryBulkLoadVisitor::onVisit(Entity* pEntity, bool returnPass) {
  const bool isUndo = visitorContext().isUndoRedoOrAbort();
  if (!isUndo)
    returnPass ? finishEntity(pEntity) : startEntity(pEntity);
  else if (returnPass)
    pEntity->metaType()->postLoad(pEntity, m_pStream, visitorContext());
  else
    pEntity->metaType()->load(pEntity, m_pStream, visitorContext());
  return {};
}

// The common header of an entity whose own class isn't core. When that class is unknown, its members are passed over.
VisitorResult BinaryBulkLoadVisitor::onVisit(MemberSet* pSet, bool returnPass) {
  if (returnPass || !m_pEntityBeingLoaded || visitorContext().isUndoRedoOrAbort()) return {};
  EntityMetaType* const pMetaType = pSet->entityMetaType();
  if (!pMetaType || !pMetaType->isCore()) return {};
  Entity* const pEntity = std::exchange(m_pEntityBeingLoaded, nullptr);
  if (pEntity->addinMissing()) {
    const SegmentImpl& segment = *m_pSegment->impl();
    const uint64 offset = segment.commonDataPosition(pEntity->id());
    QV_CHECK(offset);
    m_pCurrentStream->seek(offset - segment.entityOffset(pEntity->id()));
  } else if (pEntity->metaType()->isCore()) {
    return {};
  }
  pMetaType->loadCommonDataInfo(pEntity, m_pCurrentStream, visitorContext());
  return {};
}
}
