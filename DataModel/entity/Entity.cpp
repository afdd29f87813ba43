#include "DataModel/entity/Entity.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Refs/LockedStrongRef.h"
#include "DataModel/Refs/LockingPassiveRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Selection/LogicalSelection.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactor/DataModelTransactor.h"
#include "DataModel/Transactor/Impl/RunningReplays.h"
#include "DataModel/entity/EntityChange.h"
#include "DataModel/entity/EntityEvents.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/Impl/EntityBulletin.h"
#include "DataModel/entity/Impl/EntityObservers.h"
#include "DataModel/entity/Impl/EntityRare.h"
#include "DataModel/entity/Impl/EntitySubjects.h"
#include "DataModel/entity/Impl/EntityTxnStream.h"
#include "DataModel/entity/NameValueMap.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/ThreadLocal.h"
#include "Platform/Events/Tasks.h"
#include "Platform/Objects/InterfaceOf.h"

#include <cstdlib>
#include <memory>

namespace Qv {
QV_IMPLEMENT_INTERFACE(Entity, "Qv::Entity", RefCounted)
constinit SharedCount Entity::s_nObjectCount;

namespace {
constexpr std::uint32_t liveDeletion = ~0u;  // marks a deletion that happens outside of a replay

uint64 takeNewId(SegmentImpl& segment) {
  segment.beforeChange();
  return segment._getAndIncrementNextAvailableId();
}

// Exists while a hook of the entity's class runs. Meanwhile the entity's asset and document can't be closed, as during
// an event about the entity.
class HookScope {
public:
  explicit HookScope(const Entity* entity, DataChange::ETransact transact)
      : m_event(entity, transact), m_delivery(&m_event, Delivery::Hook()) {}

private:
  const EntityEvent m_event;
  const Delivery m_delivery;
};

// Adds the preview flag when the change is made inside a preview transaction.
DataChange::ETransact withPreview(DataChange::ETransact transact, const TransactionMgr* manager) {
  const Transaction* const transaction = manager ? manager->currentTransaction() : nullptr;
  if (transaction && transaction->isPreviewOrPreviewDescendant()) DataChange::set(transact, DataChange::ePreview);
  return transact;
}
}

// ---- construction and destruction ----

Entity::Entity(Segment* segment, uint64 id, bool isNew)
    : m_id(id), m_pSegment(segment), m_making(isNew ? EMaking::eNew : EMaking::eDone) {
  if (isNew) {
    segment->impl()->_add(this);
    return;
  }
  if (isTransacting() && isDoingUndoRedoOrAbort()) m_making = EMaking::eAgain;
  beforeChange();
  segment->impl()->_addAndResetHighestId(this);
}

// The creation is recorded here, after the delegated constructor has finished. So if there is no memory for the record,
// the destructor runs and removes the entity from its segment.
Entity::Entity(Segment* segment) : Entity(segment, takeNewId(*segment->impl()), /*isNew*/ true) {
  makeBulletin(Bulletin::eCreate);
}

Entity::Entity(Segment* segment, uint64 id) : Entity(segment, id, /*isNew*/ false) { makeBulletin(Bulletin::eCreate); }

Entity::Entity(DummyInternalClass) : m_id(0), m_pSegment(nullptr) {
  QV_ALERT("The marker constructor makes no entities");
  std::abort();
}

Entity::~Entity() {
  dropObservers();
  delete m_pRare;
  if (m_bDestroying || !QV_CHECK(m_pSegment && (m_pSegment->document() || m_pSegment->isStandalone()))) return;
  // A constructor has thrown, so the creation is recorded as void.
  if (m_pBulletin) m_pBulletin->action(Bulletin::eZombie);
  m_pSegment->impl()->_remove(this);
}

// Deletes the records of subscriptions. Both are empty, since the pre-deletion has ended the subscriptions.
void Entity::dropObservers() {
  if (m_pSubscribedObservers) {
    QV_CHECK(m_pSubscribedObservers->isEmpty(), "m_pSubscribedObservers->observers() == 0");
    delete std::exchange(m_pSubscribedObservers, nullptr);
  }
  if (m_pSubjects) {
    if (isHasEntitySubjects()) QV_ALERT("false == isHasEntitySubjects()");
    delete std::exchange(m_pSubjects, nullptr);
  }
}

void Entity::nullSegment() {
  if (m_bSelected) LogicalSelection::retireAll(this);
  QV_CHECK(m_pSegment->impl()->isClosing());
  QV_CHECK(metaType()->identifier() &&
           metaType()->identifier()->name() != _DNGH("7A424A2A-352D-4091-B1F7-247794F5F001"));
  dropObservers();
  m_pSegment = nullptr;
}

// ---- identity and state ----

Asset* Entity::asset() const { return m_pSegment ? m_pSegment->asset() : nullptr; }

DataModelTransactor* Entity::owningTransactor() const {
  const Asset* const owningAsset = asset();
  const Document* const document = owningAsset ? owningAsset->document() : nullptr;
  return document ? document->impl()->dataModelTransactor() : nullptr;
}

TransactionMgr* Entity::transactionMgr() const {
  const Asset* const owningAsset = asset();
  const Document* const document = owningAsset ? owningAsset->document() : nullptr;
  return document ? document->transactionMgr() : nullptr;
}

bool Entity::isTransacting() const { return m_pSegment && m_pSegment->impl()->isTransacting(); }

bool Entity::isDoingUndoRedoOrAbort() const {
  const TransactionMgr* const manager = transactionMgr();
  return manager && manager->isDoingUndoRedoOrAbort();
}

std::pair<bool, std::string> Entity::isRoot() const {
  if (!m_pSegment || !m_bRoot) return {};
  const std::vector<std::string> names = m_pSegment->impl()->rootNames(this);
  return names.empty() ? std::pair(false, std::string()) : std::pair(true, names.front());
}

MemberSet* Entity::outerMemberSet() const {
  return metaType()->memberSet(m_bMigrating ? version() : NOT_MIGRATING_VERSION);
}

// Removes the entity from the segment and frees its id, before the destructor has finished. Meanwhile an undo may make
// the entity again: the entities that it owns are destroyed, too, and a receiver of their events may call an undo.
void Entity::setDestroying() {
  if (AutoSaveGate::isAnythingLent()) beforeChange();  // a receiver may have allowed a backup to begin
  QV_CHECK(!m_bDestroying);
  m_bDestroying = true;
  m_pSegment->impl()->_remove(this);
}

void Entity::setScheduledForDeletion() {
  QV_CHECK(!m_scheduledForDeletion, "!m_bScheduledForDeletion");
  m_scheduledForDeletion = isDoingUndoRedoOrAbort() ? owningTransactor()->replay() : liveDeletion;
  DataModelTransactor::RunningReplays::noteScheduled(this);
}

void Entity::addinMissing(bool missing) {
  m_bAddinMissing = missing;
  if (Asset* const owningAsset = asset()) owningAsset->impl()->isAddInMissing(true);
}

std::wstring Entity::toString() {
  const std::wstring text = onToString();
  return text.empty() ? Entity::onToString() : text;
}

std::wstring Entity::onToString() {
  std::wstring text = formatText(std::wstring(L"Entity type %1% id: %2% %3%"), metaType()->name(), m_id,
                                 m_pSegment ? L"" : L"Leaked after segment close");
  // An entity without subjects gives the same text, whether it has an empty record or none.
  if (isHasEntitySubjects()) text += m_pSubjects->toString();
  if (m_pSubscribedObservers) text += m_pSubscribedObservers->toString();
  return text;
}

bool Entity::onIsValid(Status& status) const {
  if (!SegmentImpl::isLiveSegment(m_pSegment)) {
    status.addError(L"Invalid Entity: Segment is invalid");
    return false;
  }
  const uint64 highestId = m_pSegment->getHighestId();
  if (m_id > highestId) {
    status.addError(formatText(std::wstring(L"Invalid Entity: Segment %1%'s highest id is %2%, but entity id is %3%."),
                               m_pSegment->userName(), highestId, m_id));
    return false;
  }
  return !m_pBulletin || !m_pBulletin->toString().empty();
}

// ---- defaults of the other hooks ----

void* Entity::queryMTInterface(const MetaType* type) { return type == metaType() ? this : nullptr; }
std::uint64_t Entity::onSizeInBytes() const { return metaType()->sizeInBytes(); }
void Entity::onPostMigrate() {}
void Entity::doInitializeMigrationHelpers() {}
void Entity::doUninitializeMigrationHelpers() {}
std::uint32_t Entity::version() const { return NOT_MIGRATING_VERSION; }
void Entity::onPostCreation(DataChange::ETransact) {}
void Entity::onPostTransactChange(DataChange::ETransact, const DataChange::EChangeType&, DataChange*) {}
void Entity::onPostTransactCreation(DataChange::ETransact) {}
void Entity::onPreDeletion(DataChange::ETransact) {
  if (NameValueMap* const map = nameValuePair()) map->clear();
}
bool Entity::onFinalizeInitialization() {
  QV_CHECK(false);
  return true;
}

// ---- creation and changes ----

void Entity::beforeChange() const {
  if (m_pSegment) m_pSegment->impl()->beforeChange();
}

// Records the entity in the running transaction. Loads are not recorded: they may run on several threads, and no undo
// may take them back.
EntityBulletin* Entity::makeBulletin(int action, const DataChange::EChangeType& type) {
  if (!isTransacting() || isDoingUndoRedoOrAbort() || m_pSegment->isBulkLoading()) return m_pBulletin;
  return m_pBulletin = new EntityBulletin(owningTransactor(), this, static_cast<Bulletin::EAction>(action),
                                          Change::eIdentified, type);
}

void Entity::transactChange(const DataChange::EChangeType& type) {
  beforeChange();
  if (m_pBulletin)
    m_pBulletin->addChangeType(type);
  else
    makeBulletin(Bulletin::eModify, type);
}

void Entity::transactNewChange(const DataChange::EChangeType& type) {
  if (isDoingUndoRedoOrAbort()) return;
  transactChange(type);
  if (!m_pBulletin || m_pBulletin->canRevert()) return;
  m_pBulletin->destroy(/*detach*/ true);
  throw Exception(L"This cannot be changed, because its present state could not be kept for an undo.");
}

void Entity::clearCreating() {
  m_making.store(EMaking::eDone, std::memory_order_release);
  m_pSegment->impl()->noteComplete(this);
}

void Entity::postCreation(DataChange::ETransact transact) {
  clearCreating();
  m_scheduledForDeletion.store(0, std::memory_order_relaxed);
  transact = withPreview(transact, transactionMgr());
  {
    const HookScope hook(this, transact);
    onPostCreation(transact);
  }
  firePostCreation(transact);
}

void Entity::firePostCreation(DataChange::ETransact transact) {
  EntityEventSource& source = m_pSegment->impl()->entityEventSource();
  if (!source.hasSubscriptions()) return;
  EntityEvent event(this, transact);
  source.firePostCreate(&event);
}

// Observers are not told during a load. Its hooks may change entities on several threads at once, and one observer may
// watch many of them.
bool Entity::isHeardByObservers() const { return m_pSubscribedObservers && !m_pSegment->impl()->segmentDataLoader(); }

void Entity::preChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details) {
  const HookScope hook(this, transact);
  onPreChange(transact, type, details);
}

void Entity::onPreChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details) {
  if (DataChange::test(transact, DataChange::eTransacted)) transactNewChange(type);
  if (EntityEventSource& source = m_pSegment->impl()->entityEventSource(); source.hasSubscriptions()) {
    EntityChangeEvent event(StrongRef<Entity>(this), transact, type, details);
    source.firePreChange(&event);
  }
  IIdleHandler::tick();
  if (isHeardByObservers()) m_pSubscribedObservers->notifyPreChange(this, transact, type, details);
}

void Entity::postChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details) {
  {
    const HookScope hook(this, transact);
    onPostChange(transact, type, details);
  }
  IIdleHandler::tick();
}

void Entity::onPostChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details) {
  if (EntityEventSource& source = m_pSegment->impl()->entityEventSource(); source.hasSubscriptions()) {
    EntityChangeEvent event(StrongRef<Entity>(this), transact, type, details);
    const Irrevocable irrevocable;
    source.firePostChange(&event);
  }
  if (!isHeardByObservers()) return;
  const Irrevocable irrevocable;
  m_pSubscribedObservers->notifyPostChange(this, transact, type, details);
}

void Entity::postTransactChange(DataChange::ETransact transact, const DataChange::EChangeType& type,
                                DataChange* details) {
  const HookScope hook(this, transact);
  onPostTransactChange(transact, type, details);
}

void Entity::postTransactCreation(DataChange::ETransact transact) {
  const HookScope hook(this, transact);
  onPostTransactCreation(transact);
}

// ---- deletion ----

namespace {
// The destructor of an entity destroys the entities that it owns. `ending` counts these nested destructors on this
// thread. Beyond the limit, entities wait, so that a long chain of owners doesn't use up the stack.
constexpr unsigned int maxEnding = 100;
QV_HOT_THREAD_LOCAL unsigned int ending = 0;
QV_HOT_THREAD_LOCAL std::vector<Entity*>* waitingForEnd = nullptr;
}

// During a replay, an entity must be kept, since a state that is read later may name it. When its asset is closing,
// only a replay of its own document can still do that.
bool Entity::canDelete() const {
  if (!DataModelTransactor::RunningReplays::any() || !asset()) return true;
  return asset()->impl()->isClosing() && !isDoingUndoRedoOrAbort();
}

// The last reference may have been in another document, whose thread doesn't own this entity's document.
bool Entity::isWithOtherThread() const {
  const Asset* const owningAsset = asset();
  return owningAsset && Occupation::isWithOtherThread(owningAsset->document());
}

// Called when the last reference is gone. The reference count is 1 meanwhile. So hooks can take and release references
// without calling this again.
void Entity::destroy() {
  const auto end = [](Entity* entity) {
    entity->beforeChange();
    ++ending;
    if (!entity->m_pSegment) {
      if (entity->m_bSelected) LogicalSelection::retireAll(entity);
      delete entity;
    } else if (const bool isLeft = entity->isWithOtherThread(); !isLeft && entity->canDelete()) {
      entity->transactDelete();
    } else {
      const StrongRef<Entity> self(entity);
      entity->rawDecRef();
      isLeft ? LockedStrongRefBase::leave(self) : DataModelTransactor::RunningReplays::hold(self);
    }
    --ending;
  };
  if (ending == maxEnding) {
    if (!waitingForEnd) waitingForEnd = new std::vector<Entity*>;
    return waitingForEnd->push_back(this);
  }
  // If entities that this entity owns are destroyed now, the cause is a change in this document.
  const TransactionMgr* const history = EntityChange::s_history;
  if (!history) EntityChange::s_history = transactionMgr();
  end(this);
  if (ending == 0 && waitingForEnd) {
    const std::unique_ptr<std::vector<Entity*>> waiting(waitingForEnd);
    while (!waiting->empty()) {
      Entity* const entity = waiting->back();
      waiting->pop_back();
      if (entity->unique())
        end(entity);
      else
        entity->rawDecRef();  // somebody has found the entity by its id meanwhile, and uses it again
    }
    waitingForEnd = nullptr;
  }
  EntityChange::s_history = history;
}

void Entity::transactDelete() {
  TransactionMgr* const manager = transactionMgr();
  EntityBulletin* const formerBulletin = m_pBulletin;
  const Bulletin::EAction formerAction = m_pBulletin ? m_pBulletin->action() : Bulletin::eModify;
  const bool isRecorded = isTransacting(), isReplaying = manager && manager->isDoingUndoRedoOrAbort();
  auto* const stream = static_cast<EntityTxnStream*>(manager ? manager->txnState() : nullptr);
  const bool isLost = isRecorded && stream && stream->isLostWithOwner(this);
  if (isLost) {
    if (m_pBulletin) m_pBulletin->postCreate(this);
    stream->keepLostEntity(this);
  } else if (isRecorded && !isReplaying) {
    if (!m_pBulletin)
      makeBulletin(Bulletin::eDelete);
    else if (formerAction == Bulletin::eCreate)
      m_pBulletin->action(Bulletin::eZombie);
    else if (QV_CHECK(formerAction == Bulletin::eModify))
      m_pBulletin->action(Bulletin::eDelete);
    if (m_pBulletin) m_pBulletin->postCreate(this);
  }
  const DataChange::ETransact transact = isRecorded && isReplaying ? DataChange::eReplay : DataChange::eTransacted;
  if (isScheduledForDeletion())
    endSubscriptions(transact);  // somebody may have held the entity since, and made new subscriptions
  else
    preDeletion(transact);
  if (m_bSelected) LogicalSelection::retireAll(this);

  // If a hook has kept a reference, the entity lives on. destroy() is called again when that reference is released.
  if (!QV_CHECK(unique())) {
    if (isLost) stream->forgetLostEntity(m_pSegment, m_id);
    if (m_pBulletin && !isReplaying) m_pBulletin->action(formerBulletin ? formerAction : Bulletin::eModify);
    m_scheduledForDeletion = 0;
    rawDecRef();
    return;
  }
  setDestroying();
  delete this;
}

void Entity::preDeletion(DataChange::ETransact transact) {
  setScheduledForDeletion();
  transact = withPreview(transact, transactionMgr());
  if (m_bSelected) {
    const bool isPreviewTakenBack =
        DataChange::test(transact, DataChange::ePreview) && DataChange::test(transact, DataChange::eReplay);
    LogicalSelection::invalidate(this, /*dontAllowRevalidate*/ isPreviewTakenBack);
  }
  LockingPassiveRefBase::tellPreDeletion(this, transact);
  firePreDeletion(transact);
  const Asset* const owningAsset = asset();
  const HookScope hook(this, transact);
  if (!owningAsset || !owningAsset->isLeaked())
    catchAndAlert([&] { onPreDeletion(transact); });
  else if (NameValueMap* const map = nameValuePair())
    map->clear();
}

void Entity::firePreDeletion(DataChange::ETransact transact) {
  const Asset* const owningAsset = asset();
  const bool isLeaked = owningAsset && owningAsset->isLeaked();
  if (EntityEventSource& source = m_pSegment->impl()->entityEventSource(); !isLeaked && source.hasSubscriptions()) {
    const Irrevocable irrevocable;
    EntityEvent event(this, transact);
    source.firePreDelete(&event);
  }
  endSubscriptions(transact);
}

void Entity::endSubscriptions(DataChange::ETransact transact) {
  const Asset* const owningAsset = asset();
  const bool isLeaked = owningAsset && owningAsset->isLeaked();
  // Observers may subscribe other observers here. So each round looks for the first observer again.
  while (m_pSubscribedObservers) {
    IEntityObserver* const observer = m_pSubscribedObservers->firstObserver();
    if (!observer) break;
    Entity* const entity = interfaceOf<Entity>(observer);
    if (entity && entity->m_pSubjects && EntitySubjects::belongsToObserver(entity, m_pSegment))
      entity->m_pSubjects->subjectEnds(this);
    else
      unsubscribe(observer);
    if (!isLeaked) EntityObservers::tellPreDeletion(observer, this, transact);
  }
  if (m_pSubjects) m_pSubjects->removeAll();
}
}
