#include "DataModel/entity/Impl/EntityObservers.h"

#include "DataModel/MemberSet/RefMetaTypes.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "DataModel/entity/Impl/EntitySubjects.h"
#include "DataModel/entity/Impl/RecordStream.h"
#include "Platform/Base/BugAlert.h"

#include <algorithm>

namespace Qv {
namespace {
struct Reader : ScopedLock {
  explicit Reader(LockWord& lock) : ScopedLock(lock, eReader, 0, 0) {}
};
struct Writer : ScopedLock {
  explicit Writer(LockWord& lock) : ScopedLock(lock, eWriter, 0, 0) {}
};
Entity* asEntity(const IEntityObserver* pObserver) {
  return pObserver ? static_cast<Entity*>(pObserver->queryInterface(Entity::interfaceId())) : nullptr;
}
constexpr std::size_t longList = 32;
}

EntityObservers::EntityObservers() = default;

EntityObservers::~EntityObservers() {
  QV_CHECK(m_countNotifying == 0);
  for (IEntityObserver* const pObserver : m_observers)
    if (pObserver) unlink(this, pObserver);
}

bool EntityObservers::link(EntityObservers* pList, IEntityObserver* pObserver) {
  IEntityObserver::Impl& impl = pObserver->impl();
  const Writer lock(impl.lock);
  return impl.lists.insert(pList).second;
}

bool EntityObservers::unlink(EntityObservers* pList, IEntityObserver* pObserver) {
  IEntityObserver::Impl& impl = pObserver->impl();
  const Writer lock(impl.lock);
  return impl.lists.erase(pList) != 0;
}

// ---- subscribing ----

void EntityObservers::add(IEntityObserver* pObserver, int& indexInObserverVec) {
  if (!QV_CHECK(pObserver != NULL)) return;
  const Writer lock(m_lock);
  m_pRecord.reset();
  if (!link(this, pObserver)) {
    const auto place = std::find(m_observers.begin(), m_observers.end(), pObserver);
    indexInObserverVec = static_cast<int>(place - m_observers.begin());
    return;
  }
  const auto size = static_cast<int>(m_observers.size());
  if (indexInObserverVec < 0) indexInObserverVec = size;
  if (indexInObserverVec >= size) {
    m_observers.resize(indexInObserverVec + 1);
  } else if (m_observers[indexInObserverVec]) {
    // A running notification counts positions, so none may move now.
    if (isNotifying()) indexInObserverVec = size;
    m_observers.insert(m_observers.begin() + indexInObserverVec, nullptr);
  }
  m_observers[indexInObserverVec] = pObserver;
}

bool EntityObservers::remove(IEntityObserver* pObserver, bool bCompressVector) {
  if (bCompressVector && isNotifying()) {
    QV_ALERT(L"bCompressVector is true when notifying observers.");
    bCompressVector = false;
  }
  if (!pObserver) return compressGaps(bCompressVector);
  const Writer lock(m_lock);
  m_pRecord.reset();
  if (!unlink(this, pObserver)) return false;
  const auto place = std::find(m_observers.begin(), m_observers.end(), pObserver);
  if (bCompressVector)
    m_observers.erase(place);
  else
    *place = nullptr;
  return true;
}

void EntityObservers::forget(IEntityObserver* pObserver) {
  const Writer lock(m_lock);
  m_pRecord.reset();
  std::replace(m_observers.begin(), m_observers.end(), pObserver, static_cast<IEntityObserver*>(nullptr));
}

void EntityObservers::update(int indexInObserverVec, IEntityObserver* pObserver) {
  if (!QV_CHECK(pObserver != NULL)) return;
  const Writer lock(m_lock);
  m_pRecord.reset();
  if (!QV_CHECK(indexInObserverVec >= 0) || !QV_CHECK(indexInObserverVec < static_cast<int>(m_observers.size())))
    return;
  if (!QV_CHECK(link(this, pObserver))) return;
  if (IEntityObserver* const pDisplaced = std::exchange(m_observers[indexInObserverVec], pObserver))
    unlink(this, pDisplaced);
}

bool EntityObservers::compressGaps(bool bCompress) {
  const Writer lock(m_lock);
  if (bCompress) {
    if (std::erase(m_observers, nullptr) != 0) m_pRecord.reset();
    return true;
  }
  return std::count(m_observers.begin(), m_observers.end(), nullptr) != 0;
}

// ---- looks ----

bool EntityObservers::contains(IEntityObserver* pObserver) const {
  if (!pObserver) {
    QV_ALERT(L"Gaps are internal implementation and should not be checked.");
    return false;
  }
  IEntityObserver::Impl& impl = pObserver->impl();
  const Reader lock(impl.lock);
  return impl.lists.count(const_cast<EntityObservers*>(this)) != 0;
}

IEntityObserver* EntityObservers::observer(unsigned int index) const {
  const Reader lock(m_lock);
  return QV_CHECK(index < m_observers.size()) ? m_observers[index] : nullptr;
}

IEntityObserver* EntityObservers::firstObserver() const {
  const Reader lock(m_lock);
  const auto place = std::find_if(m_observers.begin(), m_observers.end(), [](auto* pObserver) { return pObserver; });
  return place == m_observers.end() ? nullptr : *place;
}

unsigned int EntityObservers::observers() const {
  const Reader lock(m_lock);
  return static_cast<unsigned int>(m_observers.size());
}

void EntityObservers::collectObservers(std::vector<IEntityObserver*>& observers) const {
  const Reader lock(m_lock);
  observers = m_observers;
}

// ---- notifying ----

void EntityObservers::notify(Handler handler, Entity* pEntity, DataChange::ETransact transact,
                             const DataChange::EChangeType& type, DataChange* pDetails) {
  struct Counted {
    explicit Counted(std::atomic<int>& count) : count(count) { ++count; }
    ~Counted() { --count; }
    std::atomic<int>& count;
  } const counted(m_countNotifying);
  const unsigned int numObservers = observers();  // who subscribes from now on hears of the next change
  for (unsigned int i = 0; i < numObservers; ++i)
    if (IEntityObserver* const pObserver = observer(i))
      (pObserver->*handler)(StrongRef<Entity>(pEntity), transact, type, pDetails);
}

void EntityObservers::notifyPreChange(Entity* pEntity, DataChange::ETransact transact,
                                      const DataChange::EChangeType& type, DataChange* pDetails) {
  notify(&IEntityObserver::onObservedEntityPreChange, pEntity, transact, type, pDetails);
}

void EntityObservers::notifyPostChange(Entity* pEntity, DataChange::ETransact transact,
                                       const DataChange::EChangeType& type, DataChange* pDetails) {
  notify(&IEntityObserver::onObservedEntityPostChange, pEntity, transact, type, pDetails);
}

// ---- undo, redo and abort ----

// The observers that are entities go; what is left has gaps in their places.
void EntityObservers::replace(Entity* pEntity, const std::vector<IEntityObserver*>& entityObservers) {
  std::vector<IEntityObserver*> former;
  collectObservers(former);
  std::vector<IEntityObserver*> now = entityObservers;
  now.resize(std::max(now.size(), former.size()));
  for (std::size_t i = 0; i < former.size(); ++i) {
    IEntityObserver* const pObserver = former[i];
    Entity* const pObservingEntity = asEntity(pObserver);
    if (pObservingEntity) {
      if (pObservingEntity->m_pSubjects) pObservingEntity->m_pSubjects->remove(pEntity);
      unlink(this, pObserver);
    } else if (pObserver) {
      // Others keep their places as far as the entities leave them free.
      const auto place = std::find(now.begin() + i, now.end(), nullptr);
      place == now.end() ? now.push_back(pObserver) : void(*place = pObserver);
    }
  }
  for (std::size_t i = 0; i < entityObservers.size(); ++i) {
    Entity* const pObservingEntity = asEntity(entityObservers[i]);
    if (!pObservingEntity) continue;
    if (!QV_CHECK(link(this, entityObservers[i]))) {
      now[i] = nullptr;
      continue;
    }
    if (!pObservingEntity->m_pSubjects) pObservingEntity->m_pSubjects = new EntitySubjects(pObservingEntity);
    pObservingEntity->m_pSubjects->add(pEntity, static_cast<int>(i));
  }
  const Writer lock(m_lock);
  m_pRecord.reset();
  m_observers = std::move(now);
  if (!isNotifying()) std::erase(m_observers, nullptr);
}

void EntityObservers::clear(Entity* pEntity, bool keepNonTransacted) {
  replace(pEntity, {});
  if (keepNonTransacted) return;
  const Writer lock(m_lock);
  m_pRecord.reset();
  for (IEntityObserver* const pObserver : m_observers)
    if (pObserver) unlink(this, pObserver);
  m_observers.clear();
}

void EntityObservers::save(IWriteStreamBase* pStream, const VisitorContext& context) const {
  QV_CHECK(context.isUndoRedoOrAbort());
  const Writer lock(m_lock);
  if (m_observers.size() < longList) return saveObservers(pStream, context);
  if (!m_pRecord) {
    m_pRecord = std::make_unique<RecordStream>();
    saveObservers(m_pRecord.get(), context);
  }
  pStream->write(m_pRecord->bytes(), m_pRecord->length());
}

void EntityObservers::saveObservers(IWriteStreamBase* pStream, const VisitorContext& context) const {
  const auto saveReference = [&](Segment* pSegment, uint64 id) {
    const PassiveRef<Entity> reference(pSegment, id);
    pStream->write(true);
    PassiveRefMetaType::get()->save(&reference, pStream, context);
  };
  pStream->write(static_cast<unsigned int>(m_observers.size() + m_expected.size()));
  for (const IEntityObserver* const pObserver : m_observers) {
    if (const Entity* const pObservingEntity = asEntity(pObserver))
      saveReference(pObservingEntity->segment(), pObservingEntity->id());
    else
      pStream->write(false);
  }
  for (const auto& [pSegment, id] : m_expected) saveReference(pSegment, id);
}

void EntityObservers::load(const IReadStreamBase* pStream, Entity* pEntity, const VisitorContext& context) {
  QV_CHECK(context.isUndoRedoOrAbort());
  unsigned int count = 0;
  pStream->read(count);
  std::vector<IEntityObserver*> observers;
  m_expected.clear();
  for (unsigned int i = 0; i < count; ++i) {
    bool isEntity = false;
    if (!pStream->read(isEntity)) break;
    PassiveRef<Entity> reference;
    if (isEntity) PassiveRefMetaType::get()->load(&reference, pStream, context);
    Entity* const pObservingEntity = reference.getTarget();
    void* const p = pObservingEntity ? pObservingEntity->queryInterface(IEntityObserver::interfaceId()) : nullptr;
    if (isEntity && !pObservingEntity) m_expected.emplace_back(reference.getSegment(), reference.getEntityId());
    observers.push_back(static_cast<IEntityObserver*>(p));
  }
  replace(pEntity, observers);
}

void EntityObservers::expect(const Entity* pObserver) {
  const Writer lock(m_lock);
  m_pRecord.reset();
  m_expected.emplace_back(pObserver->segment(), pObserver->id());
}

void EntityObservers::subscribeExpected(Entity* pEntity) {
  for (const auto& [pSegment, id] : std::exchange(m_expected, {})) {
    Entity* const pObserver = SegmentImpl::isLiveSegment(pSegment) ? pSegment->impl()->_entity(id) : nullptr;
    if (pObserver)
      pEntity->subscribe(static_cast<IEntityObserver*>(pObserver->queryInterface(IEntityObserver::interfaceId())));
    else
      m_expected.emplace_back(pSegment, id);
  }
}
}
