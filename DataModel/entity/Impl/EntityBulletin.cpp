#include "DataModel/entity/Impl/EntityBulletin.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Transactions/Impl/TransactionImpl.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactor/DataModelTransactor.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/Impl/EntityTxnStream.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/ObjectPages.h"

#include <map>
#include <tbb/concurrent_vector.h>

namespace Qv {
static_assert(sizeof(EntityBulletin) <= 72);

namespace {
// Each set of kinds that has ever been recorded, once.
class RecordedTypes {
public:
  static RecordedTypes& get() {
    static auto& types = *new RecordedTypes;
    return types;
  }
  unsigned int number(const DataChange::EChangeType& type) {
    if (type == DataChange::eNone && !type.flag) return 0;
    if (type == DataChange::eAll && !type.flag) return 1;
    const ScopedSpinLock lock(m_mutex, 0, 0);
    const auto [known, isNew] = m_numbers.try_emplace({type, type.flag}, m_types.size());
    if (isNew) m_types.push_back(type);
    return known->second;
  }
  const DataChange::EChangeType& operator[](unsigned int number) const { return m_types[number]; }

private:
  // Grows without moving what others read.
  tbb::concurrent_vector<DataChange::EChangeType> m_types{DataChange::eNone, DataChange::eAll};
  std::map<std::pair<DataChange::EChangeType, bool>, unsigned int> m_numbers;
  tbb::spin_mutex m_mutex;
};

ObjectPages& pages() {
  static auto& pages = *new ObjectPages(sizeof(EntityBulletin));
  return pages;
}
}

void* EntityBulletin::operator new(std::size_t) { return pages().take(); }
void EntityBulletin::operator delete(void* bulletin) { pages().give(bulletin); }

EntityBulletin::EntityBulletin(ITransactor* pTransactor, Entity* pEntity, EAction action, Change::EChangeType kind,
                               const DataChange::EChangeType& type)
    : Bulletin(pTransactor, action, kind, pEntity->segment(), pEntity->id()),
      m_beforePosition(EntityTxnStream::noPosition),
      m_changeType(RecordedTypes::get().number(type)),
      m_afterPosition(EntityTxnStream::noPosition) {
  EntityTxnStream* const pTxnStream = entityTxnStream();
  if (!QV_CHECK(pTxnStream)) return;
  pTxnStream->addBulletin();
  if (action == eCreate) return;  // the entity isn't complete yet, and nothing was before
  postCreate(pEntity);
  m_beforePosition = pTxnStream->append(pEntity);
}

EntityBulletin::~EntityBulletin() {
  detach();
  EntityTxnStream* const pTxnStream = entityTxnStream();
  if (!pTxnStream) return;
  if (m_bRootNames) pTxnStream->forgetRootNames(this);
  pTxnStream->removeBulletin();
}

EntityTxnStream* EntityBulletin::entityTxnStream() const { return static_cast<EntityTxnStream*>(mgr()->txnState()); }

Entity* EntityBulletin::entity() const {
  return SegmentImpl::isLiveSegment(segment()) ? segment()->impl()->_entity(entityId()) : nullptr;
}

void EntityBulletin::detach() {
  if (!m_bAttached) return;
  m_bAttached = false;
  Entity* const pEntity = entity();
  if (pEntity && pEntity->bulletin() == this) pEntity->bulletin(nullptr);
}

const DataChange::EChangeType& EntityBulletin::changeType() const { return RecordedTypes::get()[m_changeType]; }

void EntityBulletin::addChangeType(const DataChange::EChangeType& type) {
  DataChange::EChangeType both = changeType();
  if (DataChange::test(both, type) && (both.flag || !type.flag)) return;
  DataChange::set(both, type);
  m_changeType = RecordedTypes::get().number(both);
}

void EntityBulletin::postCreate(const Entity* pEntity) {
  if (QV_CHECK(pEntity)) m_pMetaTypeId = pEntity->metaType()->identifier();
}

// ---- root names ----
// The pre hooks of a replay take away the names of all entities that it touches; only then do the post hooks give
// names.

void EntityBulletin::noteRootNames() {
  if (m_bRootNames || action() == eCreate) return;
  m_bRootNames = true;
  entityTxnStream()->rootNames(this).before = segment()->impl()->rootNames(entity());
}

void EntityBulletin::takeRootNames(bool remember) {
  if (!m_bRootNames && action() != eCreate) return;
  Entity* const pEntity = entity();
  if (!m_bRootNames && (!pEntity || !pEntity->hasRootNames())) return;
  std::vector<std::string> names = pEntity ? segment()->impl()->takeRootNames(pEntity) : std::vector<std::string>();
  if (!remember || (!m_bRootNames && names.empty())) return;
  m_bRootNames = true;
  entityTxnStream()->rootNames(this).after = std::move(names);
}

void EntityBulletin::giveRootNames(Entity* pEntity, std::vector<std::string> EntityTxnStream::RootNames::*names) {
  if (m_bRootNames) segment()->impl()->giveRootNames(pEntity, entityTxnStream()->rootNames(this).*names);
}

void EntityBulletin::takeOverRootNames(const EntityBulletin& other) {
  if (!other.m_bRootNames) return;
  m_bRootNames = true;
  entityTxnStream()->rootNames(this) = entityTxnStream()->rootNames(&other);
}

// ---- steps of a replay ----

Entity* EntityBulletin::entityOfReplay() const {
  if (Entity* const pEntity = entity()) return pEntity;
  return SegmentImpl::isLiveSegment(segment()) ? entityTxnStream()->makeLostEntity(segment(), entityId()) : nullptr;
}

// A deleted entity that the application still holds is revived; otherwise a new one is made with the old id.
void EntityBulletin::makeAgain() {
  StrongRef<Entity> rEntity = entity();
  if (rEntity) {
    rEntity->m_scheduledForDeletion = 0;
  } else if (auto* const pMetaType = dynamic_cast<EntityMetaType*>(MetaTypeMgr::get()->metaType(m_pMetaTypeId))) {
    rEntity = pMetaType->create(segment(), entityId());
  }
  if (rEntity) rEntity->owningTransactor()->registerEntity(rEntity);
}

void EntityBulletin::restore(Entity* pEntity, uint64 position) {
  const bool isKnown = position != EntityTxnStream::noPosition;
  if (QV_CHECK(isKnown)) entityTxnStream()->restore(pEntity, position);
}

void EntityBulletin::scheduleDeletion(Entity* pEntity) {
  if (!pEntity->isScheduledForDeletion()) pEntity->preDeletion(DataChange::eReplay);
}

void EntityBulletin::markChanged() {
  if (SegmentImpl::isLiveSegment(segment()))
    segment()->document()->impl()->dataModelTransactor()->markChanged(segment()->asset());
}

void EntityBulletin::revert() {
  if (!SegmentImpl::isLiveSegment(segment()) || action() == eZombie) return;
  segment()->impl()->beforeChange();
  const StrongRef<Entity> entity = entityOfReplay();
  if (!QV_CHECK(entity, "pEntity")) return;
  if (action() == eCreate) {
    scheduleDeletion(entity.target());
  } else {
    restore(entity.target(), m_beforePosition);
    giveRootNames(entity.target(), &EntityTxnStream::RootNames::before);
  }
  detach();
}

// ---- hooks of the transaction ----

void EntityBulletin::onPreCommit(Transaction*) {
  if (action() != eCreate && action() != eModify) return;
  if (const Entity* const pEntity = m_pMetaTypeId ? nullptr : entity()) postCreate(pEntity);
  detach();
}

void EntityBulletin::onPreAbort(Transaction*) {
  if (!SegmentImpl::isLiveSegment(segment())) return;
  takeRootNames(/*remember*/ false);
  if (action() == eDelete) makeAgain();
}

void EntityBulletin::onPostAbort(Transaction*) { revert(); }

void EntityBulletin::onPreUndo(Transaction*) {
  if (!SegmentImpl::isLiveSegment(segment()) || action() == eZombie) return;
  if (action() == eDelete) {
    makeAgain();
  } else if (Entity* const pEntity = entityOfReplay(); QV_CHECK(pEntity)) {
    if (!m_pMetaTypeId) postCreate(pEntity);
    m_afterPosition = entityTxnStream()->append(pEntity, m_afterPosition);
  }
  takeRootNames(/*remember*/ true);
}

void EntityBulletin::onPostUndo(Transaction*) {
  revert();
  markChanged();
}

// A modified entity may be missing: an earlier transaction had deleted it, and the application still held it when this
// one changed it. Then it is made again like a created one.
void EntityBulletin::onPreRedo(Transaction*) {
  if (!SegmentImpl::isLiveSegment(segment())) return;
  takeRootNames(/*remember*/ false);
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
  restore(entity.target(), m_afterPosition);
  giveRootNames(entity.target(), &EntityTxnStream::RootNames::after);
}

bool EntityBulletin::onHandleAssetDelete(Asset* pAsset) {
  if (segment() && (!SegmentImpl::isLiveSegment(segment()) || segment()->asset() == pAsset)) {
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
  Entity* const pEntity = entity();
  m_bPreChangeTold = pEntity != nullptr;
  if (pEntity) pEntity->preChange(replayFlags(), changeType(), nullptr);
}

void EntityBulletin::onPostNotifyChange(bool undoing) {
  Entity* const pEntity = action() == eZombie ? nullptr : entity();
  if (!pEntity) return;
  if (action() == eModify) {
    if (m_bPreChangeTold) pEntity->postChange(replayFlags(), changeType(), nullptr);
  } else if ((action() == eDelete) == undoing && !pEntity->isScheduledForDeletion()) {
    pEntity->postCreation(replayFlags());
  }
}

void EntityBulletin::onPostTransactNotifyChange(bool undoing) {
  Entity* const pEntity = action() == eZombie ? nullptr : entity();
  if (!pEntity) return;
  if (action() == eModify) {
    if (m_bPreChangeTold) pEntity->postTransactChange(replayFlags(), changeType(), nullptr);
  } else if ((action() == eDelete) == undoing && !pEntity->isScheduledForDeletion()) {
    pEntity->postTransactCreation(replayFlags());
  }
}

// ---- compression ----

bool EntityBulletin::onIsSameObject(Bulletin* pDestination) const {
  return QV_CHECK(pDestination) && pDestination->entityId() == entityId() && pDestination->segment() == segment();
}

bool EntityBulletin::onIsSameTypeChange(Bulletin* pDestination) const {
  return onIsSameObject(pDestination) && pDestination->action() == action();
}

// Creations and modifications absorb a later modification, a deletion an earlier one. What was before the first of them
// counts.
void EntityBulletin::onMergeBulletin(Bulletin* pOther) {
  if (!QV_CHECK(onIsSameObject(pOther) && pOther->action() == Bulletin::eModify)) return;
  auto& other = static_cast<EntityBulletin&>(*pOther);
  m_afterPosition = EntityTxnStream::noPosition;
  if (action() == eCreate) return;  // an undo leaves nothing of it
  if (action() == eModify) {
    addChangeType(other.changeType());
    if (!m_bRootNames) takeOverRootNames(other);
  } else if (QV_CHECK(action() == eDelete)) {
    m_beforePosition = other.m_beforePosition;
    takeOverRootNames(other);
  }
}

std::wstring EntityBulletin::onToString() const {
  static constexpr const wchar_t* names[] = {L"Created", L"Modify", L"Delete", L"Zombie"};
  return formatText(std::wstring(L"EntityBulletin action: %1%, EntityId: %2%, MetaTypeId: %3% address: %4%"),
                    action() <= eZombie ? names[action()] : L"Invalid value", entityId(),
                    m_pMetaTypeId ? m_pMetaTypeId->name() : std::string(), static_cast<const void*>(this));
}
}
