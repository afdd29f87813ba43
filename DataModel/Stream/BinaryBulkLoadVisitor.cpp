#include "DataModel/Stream/BinaryBulkLoadVisitor.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MultiThread/ParallelLoad.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Stream/BinaryBulkSaveVisitor.h"
#include "DataModel/Utility/ValidateDereference.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/ValueHolder.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Parallel.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/ZipPackage.h"

namespace Qv {
namespace {
constexpr std::size_t grain = 64;  // each thread takes at least so many entities

bool isParallel(std::size_t entities) { return entities > grain && canLoadInParallel(); }

template <class Work>
void forRange(std::size_t size, const char* workerName, Work work) {
  const IndexRange all(0, size, grain);
  if (isParallel(size))
    parallelFor(all, workerName, work);
  else
    work(all);
}
}

struct BinaryBulkLoadVisitor::Records {
  std::vector<StrongRef<Entity>> entities;
  std::vector<std::size_t> places;  // the entities' places in the table of positions; empty when no entity was left out
  std::unique_ptr<ZipSubStream> whole;  // never read itself, since each thread makes its own reader from it

  std::unique_ptr<ZipSubStream> makeReader() const {
    return std::unique_ptr<ZipSubStream>(whole->subStream(0, whole->size()));
  }

  void moveTo(std::size_t place, const SegmentImpl::Positions& positions, ZipSubStream& reader) const {
    const uint64 start = positions[place].second;
    reader.moveTo(start, (place + 1 == positions.size() ? whole->size() : positions[place + 1].second) - start);
  }

  // The threads share the release of the references. Hardly any entity ends with its reference here; those that would
  // are left to one thread.
  ~Records() {
    forRange(entities.size(), /*workerName*/ nullptr, [this](const IndexRange& range) {
      for (std::size_t i = range.begin(); i != range.end(); ++i)
        if (entities[i].isNotNull() && entities[i]->refCount() > 1) entities[i].reset();
    });
  }
};

BinaryBulkLoadVisitor::BinaryBulkLoadVisitor(Segment* segment)
    : BulkLoadVisitor(segment), m_pOwned(std::make_unique<Records>()), m_pRecords(m_pOwned.get()) {
  context().isLoadingCopiedAsset(segment->asset()->isLoadingCopiedAsset());
}

BinaryBulkLoadVisitor::BinaryBulkLoadVisitor(Entity* entity, IBinaryReadStream* stream)
    : BulkLoadVisitor(entity->segment()), m_pStream(stream), m_pEntityBeingLoaded(entity) {
  context().isUndoRedoOrAbort(true);
  readsDirectlyFrom(stream);
}

BinaryBulkLoadVisitor::BinaryBulkLoadVisitor(BinaryBulkLoadVisitor& other, tbb::split)
    : BulkLoadVisitor(other, tbb::split()), m_pRecords(other.m_pRecords) {
  useReader(m_pRecords->makeReader());
}

BinaryBulkLoadVisitor::~BinaryBulkLoadVisitor() = default;

void BinaryBulkLoadVisitor::useReader(std::unique_ptr<ZipSubStream> reader) {
  m_pReader = std::move(reader);
  m_pStream = m_pReader.get();
  readsDirectlyFrom(m_pStream);
}

void BinaryBulkLoadVisitor::load(Status& status) {
  if (visitorContext().isUndoRedoOrAbort()) {
    status += m_pEntityBeingLoaded->metaType()->loadFromUndoStream(this, m_pEntityBeingLoaded);
    return;
  }
  initializeStream(status);
  if (status.isError()) return;
  checkPositions();
  buildEntities();
  visitEntities(status);
}

bool BinaryBulkLoadVisitor::loadAnother(Entity* entity, const IBinaryReadStream* stream) {
  if (std::exchange(m_pStream, stream) != stream) readsDirectlyFrom(stream);
  segment(entity->segment());
  return !entity->metaType()->loadFromUndoStream(this, entity).isError();
}

// ---- a segment ----

void BinaryBulkLoadVisitor::initializeStream(Status& status) {
  const ZipFolder* const folder = segment()->impl()->storedFolder();
  const ZipPart* const part = folder ? folder->getPart(BinaryBulkSaveVisitor::bulkStreamPartName()) : nullptr;
  if (!part) return status.addError(L"Initializing segment bulk stream failed!");
  m_pRecords->whole.reset(part->subStream(0, part->size()));
  useReader(m_pRecords->makeReader());
}

uint64 BinaryBulkLoadVisitor::streamSize() const { return m_pRecords->whole ? m_pRecords->whole->size() : 0; }

// Throws when an entity's record doesn't end behind its beginning. Each record ends where the next one begins.
void BinaryBulkLoadVisitor::checkPositions() const {
  const SegmentImpl::Positions& positions = segment()->impl()->entityPositions();
  for (std::size_t i = 0; i < positions.size(); ++i) {
    const uint64 end = i + 1 == positions.size() ? streamSize() : positions[i + 1].second;
    if (i + 1 != positions.size() && end == positions[i].second)
      throw Exception(L"Error: The offset for current entity is zero. The current operation will be aborted.",
                      "Zero offset found");
    if (end < positions[i].second)
      throw Exception(L"Error: The offset for current entity is negative. The current operation will be aborted.",
                      "Negative offset found");
  }
}

// Makes all entities, still empty. An entity is left out when neither its class nor any class that it derives from is
// known here.
void BinaryBulkLoadVisitor::buildEntities() {
  SegmentImpl& segmentImpl = *segment()->impl();
  const SegmentImpl::Positions& positions = segmentImpl.entityPositions();
  std::vector<StrongRef<Entity>>& entities = m_pRecords->entities;
  entities.resize(positions.size());
  segmentImpl.findEntityMetaTypes();
  context().isMigrating(segmentImpl.storesOlderTypes());
  // A helper may make new entities. They must not get an id that the file uses.
  if (!positions.empty()) segmentImpl._resetNextAvailableId(positions.back().first);
  const auto build = [&](const IndexRange& range) {
    const std::unique_ptr<ZipSubStream> reader = m_pRecords->makeReader();
    for (std::size_t i = range.begin(); i != range.end(); ++i) {
      m_pRecords->moveTo(i, positions, *reader);
      entities[i] = EntityMetaType::make(segment(), reader.get(), visitorContext(), positions[i].first);
    }
  };
  try {
    const SegmentImpl::ParallelEntering entering(segmentImpl);
    forRange(entities.size(), "_EntityBuilder", build);
  } catch (const Exception&) {
    throw;
  } catch (const std::exception& reason) {
    if (!MultiThreadOptionGroup::multiThreadLoad()) throw;
    AppLogMgr::appLogEx(AppLogMgr::eFailure, std::string(reason.what()), "Qv::BinaryBulkLoadVisitor::buildEntities");
    throwCorruptFile("Exception thrown while reading binary stream");
  }
  std::vector<IVisitable*> visitables;
  visitables.reserve(entities.size());
  for (const StrongRef<Entity>& entity : entities)
    if (entity.isNotNull()) visitables.push_back(Entity::extractIVisitable(entity.target()));
  if (visitables.size() != entities.size())
    for (std::size_t i = 0; i < entities.size(); ++i)
      if (entities[i].isNotNull()) m_pRecords->places.push_back(i);
  this->visitables(std::move(visitables));
}

void BinaryBulkLoadVisitor::visitEntities(Status& status) {
  if (isParallel(getVisitables().size())) {
    parallelReduce(IndexRange(0, getVisitables().size(), grain), *this);
    completeTheVisit();
  } else {
    visit();
    blameClass();
  }
  status += visitorStatus();
  if (!segment()->asset()->isAddInMissing()) return;
  // Only this list holds the entities until their owners have been read.
  for (const StrongRef<Entity>& entity : m_pRecords->entities)
    if (entity.isNotNull()) segment()->impl()->holdEntity(entity);
}

void BinaryBulkLoadVisitor::operator()(const tbb::blocked_range<std::size_t>& range) {
  Visitor::operator()(range);
  blameClass();
}

void BinaryBulkLoadVisitor::startEntity(Entity* entity) {
  context().startRecord();
  const Utility::ValidateDereferenceDuringEntityLoad guard(/*enable*/ true, entity);
  const std::size_t index = visitorContext().currentIndexes().front();
  m_pRecords->moveTo(m_pRecords->places.empty() ? index : m_pRecords->places[index],
                     segment()->impl()->entityPositions(), *m_pReader);
  m_pClassBeingRead = entity->metaType();
  entity->metaType()->load(entity, m_pStream, visitorContext());
  m_pEntityBeingLoaded = entity;
}

void BinaryBulkLoadVisitor::finishEntity(Entity* entity) {
  if (std::exchange(m_bPassesOver, false)) return;
  // A read behind the record's end returns zero, and only the next one throws. So a further read tells whether a value
  // was missing. If bytes are left over, an earlier count was wrong, unless they belong to a former base class that is
  // unknown here.
  char beyond;
  if (m_pStream->eof())
    m_pStream->read(beyond);
  else if (!segment()->impl()->hadUnknownBase(entity->metaType()))
    throwCorrupt("The record of an entity is too long");
  m_pClassBeingRead = nullptr;
  entity->metaType()->postLoad(entity, m_pStream, visitorContext());
  if (!entity->isMigrating()) return;
  m_pReader->moveTo(0, streamSize());
  entity->metaType()->postMigrate(entity, m_pStream, visitorContext());
}

// ---- the walk ----

VisitorResult BinaryBulkLoadVisitor::onVisit(Entity* entity, bool returnPass) {
  const bool isUndo = visitorContext().isUndoRedoOrAbort();
  if (!isUndo && returnPass)
    finishEntity(entity);
  else if (!isUndo)
    startEntity(entity);
  else if (returnPass)
    entity->metaType()->postLoad(entity, m_pStream, visitorContext());
  else
    entity->metaType()->load(entity, m_pStream, visitorContext());
  return {};
}

// Nothing tells where a value of an unknown type ends. So its entity keeps only the values before it, and no save
// changes the asset.
VisitorResult BinaryBulkLoadVisitor::onVisit(ValueHolder* holder, bool returnPass) {
  if (!m_bPassesOver) BulkLoadVisitor::onVisit(holder, returnPass);
  if (holder->meta()) return {};
  m_bPassesOver = true;
  m_pClassBeingRead = nullptr;
  return VisitorResult::eSkipChildren;
}

// Reads the common header of an entity whose own class isn't core. If the entity's class is unknown, its members are
// skipped.
VisitorResult BinaryBulkLoadVisitor::onVisit(MemberSet* set, bool returnPass) {
  if (m_bPassesOver) return VisitorResult::eSkipChildren;
  if (returnPass || !m_pEntityBeingLoaded || visitorContext().isUndoRedoOrAbort()) return {};
  EntityMetaType* const metaType = set->entityMetaType();
  if (!metaType || !metaType->isCore()) return {};
  Entity* const entity = std::exchange(m_pEntityBeingLoaded, nullptr);
  if (entity->addinMissing()) {
    const SegmentImpl& segmentImpl = *segment()->impl();
    const uint64 offset = segmentImpl.commonDataPosition(entity->id());
    QV_CHECK(offset);
    m_pStream->seek(offset - segmentImpl.entityOffset(entity->id()));
  } else if (entity->metaType()->isCore()) {
    return {};
  }
  metaType->loadCommonDataInfo(entity, m_pStream, visitorContext());
  return {};
}
}
