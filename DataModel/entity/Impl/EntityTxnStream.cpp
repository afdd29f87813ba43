#include "DataModel/entity/Impl/EntityTxnStream.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Stream/BinaryBulkLoadVisitor.h"
#include "DataModel/Stream/BinaryBulkSaveVisitor.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactor/DataModelTransactor.h"
#include "DataModel/Transactor/Impl/RunningReplays.h"
#include "DataModel/entity/EntityChange.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/Impl/EntityBulletin.h"
#include "DataModel/entity/Impl/EntityObservers.h"
#include "DataModel/entity/Impl/EntitySubjects.h"
#include "DataModel/entity/Impl/RecordStream.h"
#include "DataModel/entity/NameValueMap.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/ZipPart.h"

#include <algorithm>

namespace Qv {
namespace {
// Whether the history of another document may refer to entities of this segment.
bool mayOthersName(const Segment* segment) {
  const AssetDependencyMgr& dependencies = AssetDependencyMgr::get();
  return SegmentImpl::isLiveSegment(segment) && dependencies.hasDependencies(segment->asset()) &&
         dependencies.isReferencedFromOutside(segment->document());
}

void reportFailure(const wchar_t* what, const Visitor& visitor) {
  AppLogMgr::appLog(AppLogMgr::eFailure, what + visitor.visitorStatus().toString());
}
}

// The record of one entity's state. It is complete before it is added to the stream, since writing it calls hooks of
// the class, which may change other entities. The visitor is kept for the next record, because making one takes longer
// than writing most entities.
class EntityTxnStream::Record {
public:
  const RecordStream& stream() const { return m_stream; }
  // After a failure, the record can't be used any more.
  bool write(Entity* entity) {
    m_stream.clear();
    if (!m_pVisitor) m_pVisitor = std::make_unique<BinaryBulkSaveVisitor>(entity, &m_stream);
    if (m_pVisitor->saveAnother(entity)) return true;
    reportFailure(L"The state of an entity can't be kept for undo: ", *m_pVisitor);
    return false;
  }

private:
  RecordStream m_stream;
  std::unique_ptr<BinaryBulkSaveVisitor> m_pVisitor;
};

EntityTxnStream::EntityTxnStream() : ITempStream(L"DummyTxnState.dat", L"TxnState") {}
EntityTxnStream::~EntityTxnStream() = default;

const IBinaryReadStream* EntityTxnStream::streamAt(uint64 position) {
  if (position >= partStart()) {
    seek(static_cast<int64>(position));
    return part();
  }
  try {
    return m_olderStates.streamAt(position);
  } catch (const std::exception& error) {
    AppLogMgr::appLog(AppLogMgr::eFailure, L"The history can't be read: " + ToIString(error.what()));
    return nullptr;
  }
}

bool EntityTxnStream::standsAt(const RecordStream& record, uint64 position) {
  if (position == noPosition || position + record.length() > m_end) return false;
  const IBinaryReadStream* const stream = streamAt(position);
  if (!stream || stream->position() + record.length() > stream->size()) return false;
  char stored[256];
  for (unsigned int at = 0, count = 0; at < record.length(); at += count) {
    count = std::min<unsigned int>(sizeof stored, record.length() - at);
    if (!stream->read(stored, count) || std::memcmp(stored, record.bytes() + at, count) != 0) return false;
  }
  return true;
}

EntityTxnStream::RootNames& EntityTxnStream::rootNames(const EntityBulletin* bulletin) {
  const ScopedSpinLock lock(m_mutex);
  return m_rootNames[bulletin];
}

void EntityTxnStream::forgetRootNames(const EntityBulletin* bulletin) {
  const ScopedSpinLock lock(m_mutex);
  m_rootNames.erase(bulletin);
}

std::unique_ptr<EntityTxnStream::Record> EntityTxnStream::takeRecord() {
  const ScopedSpinLock lock(m_mutex);
  if (m_spareRecords.empty()) return std::make_unique<Record>();
  std::unique_ptr<Record> record = std::move(m_spareRecords.back());
  m_spareRecords.pop_back();
  return record;
}

uint64 EntityTxnStream::append(Entity* entity, uint64 former) {
  std::unique_ptr<Record> taken = takeRecord();
  if (!taken->write(entity)) return noPosition;
  s_states.fetch_add(1, std::memory_order_relaxed);
  const ScopedSpinLock lock(m_mutex);
  const Record& record = *m_spareRecords.emplace_back(std::move(taken));
  if (standsAt(record.stream(), former)) return former;
  const uint64 position = m_end;
  if (position - partStart() + record.stream().length() > OlderStates::blockSize) closeBlock(OlderStates::blockSize);
  seek(static_cast<int64>(position));
  if (!part()->write(record.stream().bytes(), record.stream().length())) return noPosition;
  m_end += record.stream().length();
  return position;
}

bool EntityTxnStream::onCache(const Object* object) {
  return append(static_cast<Entity*>(const_cast<Object*>(object))) != noPosition;
}

bool EntityTxnStream::load(Entity* entity, uint64 position) {
  const IBinaryReadStream* const stream = streamAt(position);
  if (!QV_CHECK(stream)) return false;
  if (!entity->isScheduledForDeletion()) EntitySubjects::subscribeWaiting(entity);
  if (!m_pLoader) m_pLoader = std::make_unique<BinaryBulkLoadVisitor>(entity, part());
  m_bLoading = true;
  const bool isLoaded = m_pLoader->loadAnother(entity, stream);
  m_bLoading = false;
  entity->m_making.store(Entity::EMaking::eDone, std::memory_order_release);
  if (entity->m_pSubscribedObservers) entity->owningTransactor()->noteExpecting(entity);
  if (isLoaded) return true;
  reportFailure(L"The state of an entity can't be restored: ", *m_pLoader);
  m_pLoader.reset();
  return false;
}

bool EntityTxnStream::onRestore(Object* object, uint64 position) {
  const bool isRestored = load(static_cast<Entity*>(object), position);
  while (!m_toLoad.empty()) {
    const auto [entity, lostPosition] = std::move(m_toLoad.back());
    m_toLoad.pop_back();
    load(entity.target(), lostPosition);
  }
  return isRestored;
}

// ---- headers ----

void EntityTxnStream::loadHeader(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context) {
  unsigned char parts = 0;
  stream->read(parts);
  if (parts & hasObservers) {
    entity->subscribedObservers()->load(stream, entity, context);
  } else if (EntityObservers* const observers = entity->m_pSubscribedObservers) {
    observers->removeEntities(entity);
    if (observers->isEmpty() && !observers->isNotifying())
      delete std::exchange(entity->m_pSubscribedObservers, nullptr);
  }
  if (parts & hasSubjects) {
    if (!entity->m_pSubjects) entity->m_pSubjects = new EntitySubjects(entity);
    entity->m_pSubjects->loadOwn(stream, context);
  } else if (entity->m_pSubjects) {
    entity->m_pSubjects->removeOwn();
  }
  if (parts & hasMap)
    entity->makeNameValuePair().clear();
  else
    entity->destroyNameValuePair();
}

void EntityTxnStream::saveHeader(const Entity* entity, IWriteStreamBase* stream, const VisitorContext& context) {
  const EntityObservers* const observers = entity->m_pSubscribedObservers;
  const EntitySubjects* const subjects = entity->m_pSubjects;
  const bool hasOwnSubjects = subjects && subjects->hasOwnHistory();
  stream->write(static_cast<unsigned char>((observers ? hasObservers : 0) | (hasOwnSubjects ? hasSubjects : 0) |
                                           (entity->nameValuePair() ? hasMap : 0)));
  if (observers) observers->save(stream, context);
  if (hasOwnSubjects) subjects->saveOwn(stream, context);
}

// ---- length ----

void EntityTxnStream::spool() {
  const ScopedSpinLock lock(m_mutex);
  closeBlock(/*expectedSize*/ 0);
  if (!m_bLoading) m_olderStates.spool();
}

// Moves the newest states into a new block of the older ones, unless one of them is being read.
void EntityTxnStream::closeBlock(std::size_t expectedSize) {
  if (m_end == partStart() || m_bLoading) return;
  m_olderStates.add(partStart(), part()->content());
  restartPart(m_end, expectedSize);
}

void EntityTxnStream::cutAt(uint64 end) {
  m_end = end;
  if (end >= partStart()) return;
  m_olderStates.dropFrom(end);
  restartPart(end, /*expectedSize*/ 0);
}

void EntityTxnStream::shorten(uint64 end) {
  if (end < m_end && (m_lostEntities.empty() || m_lastLostPosition < end)) cutAt(end);
}

// When the last bulletin is gone, only lost entities are kept that the histories of other documents may still need.
void EntityTxnStream::removeBulletin() {
  if (--m_bulletins != 0) return;
  std::pair<const Segment*, bool> last;
  std::erase_if(m_lostEntities, [&](const auto& lost) {
    const Segment* const segment = lost.first.segment;
    if (segment != last.first) last = {segment, mayOthersName(segment)};
    return !last.second;
  });
  if (m_lostEntities.empty()) cutAt(0);
}

// ---- entities without a bulletin ----

// Whether the entity is destroyed without a bulletin that could bring it back. There are these cases:
// - During a replay, entities that the replay itself deletes have a bulletin. All others end because a restored member
//   no longer owns them.
// - The history has deleted the entity before, but only now its last owner has released it.
// - The last owner was in another document, whose undo will look for the entity.
// An entity doesn't count if it was made after the last state that any document has recorded, since no undo can look
// for it.
bool EntityTxnStream::isLostWithOwner(const Entity* dying) {
  const TransactionMgr* const history = dying->transactionMgr();
  if (history->isDoingUndoRedoOrAbort()) return !dying->owningTransactor()->bringsBack(dying);
  if (dying->isScheduledForDeletion() && !dying->bulletin()) return true;
  if (dying->bulletin() && dying->bulletin()->isNewerThanStates()) return false;
  const TransactionMgr* const changing = EntityChange::s_history;
  const bool isOwnDeletion = history->hasActiveTransaction() && (!changing || changing == history);
  return !isOwnDeletion && !dying->segment()->isBulkLoading() && mayOthersName(dying->segment());
}

void EntityTxnStream::keepLostEntity(Entity* entity) {
  const uint64 position = append(entity);
  if (position == noPosition) return;
  m_lostEntities[{entity->segment(), entity->id()}] = {position, entity->metaType(), entity->m_scheduledForDeletion};
  m_lastLostPosition = position;
  if (!entity->m_pSubjects) return;
  for (Entity* const subject : entity->m_pSubjects->subjects()) {
    // The recorded state of the entity contains this subscription.
    if (EntitySubjects::belongsToObserver(entity, subject->segment())) continue;
    EntitySubjects::recordChange(entity, subject);
    subject->subscribedObservers()->expect(entity);
    entity->owningTransactor()->noteExpecting(subject);
  }
}

Entity* EntityTxnStream::makeLostEntity(Segment* segment, uint64 id) {
  const auto found = m_lostEntities.find({segment, id});
  if (found == m_lostEntities.end()) return nullptr;
  const Lost lost = found->second;
  m_lostEntities.erase(found);
  const StrongRef<Entity> entity = lost.metaType->create(segment, id);
  if (!QV_CHECK(entity)) return nullptr;
  entity->m_scheduledForDeletion = lost.scheduledForDeletion;
  DataModelTransactor::RunningReplays::hold(entity);
  DataModelTransactor::RunningReplays::noteMadeAgain(entity.target());
  if (m_bLoading)
    m_toLoad.emplace_back(entity, lost.position);
  else
    restore(entity.target(), lost.position);
  return entity.target();
}

Entity* EntityTxnStream::findLostEntity(Segment* segment, uint64 id) {
  const Asset* const asset = segment ? segment->asset() : nullptr;
  TransactionMgr* const manager = asset ? asset->transactionMgr() : nullptr;
  if (!manager || !manager->txnState()) return nullptr;
  const DataModelTransactor::RunningReplays::Joining joining(manager);
  if (!manager->isDoingUndoRedoOrAbort()) return nullptr;  // another thread has the document
  return static_cast<EntityTxnStream*>(manager->txnState())->makeLostEntity(segment, id);
}
}
