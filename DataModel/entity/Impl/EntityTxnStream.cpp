#include "DataModel/entity/Impl/EntityTxnStream.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Stream/BinaryBulkLoadVisitor.h"
#include "DataModel/Stream/BinaryBulkSaveVisitor.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactor/DataModelTransactor.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Streams/ZipPart.h"
#include <algorithm>
#include <cstring>

namespace Qv {
namespace {
void reportFailure(const wchar_t* what, const Visitor& visitor) {
  AppLogMgr::appLog(AppLogMgr::eFailure, what + visitor.visitorStatus().toString());
}
}

// A state is collected here first: writing it runs callbacks of its class, which may change other entities.
class EntityTxnStream::Record final : public IBinaryWriteStream {
public:
  // Starts anew. Making a visitor costs more than writing most entities, so one stays as long as it works.
  bool write(Entity* pEntity) {
    m_size = 0;
    if (!m_pVisitor) m_pVisitor = std::make_unique<BinaryBulkSaveVisitor>(pEntity, this);
    if (m_pVisitor->saveAnother(pEntity)) return true;
    reportFailure(L"The state of an entity can't be kept for undo: ", *m_pVisitor);
    m_pVisitor.reset();
    return false;
  }
  const char* bytes() const { return m_bytes.data(); }
  unsigned int length() const { return static_cast<unsigned int>(m_size); }

  using IBinaryWriteStream::write;
  bool binaryFormat() const override { return true; }
  void flush() override {}
  unsigned long long position() const override { return m_size; }
  unsigned long long size() const override { return m_size; }
  unsigned long long seek(unsigned long long) const override { return m_size; }  // it only grows
  unsigned long long seekToEnd() const override { return m_size; }
#define X(T)                                                                                                     \
  bool write(const T* values, unsigned int count) override { return writeBytes(values, count * sizeof(T)); }   \
  bool write(const T& value) override { return writeBytes(&value, sizeof(T)); }
  QV_STREAM_TYPES(X)
#undef X

private:
  bool writeBytes(const void* from, std::size_t count) {
    if (m_size + count > m_bytes.size()) m_bytes.resize(std::max(m_size + count, 2 * m_bytes.size()));
    if (count) std::memcpy(m_bytes.data() + m_size, from, count);
    m_size += count;
    return true;
  }

  std::unique_ptr<BinaryBulkSaveVisitor> m_pVisitor;
  std::vector<char> m_bytes = std::vector<char>(512);
  std::size_t m_size = 0;
};

EntityTxnStream::EntityTxnStream() : ITempStream(L"DummyTxnState.dat", L"TxnState") {}
EntityTxnStream::~EntityTxnStream() = default;

uint64 EntityTxnStream::append(Entity* pEntity) {
  if (m_records.size() == m_nWriting) m_records.push_back(std::make_unique<Record>());
  Record& record = *m_records[m_nWriting++];
  const bool isWritten = record.write(pEntity);
  --m_nWriting;
  if (!isWritten) return noPosition;
  const ScopedSpinLock lock(m_mutex, 0, 0);
  const uint64 position = m_end;
  seek(static_cast<int64>(position));
  if (!part()->write(record.bytes(), record.length())) return noPosition;
  m_end += record.length();
  return position;
}

bool EntityTxnStream::onCache(const Object* pObject) {
  return append(static_cast<Entity*>(const_cast<Object*>(pObject))) != noPosition;
}

bool EntityTxnStream::load(Entity* pEntity, uint64 position) {
  seek(static_cast<int64>(position));
  if (!m_pLoader) m_pLoader = std::make_unique<BinaryBulkLoadVisitor>(pEntity, part());
  m_bLoading = true;
  const bool isLoaded = m_pLoader->loadAnother(pEntity);
  m_bLoading = false;
  if (isLoaded) return true;
  reportFailure(L"The state of an entity can't be restored: ", *m_pLoader);
  m_pLoader.reset();
  return false;
}

bool EntityTxnStream::onRestore(Object* pObject, uint64 position) {
  const bool isRestored = load(static_cast<Entity*>(pObject), position);
  while (!m_toLoad.empty()) {
    const auto [entity, lostPosition] = std::move(m_toLoad.back());
    m_toLoad.pop_back();
    load(entity.target(), lostPosition);
  }
  return isRestored;
}

// ---- length ----

void EntityTxnStream::shorten(uint64 end) {
  if (end < m_end && (m_lostEntities.empty() || m_lastLostPosition < end)) m_end = end;
}

void EntityTxnStream::removeBulletin() {
  if (--m_bulletins != 0) return;
  m_lostEntities.clear();
  m_end = 0;
}

// ---- entities without a bulletin ----

void EntityTxnStream::keepLostEntity(Entity* pEntity) {
  const uint64 position = append(pEntity);
  if (position == noPosition) return;
  m_lostEntities[{pEntity->segment(), pEntity->id()}] = {position, pEntity->metaType()};
  m_lastLostPosition = position;
}

Entity* EntityTxnStream::makeLostEntity(Segment* pSegment, uint64 id) {
  const auto found = m_lostEntities.find({pSegment, id});
  if (found == m_lostEntities.end()) return nullptr;
  const Lost lost = found->second;
  m_lostEntities.erase(found);
  const StrongRef<Entity> entity = lost.pMetaType->create(pSegment, id);
  if (!QV_CHECK(entity)) return nullptr;
  entity->owningTransactor()->registerEntity(entity);
  m_madeAgain.push_back(entity);
  if (m_bLoading)
    m_toLoad.emplace_back(entity, lost.position);
  else
    restore(entity.target(), lost.position);
  return entity.target();
}

Entity* EntityTxnStream::findLostEntity(Segment* pSegment, uint64 id) {
  const Asset* const pAsset = pSegment ? pSegment->asset() : nullptr;
  const TransactionMgr* const pMgr = pAsset ? pAsset->transactionMgr() : nullptr;
  if (!pMgr || !pMgr->isDoingUndoRedoOrAbort() || !pMgr->txnState()) return nullptr;
  return static_cast<EntityTxnStream*>(pMgr->txnState())->makeLostEntity(pSegment, id);
}

// ---- the end of a replay ----

void EntityTxnStream::markChanged(Asset* pAsset) {
  if (std::find(m_changedAssets.rbegin(), m_changedAssets.rend(), pAsset) == m_changedAssets.rend())
    m_changedAssets.push_back(pAsset);
}

void EntityTxnStream::finishReplay() {
  const std::vector<StrongRef<Entity>> entities = std::exchange(m_madeAgain, {});
  for (const StrongRef<Entity>& entity : entities) entity->postCreation(DataChange::eReplay);
  for (Asset* const pAsset : std::exchange(m_changedAssets, {})) pAsset->markSmudge();
}
}
