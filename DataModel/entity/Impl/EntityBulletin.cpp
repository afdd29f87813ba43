/*
 * Records one creation, modification or deletion of an entity in a transaction, and replays it on
 * abort, undo and redo. The bulletin holds only positions and flags, while the states and root
 * names lie in the EntityTxnStream of its manager. The hooks before a replay make missing entities
 * again, keep the state for a redo and take root names away. The hooks after it restore states,
 * give names back or schedule deletions. The notifying hooks then tell the entities. An entity
 * points to its bulletin until detach() cuts that link.
 */
#include "DataModel/entity/Impl/EntityBulletin.h"

#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Transactions/Impl/TransactionImpl.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactor/DataModelTransactor.h"
#include "DataModel/Transactor/Impl/RunningReplays.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/Impl/EntityTxnStream.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/ObjectPages.h"

#include <map>
#include <tbb/concurrent_vector.h>

namespace Qv {
static_assert(sizeof(EntityBulletin) <= 56);

namespace {
// Stores each combination of change kinds only once, and gives it a number.
class RecordedTypes {
public:
  static RecordedTypes& get() {
    static auto& types = *new RecordedTypes;
    return types;
  }
  unsigned int number(const DataChange::EChangeType& type) {
    // The numbers 0 and 1 are the positions of the two initial elements of m_types. They are
    // answered without the lock. The first other combination gets 2.
    if (type == DataChange::eNone && !type.flag) return 0;
    if (type == DataChange::eAll && !type.flag) return 1;
    const ScopedSpinLock lock(m_mutex);
    if (const auto known = m_numbers.find({type, type.flag}); known != m_numbers.end()) return known->second;
    // All numbers are in use, so the change gets the number for all kinds.
    if (m_types.size() == 1u << EntityBulletin::changeTypeBits) return 1;
    m_types.push_back(type);
    return m_numbers[{type, type.flag}] = static_cast<unsigned int>(m_types.size() - 1);
  }
  const DataChange::EChangeType& operator[](unsigned int number) const {
    // The number is nearly always 1, and reading the vector would be slow.
    return number == 1 ? DataChange::eAll : m_types[number];
  }

private:
  // This vector can grow while other threads read it.
  tbb::concurrent_vector<DataChange::EChangeType> m_types{DataChange::eNone, DataChange::eAll};
  // The flag is a part of the key, so the same kinds with and without it get different numbers.
  std::map<std::pair<DataChange::EChangeType, bool>, unsigned int> m_numbers;
  tbb::spin_mutex m_mutex;
};

ObjectPages& pages() {
  static auto& pages = *new ObjectPages(sizeof(EntityBulletin));
  return pages;
}
}

// Takes the memory from pages whose slots have exactly the size of this class, so a derived class
// with more members wouldn't fit.
void* EntityBulletin::operator new(std::size_t) { return pages().take(); }
void EntityBulletin::operator delete(void* bulletin) { pages().give(bulletin); }

EntityBulletin::EntityBulletin(ITransactor* transactor, Entity* entity, EAction action, Change::EChangeType kind,
                               const DataChange::EChangeType& type)
    : Bulletin(transactor, action, kind, entity->segment(), entity->id()),
      m_beforePosition(action == eCreate ? EntityTxnStream::statesOfAll() : EntityTxnStream::noPosition),
      m_changeType(RecordedTypes::get().number(type)),
      m_afterPosition(EntityTxnStream::noPosition) {
  EntityTxnStream* const txnStream = entityTxnStream();
  if (!QV_CHECK(txnStream, "pTxnStream")) return;
  // Counted for a creation too, as the destructor calls removeBulletin() for every action.
  txnStream->addBulletin();
  if (action == eCreate) return;  // the entity isn't complete yet, and there is no earlier state
  postCreate(entity);
  // The bulletin has to be made before the entity is changed, since the present state is kept as
  // the one to which an undo returns.
  m_beforePosition = txnStream->append(entity);
  // A deletion can't be refused, so there is only an alert.
  if (action == eDelete && m_beforePosition == EntityTxnStream::noPosition)
    QV_ALERT("The state of a deleted entity could not be kept: no undo brings it back whole.");
}

EntityBulletin::~EntityBulletin() {
  detach();
  EntityTxnStream* const txnStream = entityTxnStream();
  if (!txnStream) return;
  // The names are stored under the address of this bulletin. Left behind, they could be found by a
  // later bulletin at the same address.
  if (m_bRootNames) txnStream->forgetRootNames(this);
  txnStream->removeBulletin();
}

EntityTxnStream* EntityBulletin::entityTxnStream() const { return static_cast<EntityTxnStream*>(mgr()->txnState()); }

Entity* EntityBulletin::entity() const {
  // The segment may be gone, so it is tested before it is used. The result is null then, and also
  // when the segment has no such entity.
  return SegmentImpl::isLiveSegment(segment()) ? segment()->impl()->_entity(entityId()) : nullptr;
}

void EntityBulletin::detach() {
  if (!m_bAttached) return;
  m_bAttached = false;
  Entity* const current = entity();
  // The entity may have got a newer bulletin, whose link must stay.
  if (current && current->bulletin() == this) current->bulletin(nullptr);
}

const DataChange::EChangeType& EntityBulletin::changeType() const { return RecordedTypes::get()[m_changeType]; }

void EntityBulletin::addChangeType(const DataChange::EChangeType& type) {
  DataChange::EChangeType both = changeType();
  // Nothing to do if the kinds are known already, unless the new type brings the flag for the
  // first time.
  if (DataChange::test(both, type) && (both.flag || !type.flag)) return;
  DataChange::set(both, type);
  m_changeType = RecordedTypes::get().number(both);
}

void EntityBulletin::postCreate(const Entity* entity) {
  if (QV_CHECK(entity, "pEntity")) m_metaType = entity->metaType()->identifierNumber();
}

const UniqueString* EntityBulletin::metaTypeId() const { return EntityMetaType::identifierWithNumber(m_metaType); }

// ---- root names ----
// In the first half of a replay, all affected entities lose their root names. Only then do entities get names, so no
// name is given twice.

void EntityBulletin::noteRootNames() {
  // Only the first call records, so the names before the first change are kept. A created entity
  // had none before.
  if (m_bRootNames || action() == eCreate) return;
  std::vector<std::string> names = segment()->impl()->rootNames(entity());
  entityTxnStream()->rootNames(this).before = std::move(names);
  m_bRootNames = true;
}

void EntityBulletin::takeRootNames(bool remember) {
  if (!m_bRootNames && action() != eCreate) return;
  Entity* const current = entity();
  // noteRootNames() skips creations, so a created entity has to be asked whether it has got names
  // since.
  if (!m_bRootNames && (!current || !current->hasRootNames())) return;
  std::vector<std::string> names = current ? segment()->impl()->takeRootNames(current) : std::vector<std::string>();
  // An empty list is remembered too if names were noted earlier: the change may have removed them,
  // and a redo must do so again.
  if (!remember || (!m_bRootNames && names.empty())) return;
  m_bRootNames = true;
  entityTxnStream()->rootNames(this).after = std::move(names);
}

void EntityBulletin::giveRootNames(Entity* entity, std::vector<std::string> EntityTxnStream::RootNames::*names) {
  if (m_bRootNames) segment()->impl()->giveRootNames(entity, entityTxnStream()->rootNames(this).*names);
}

void EntityBulletin::takeOverRootNames(const EntityBulletin& other) {
  if (!other.m_bRootNames) return;
  m_bRootNames = true;
  entityTxnStream()->rootNames(this) = entityTxnStream()->rootNames(&other);
}

// ---- steps of a replay ----

Entity* EntityBulletin::entityOfReplay() const {
  // If the segment has no such entity, the stream may supply a substitute. Null is left for a
  // segment that is gone or when the stream has none.
  if (Entity* const current = entity()) return current;
  return SegmentImpl::isLiveSegment(segment()) ? entityTxnStream()->makeLostEntity(segment(), entityId()) : nullptr;
}

// Makes a missing entity again. If the application still holds the deleted entity, that entity is revived. Otherwise a
// new entity gets the old id.
void EntityBulletin::makeAgain() {
  StrongRef<Entity> held = entity();
  if (held) {
    // A revived entity must lose the mark of its deletion, or scheduleDeletion() would skip it in
    // a later replay.
    held->m_making.store(Entity::EMaking::eAgain, std::memory_order_release);
    held->m_scheduledForDeletion = 0;
  } else if (auto* const metaType = dynamic_cast<EntityMetaType*>(MetaTypeMgr::get()->metaType(metaTypeId()))) {
    held = metaType->create(segment(), entityId());
    // From here on the segment has a real entity with this id, so the stream needn't keep a
    // substitute.
    entityTxnStream()->forgetLostEntity(segment(), entityId());
  }
  // Nothing else may refer to the entity yet, so it is held while the replay runs.
  if (held) DataModelTransactor::RunningReplays::hold(held);
}

void EntityBulletin::restore(Entity* entity, uint64 position) {
  const bool isKnown = position != EntityTxnStream::noPosition;
  if (QV_CHECK(isKnown)) entityTxnStream()->restore(entity, position);
}

void EntityBulletin::scheduleDeletion(Entity* entity) {
  if (!entity->isScheduledForDeletion()) entity->preDeletion(DataChange::eReplay);
}

void EntityBulletin::markChanged() {
  if (SegmentImpl::isLiveSegment(segment()))
    static_cast<DataModelTransactor*>(itransactor())->markChanged(segment()->asset());
}

void EntityBulletin::revert() {
  markChanged();
  if (!SegmentImpl::isLiveSegment(segment()) || action() == eZombie) return;
  // Announced before any entity of the segment is touched.
  segment()->impl()->beforeChange();
  const StrongRef<Entity> entity = entityOfReplay();
  if (!QV_CHECK(entity, "pEntity")) return;
  if (action() == eCreate) {
    // An undone creation needs no state. The entity is only scheduled for deletion, so it can
    // still be held by others.
    scheduleDeletion(entity.target());
  } else {
    restore(entity.target(), m_beforePosition);
    // By now the hooks before the replay have taken the names from all affected entities, so this
    // name is free.
    giveRootNames(entity.target(), &EntityTxnStream::RootNames::before);
  }
  detach();
}

// ---- hooks of the transaction ----

void EntityBulletin::onPreCommit(Transaction*) {
  if (action() != eCreate && action() != eModify) return;
  // The constructor couldn't record the class of a created entity, as that was still incomplete.
  // It is needed to make the entity again in a redo.
  if (const Entity* const current = m_metaType ? nullptr : entity()) postCreate(current);
  // After the commit, the entity must not point to this bulletin as its current one.
  detach();
}

void EntityBulletin::onPreAbort(Transaction*) {
  if (!SegmentImpl::isLiveSegment(segment())) return;
  // An aborted transaction can't be redone, so its names are dropped.
  takeRootNames(/*remember*/ false);
  if (action() == eDelete) makeAgain();
}

void EntityBulletin::onPostAbort(Transaction*) { revert(); }

void EntityBulletin::onPreUndo(Transaction* transaction) {
  if (!SegmentImpl::isLiveSegment(segment()) || action() == eZombie) return;
  if (action() == eDelete) {
    makeAgain();
  } else if (Entity* const entity = entityOfReplay(); QV_CHECK(entity, "pEntity")) {
    if (!m_metaType) postCreate(entity);
    // The state for a redo is taken only now, because an undo is the first step that needs it. The
    // earlier position is passed along for the case of a repeated undo.
    m_afterPosition = entityTxnStream()->append(entity, m_afterPosition);
    // Without this state a redo would restore nothing, so the whole transaction can't be redone.
    if (m_afterPosition == EntityTxnStream::noPosition) transaction->impl()->forbidRedo();
  }
  // Comes after makeAgain(), so that a revived entity is found and loses its names too.
  takeRootNames(/*remember*/ true);
}

void EntityBulletin::onPostUndo(Transaction*) { revert(); }

// Even a modified entity may be missing: an earlier transaction had deleted it, but the application still held it when
// this transaction changed it. Then it is made again, like a created entity.
void EntityBulletin::onPreRedo(Transaction*) {
  if (!SegmentImpl::isLiveSegment(segment())) return;
  takeRootNames(/*remember*/ false);
  // Here the entity only comes into being. Its state and names follow in onPostRedo(), when all
  // entities of the transaction exist.
  if (action() == eCreate || (action() == eModify && !entityOfReplay())) makeAgain();
}

void EntityBulletin::onPostRedo(Transaction*) {
  markChanged();
  if (!SegmentImpl::isLiveSegment(segment()) || action() == eZombie) return;
  const StrongRef<Entity> entity = entityOfReplay();
  if (action() == eDelete) {
    if (entity) scheduleDeletion(entity.target());
    return;
  }
  if (!QV_CHECK(entity, "pEntity")) return;
  // For a creation too: the new object gets the state that onPreUndo() kept.
  restore(entity.target(), m_afterPosition);
  giveRootNames(entity.target(), &EntityTxnStream::RootNames::after);
}

bool EntityBulletin::onHandleAssetDelete(Asset* asset) {
  if (segment() && (!SegmentImpl::isLiveSegment(segment()) || segment()->asset() == asset)) {
    // Has to come before forgetSegment(), because detach() finds the entity through the segment.
    detach();
    forgetSegment();
  }
  return true;
}

// ---- notifications ----

DataChange::ETransact EntityBulletin::replayFlags() const {
  DataChange::ETransact transact = DataChange::eReplay;
  if (transaction()->isPreviewOrPreviewDescendant()) DataChange::set(transact, DataChange::ePreview);
  if (transaction()->impl()->isAbortingForRestart()) DataChange::set(transact, DataChange::eAbortForRestart);
  return transact;
}

void EntityBulletin::onPreNotifyChange(bool) {
  if (action() != eModify) return;
  Entity* const current = entity();
  // Remembered so that the later notifications come only in pairs with this one. An entity that
  // appears in between gets none.
  m_bPreChangeTold = current != nullptr;
  if (current) current->preChange(replayFlags(), changeType(), nullptr);
}

// An entity comes into being when a deletion is undone (true == true) or a creation is redone
// (false == false). In the two other cases it goes away, and nothing is told here.
void EntityBulletin::onPostNotifyChange(bool undoing) {
  Entity* const current = action() == eZombie ? nullptr : entity();
  if (!current) return;
  if (action() == eModify) {
    if (m_bPreChangeTold) current->postChange(replayFlags(), changeType(), nullptr);
  } else if ((action() == eDelete) == undoing && !current->isScheduledForDeletion()) {
    current->postCreation(replayFlags());
  }
}

// The same choice as in onPostNotifyChange(), for the handlers that run after the whole
// transaction.
void EntityBulletin::onPostTransactNotifyChange(bool undoing) {
  Entity* const current = action() == eZombie ? nullptr : entity();
  if (!current) return;
  if (action() == eModify) {
    if (m_bPreChangeTold) current->postTransactChange(replayFlags(), changeType(), nullptr);
  } else if ((action() == eDelete) == undoing && !current->isScheduledForDeletion()) {
    current->postTransactCreation(replayFlags());
  }
}

// ---- compression ----

bool EntityBulletin::onIsSameObject(Bulletin* destination) const {
  return QV_CHECK(destination, "pDestination") && destination->entityId() == entityId() &&
         destination->segment() == segment();
}

bool EntityBulletin::onIsSameTypeChange(Bulletin* destination) const {
  return onIsSameObject(destination) && destination->action() == action();
}

// Merges the bulletin of a later modification into this one. The state before the first of all changes is kept. A
// deletion takes over a modification that came before it.
void EntityBulletin::onMergeBulletin(Bulletin* later) {
  if (!QV_CHECK(onIsSameObject(later) && later->action() == Bulletin::eModify)) return;
  auto& other = static_cast<EntityBulletin&>(*later);
  // The kept state no longer matches the merged change. The next undo takes a new one.
  m_afterPosition = EntityTxnStream::noPosition;
  if (action() == eCreate) return;  // an undo removes the entity, so no earlier state is needed
  if (action() == eModify) {
    addChangeType(other.changeType());
    // Names noted here are older than those of the later bulletin, so they win.
    if (!m_bRootNames) takeOverRootNames(other);
  } else if (QV_CHECK(action() == eDelete)) {
    // Here the other modification is the earlier one, so its state is the one before both. Undoing
    // the deletion then also undoes the modification.
    m_beforePosition = other.m_beforePosition;
    takeOverRootNames(other);
  }
}

std::wstring EntityBulletin::onToString() const {
  // Indexed by the action, so the order must follow the values of EAction.
  static constexpr const wchar_t* names[] = {L"Created", L"Modify", L"Delete", L"Zombie"};
  return formatText(std::wstring(L"EntityBulletin action: %1%, EntityId: %2%, MetaTypeId: %3% address: %4%"),
                    action() <= eZombie ? names[action()] : L"Invalid value", entityId(),
                    m_metaType ? metaTypeId()->name() : std::string(), static_cast<const void*>(this));
}
}
