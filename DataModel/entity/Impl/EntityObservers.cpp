/*
 * Keeps the observers of one entity by position, calls them around a change, and records and
 * restores them for undo, redo and abort. A subscription is held on both sides: the list has the
 * observer, and the observer's Impl has its position there, so that remove() needs no search. Gaps
 * and outdated positions are put right late, by closeGaps() and tellPositions(). While
 * m_countNotifying is above zero, closeGaps() does nothing, so notify() can go by index without
 * holding the lock. For a replay, save() writes references to observing entities, and load()
 * resolves them and passes them to replace().
 */
#include "DataModel/entity/Impl/EntityObservers.h"

#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/MemberSet/RefMetaTypes.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "DataModel/entity/EntityEvents.h"
#include "DataModel/entity/Impl/EntitySubjects.h"
#include "DataModel/entity/Impl/RecordStream.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Objects/InterfaceOf.h"

#include <algorithm>

namespace Qv {
namespace {
struct Reader : ScopedLock {
  explicit Reader(LockWord& lock) : ScopedLock(lock, eReader) {}
};
struct Writer : ScopedLock {
  explicit Writer(LockWord& lock) : ScopedLock(lock, eWriter) {}
};
// From this many positions on, save() keeps the written bytes in m_pRecord and reuses them.
// Shorter lists are written out each time.
constexpr std::size_t longList = 32;

// Returns the observer if it is an entity and its subscription is recorded with the subject in this segment. Otherwise
// null.
Entity* recordedObserver(IEntityObserver* observer, const Segment* subjects) {
  Entity* const entity = interfaceOf<Entity>(observer);
  // An entity without a segment counts as not recorded, just like an observer that is no entity:
  // saveObservers() writes only false for it, and replace() leaves it subscribed.
  return entity && entity->segment() && !EntitySubjects::belongsToObserver(entity, subjects) ? entity : nullptr;
}
}

// ---- the observer's side ----

unsigned int* IEntityObserver::Impl::find(EntityObservers* list) const {
  // Takes no lock, so the caller must hold m_lock for as long as it uses the returned pointer.
  // m_position is mutable so that this const method can hand out a pointer through which move()
  // writes.
  if (list == m_pList) return &m_position;
  if (!m_pMoreLists) return nullptr;
  const auto found = m_pMoreLists->find(list);
  return found == m_pMoreLists->end() ? nullptr : &found->second;
}

bool IEntityObserver::Impl::add(EntityObservers* list, unsigned int position) {
  const Writer lock(m_lock);
  if (find(list)) return false;
  // The first subscription needs no allocation. When remove() has emptied this place, the next
  // subscription takes it, even if m_pMoreLists still has entries.
  if (!m_pList) {
    m_pList = list;
    m_position = position;
    return true;
  }
  if (!m_pMoreLists) m_pMoreLists = std::make_unique<std::unordered_map<EntityObservers*, unsigned int>>();
  m_pMoreLists->emplace(list, position);
  return true;
}

// The observer must have an entry for this list already, since the result of find() is used
// unchecked.
void IEntityObserver::Impl::move(EntityObservers* list, unsigned int position) {
  const Writer lock(m_lock);
  *find(list) = position;
}

int IEntityObserver::Impl::position(EntityObservers* list) const {
  const Reader lock(m_lock);
  const unsigned int* const position = find(list);
  return position ? static_cast<int>(*position) : -1;
}

int IEntityObserver::Impl::remove(EntityObservers* list) {
  const Writer lock(m_lock);
  const unsigned int* const found = find(list);
  if (!found) return -1;
  // The position is copied before the entry goes, because `found` may point into the map node that
  // erase() destroys.
  const auto position = static_cast<int>(*found);
  if (list == m_pList)
    m_pList = nullptr;
  else
    m_pMoreLists->erase(list);
  return position;
}

EntityObservers* IEntityObserver::Impl::anyList() const {
  const Reader lock(m_lock);
  // The map stays allocated after its last entry is erased, so it has to be checked for being
  // empty too. Without any subscription the null m_pList is the result.
  return m_pList || !m_pMoreLists || m_pMoreLists->empty() ? m_pList : m_pMoreLists->begin()->first;
}

// ---- subscribing ----

EntityObservers::EntityObservers() = default;

EntityObservers::~EntityObservers() {
  QV_CHECK(m_countNotifying == 0);
  // Observers may outlive the list. Their entries must go, or anyList() would return a pointer to
  // a destroyed list.
  for (IEntityObserver* const observer : m_observers)
    if (observer) observer->impl().remove(this);
}

void EntityObservers::add(IEntityObserver* observer, int& position) {
  if (!QV_CHECK(observer, "pObserver != NULL")) return;
  const Writer lock(m_lock);
  // A requested position is meant without gaps, as placeOf() normally reports it. At the end, gaps
  // don't matter.
  if (position >= 0) closeGaps();
  const auto size = static_cast<int>(m_observers.size());
  const bool isTaken = position >= 0 && position < size && m_observers[position];
  // A running notification counts positions, so none may change.
  if (position < 0 || (isTaken && isNotifying())) position = size;
  // Memory is allocated first. If that fails, the observer must not remember a list that doesn't contain it.
  if (m_observers.size() == m_observers.capacity()) m_observers.reserve(2 * m_observers.size() + 1);
  // Impl::add() also detects a second subscription. The list is still unchanged then, and the
  // caller gets the position that the observer already has.
  if (!observer->impl().add(this, position)) {
    position = placeOf(observer);
    return;
  }
  m_pRecord.reset();
  // The observer may fill a gap before m_nFirst, where firstObserver() would no longer look.
  m_nFirst = std::min<unsigned int>(m_nFirst, position);
  // For an append to three observers, position is 3. The list grows to four, and the new null at 3
  // is filled below. No other observer moves, so nobody has to learn a new position.
  if (position >= size) m_observers.resize(position + 1);
  if (!m_observers[position]) {
    m_observers[position] = observer;
    return;
  }
  // Inserting D at 1 into A, B, C gives A, D, B, C. B still has position 1 on record until
  // tellPositions() corrects it to 2.
  m_observers.insert(m_observers.begin() + position, observer);
  observersMove(position);
}

void EntityObservers::addStored(const std::vector<std::pair<int, IEntityObserver*>>& stored) {
  const Writer lock(m_lock);
  closeGaps();
  const std::vector<IEntityObserver*> present = std::exchange(m_observers, {});
  auto next = present.begin();
  for (const auto& [position, observer] : stored) {
    // Present observers fill up the list until the stored position is reached. With A, B present
    // and X stored at 1, Y at 2, the result is A, X, Y, B. During a notification all present ones
    // go first and so keep their positions.
    while (next != present.end() && (isNotifying() || std::ssize(m_observers) < position))
      m_observers.push_back(*next++);
    // The 0 is only a placeholder, which observersMove(0) marks as outdated. An observer that is
    // in the list already is skipped and keeps its place among the present ones.
    if (observer->impl().add(this, 0)) m_observers.push_back(observer);
  }
  m_observers.insert(m_observers.end(), next, present.end());
  observersMove(0);
}

bool EntityObservers::remove(IEntityObserver* observer) {
  const Writer lock(m_lock);
  // The position on the observer's record is used as an index below. If it were outdated, another
  // observer would be struck from the list.
  tellPositions();
  const int position = observer->impl().remove(this);
  if (position < 0) return false;
  m_pRecord.reset();
  m_observers[position] = nullptr;
  m_bAskedSinceLeft = false;
  // With ten positions, the sixth observer to leave triggers the cleanup, since 6 > 5. This
  // spreads the cost of moving the others over many removals.
  if (++m_nLeft > m_observers.size() / 2) closeGapsUnlessBackedUp();
  return true;
}

// A backup reads one position after the other, so the positions must not change meanwhile.
void EntityObservers::closeGapsUnlessBackedUp() const {
  if (!AutoSaveGate::isAnythingLent()) closeGaps();
}

void EntityObservers::closeGaps() const {
  if (m_nLeft == 0 || isNotifying()) return;
  // Observers before the first gap keep their positions. From A, gap, B, gap, C only B and C move,
  // so observersMove() gets 1.
  const auto firstGap = std::find(m_observers.begin(), m_observers.end(), nullptr) - m_observers.begin();
  std::erase(m_observers, nullptr);
  m_nLeft = 0;
  observersMove(firstGap);
}

void EntityObservers::observersMove(std::size_t from) const {
  m_pRecord.reset();
  m_nFirst = 0;
  // Keeps the lowest outdated position over several changes: 2 after calls with 4, 2 and 6. The
  // value `none` is the largest unsigned number, so any real position replaces it.
  m_nMoved = std::min(m_nMoved, static_cast<unsigned int>(from));
}

void EntityObservers::tellPositions() const {
  // When nothing is outdated, m_nMoved is `none` and the loop ends at once. The caller's writer
  // lock is needed even for a mere question, as m_nMoved changes here.
  for (; m_nMoved < m_observers.size(); ++m_nMoved)
    if (IEntityObserver* const observer = m_observers[m_nMoved])
      observer->impl().move(const_cast<EntityObservers*>(this), m_nMoved);
  m_nMoved = none;
}

int EntityObservers::placeOf(IEntityObserver* observer) const {
  tellPositions();
  const int position = observer->impl().position(const_cast<EntityObservers*>(this));
  // Normally the result leaves out gaps. It includes them during a notification, since an abort must put the observer
  // back into its own gap. It also includes them for a backup, which asks for one position after the other while more
  // gaps may arise. The backup's file needs only the order of the observers.
  if (position <= 0 || m_nLeft == 0 || isNotifying() || AutoSaveGate::isBackupThread()) return position;
  // In A, gap, B the observer B has index 2 with one gap before it, so the result is 1.
  return position - static_cast<int>(std::count(m_observers.begin(), m_observers.begin() + position, nullptr));
}

// ---- looks ----

bool EntityObservers::contains(IEntityObserver* observer) const {
  // Works without the list's lock and without tellPositions(), because only the existence of an
  // entry matters, not whether its position is up to date.
  return QV_CHECK(observer, L"Gaps are internal implementation and should not be checked.") &&
         observer->impl().position(const_cast<EntityObservers*>(this)) >= 0;
}

int EntityObservers::position(IEntityObserver* observer) const {
  const Writer lock(m_lock);
  // If many observers ask and leave in turn, closing each gap at once would take too long.
  if (std::exchange(m_bAskedSinceLeft, true)) closeGapsUnlessBackedUp();
  return placeOf(observer);
}

IEntityObserver* EntityObservers::observer(unsigned int index) const {
  const Reader lock(m_lock);
  // Null means either a gap or an index past the end. Callers that go through the positions must
  // skip it.
  return index < m_observers.size() ? m_observers[index] : nullptr;
}

IEntityObserver* EntityObservers::firstObserver() const {
  // A writer, since the search moves m_nFirst forward. Thus repeated calls don't pass the same
  // leading gaps again.
  const Writer lock(m_lock);
  while (m_nFirst < m_observers.size() && !m_observers[m_nFirst]) ++m_nFirst;
  return m_nFirst < m_observers.size() ? m_observers[m_nFirst] : nullptr;
}

unsigned int EntityObservers::observers() const {
  const Writer lock(m_lock);
  closeGapsUnlessBackedUp();
  return static_cast<unsigned int>(m_observers.size());
}

void EntityObservers::collectObservers(std::vector<IEntityObserver*>& observers) const {
  const Writer lock(m_lock);
  closeGapsUnlessBackedUp();
  // The copy can contain nulls when a notification or a backup has kept the gaps from being
  // closed.
  observers = m_observers;
}

// ---- notifying ----

void EntityObservers::notify(Handler handler, Entity* entity, DataChange::ETransact transact,
                             const DataChange::EChangeType& type, DataChange* details) {
  // Gaps are closed here, before the counter is raised, as this is no longer possible afterwards.
  const unsigned int count = observers();  // observers that subscribe from now on are told only of the next change
  // A counter instead of a flag, because an observer may cause another notification of the same
  // entity. The destructor lowers it also when an exception leaves notify().
  struct Counted {
    explicit Counted(std::atomic<int>& count) : count(count) { ++count; }
    ~Counted() { --count; }
    std::atomic<int>& count;
  } const counted(m_countNotifying);
  const EntityEvent event(entity, transact);
  const Delivery delivery(&event);
  for (unsigned int i = 0; i < count; ++i)
    if (IEntityObserver* const observer = this->observer(i))
      delivery.tell([&] { (observer->*handler)(StrongRef<Entity>(entity), transact, type, details); });
}

// Tells a single observer and doesn't raise m_countNotifying, so positions in a list may change
// during the call. A caller mustn't rely on them.
void EntityObservers::tellPreDeletion(IEntityObserver* observer, Entity* entity, DataChange::ETransact transact) {
  const EntityEvent event(entity, transact);
  const Delivery delivery(&event);
  catchAndAlert([&] { observer->onObservedEntityPreDeletion(entity, transact); });
}

void EntityObservers::notifyPreChange(Entity* entity, DataChange::ETransact transact,
                                      const DataChange::EChangeType& type, DataChange* details) {
  notify(&IEntityObserver::onObservedEntityPreChange, entity, transact, type, details);
}

void EntityObservers::notifyPostChange(Entity* entity, DataChange::ETransact transact,
                                       const DataChange::EChangeType& type, DataChange* details) {
  notify(&IEntityObserver::onObservedEntityPostChange, entity, transact, type, details);
}

// ---- undo, redo and abort ----

// Replaces the recorded observers by the given ones. All other observers keep their positions, if these are still free.
void EntityObservers::replace(Entity* entity, const std::vector<IEntityObserver*>& entityObservers) {
  std::vector<IEntityObserver*> former;
  collectObservers(former);
  if (former == entityObservers) return;
  std::vector<IEntityObserver*> now = entityObservers;
  std::size_t free = 0;
  for (std::size_t i = 0; i < former.size(); ++i) {
    if (Entity* const observing = recordedObserver(former[i], entity->segment())) {
      // Both records of the subscription go, even if the observer is among the given ones.
      // Otherwise Impl::add() below would refuse it.
      if (observing->m_pSubjects) observing->m_pSubjects->remove(entity);
      former[i]->impl().remove(this);
    } else if (former[i]) {
      // `free` never goes back, so these observers keep their order. If x was at 1 and the given
      // list is A, B, position 1 is taken and x goes to 2. If the given list is A, null, B, x
      // stays at 1.
      free = std::max(free, i);
      while (free < now.size() && now[free]) ++free;
      now.resize(std::max(now.size(), free + 1));
      now[free] = former[i];
    }
  }
  for (std::size_t i = 0; i < entityObservers.size(); ++i) {
    Entity* const observing = interfaceOf<Entity>(entityObservers[i]);
    if (!observing) continue;
    // Fails for an observer that is in the list already, for example one given twice. Its second
    // position becomes a gap.
    if (!QV_CHECK(entityObservers[i]->impl().add(this, 0))) {
      now[i] = nullptr;
      continue;
    }
    if (!observing->m_pSubjects) observing->m_pSubjects = new EntitySubjects(observing);
    observing->m_pSubjects->add(entity, static_cast<int>(i));
  }
  const Writer lock(m_lock);
  m_observers = std::move(now);
  observersMove(0);
  // Nulls in the given list that nobody has filled are gaps. They must be counted, since
  // closeGaps() returns at once when m_nLeft is 0.
  m_nLeft = static_cast<unsigned int>(std::count(m_observers.begin(), m_observers.end(), nullptr));
}

void EntityObservers::save(IWriteStreamBase* stream, const VisitorContext& context) const {
  QV_CHECK(context.isUndoRedoOrAbort());
  const Writer lock(m_lock);
  closeGapsUnlessBackedUp();
  if (m_observers.size() < longList) return saveObservers(stream, context);
  // add(), remove(), observersMove() and expect() discard the record, so an existing one can be
  // copied as it is.
  if (!m_pRecord) {
    m_pRecord = std::make_unique<RecordStream>();
    saveObservers(m_pRecord.get(), context);
  }
  stream->write(m_pRecord->bytes(), m_pRecord->length());
}

void EntityObservers::saveObservers(IWriteStreamBase* stream, const VisitorContext& context) const {
  const auto saveReference = [&](Segment* segment, uint64 id) {
    const PassiveRef<Entity> reference(segment, id);
    stream->write(true);
    PassiveRefMetaType::get()->save(&reference, stream, context);
  };
  // Each position gets an entry, if only a false, so that load() finds the observers at the same
  // indexes. For an entity A, another observer and one expected id, the stream holds 3, true with
  // A, false, true with the id.
  stream->write(static_cast<unsigned int>(m_observers.size() + m_expected.size()));
  for (IEntityObserver* const observer : m_observers) {
    if (const Entity* const observingEntity = recordedObserver(observer, context.segment()))
      saveReference(observingEntity->segment(), observingEntity->id());
    else
      stream->write(false);
  }
  for (const auto& [segment, id] : m_expected) saveReference(segment, id);
}

void EntityObservers::load(const IReadStreamBase* stream, Entity* entity, const VisitorContext& context) {
  QV_CHECK(context.isUndoRedoOrAbort());
  unsigned int count = 0;
  stream->read(count);
  std::vector<IEntityObserver*> observers;
  // save() has written the expected ids along with the others. Those that still can't be resolved
  // are collected anew below.
  m_expected.clear();
  for (unsigned int i = 0; i < count; ++i) {
    bool isEntity = false;
    // A failed read ends the loop, whatever the count says. The observers read until then are
    // still restored.
    if (!stream->read(isEntity)) break;
    PassiveRef<Entity> reference;
    if (isEntity) PassiveRefMetaType::get()->load(&reference, stream, context);
    Entity* const observingEntity = reference.getTarget();
    void* const p = observingEntity ? observingEntity->queryInterface(IEntityObserver::interfaceId()) : nullptr;
    if (isEntity && !observingEntity) m_expected.emplace_back(reference.getSegment(), reference.getEntityId());
    // Null is added as well, to keep the following observers at their recorded positions.
    observers.push_back(static_cast<IEntityObserver*>(p));
  }
  replace(entity, observers);
}

void EntityObservers::expect(const Entity* observer) {
  const Writer lock(m_lock);
  // The expected ids are part of the record, so it is outdated now.
  m_pRecord.reset();
  m_expected.emplace_back(observer->segment(), observer->id());
}

void EntityObservers::subscribeExpected(Entity* entity) {
  // The member is emptied first, so that ids which are still missing can be added to it again
  // while the old list is being read.
  for (const auto& [segment, id] : std::exchange(m_expected, {})) {
    // The segment may have been destroyed since the id was noted, so its pointer is checked before
    // it is used.
    Entity* const observer = SegmentImpl::isLiveSegment(segment) ? segment->impl()->_entity(id) : nullptr;
    if (observer)
      entity->subscribe(static_cast<IEntityObserver*>(observer->queryInterface(IEntityObserver::interfaceId())));
    else
      m_expected.emplace_back(segment, id);
  }
}
}
