/*
 * Keeps the two sides of a subscription in step: the observer's record here and the list of
 * observers at the subject. In a record, m_subjects has the subscriptions that stand or wait for a
 * load, and m_lostSubjects those whose subject has ended or belongs to another thread's document.
 * A load from a file only fills the record, and restoreSubscriptions() enters the observers into
 * the subjects' lists later. Undo, redo and abort go through saveOwn() and loadOwn(). Subjects
 * that turn up later find their observers through subscribeWaiting(), and postponed ones are taken
 * up by a task.
 */
#include "DataModel/entity/Impl/EntitySubjects.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/MemberSet/RefMetaTypes.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Stream/XmlBulkStream.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactor/DataModelTransactor.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "DataModel/entity/IEntityObserver.h"
#include "DataModel/entity/Impl/EntityBulletin.h"
#include "DataModel/entity/Impl/EntityObservers.h"
#include "DataModel/entity/Impl/EntityTxnStream.h"
#include "DataModel/entity/Impl/WaitingObservers.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/Tasks.h"
#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/XmlTexts.h"

#include <algorithm>
#include <limits>
#include <unordered_map>

namespace Qv {
namespace {
IEntityObserver* asObserver(Entity* entity) {
  // The result can be null, so callers test it before they touch a subject's list.
  return static_cast<IEntityObserver*>(entity->queryInterface(IEntityObserver::interfaceId()));
}

// If the subject is replaced in a paste, the observer's clone doesn't observe the replacement.
bool isReplacedByAnother(const PassiveRef<Entity>& subject) {
  StrongRef<Entity> replacement;
  // An entity that is mapped to itself doesn't count as replaced, so save() still writes its
  // position.
  return CloneManager::get()->replacingEntity(subject, replacement) && subject != replacement;
}

// Whether the document of the lost subject has anything to undo or redo.
bool mayComeBack(const PassiveRef<Entity>& lostSubject) {
  const Segment* const segment = lostSubject.getSegment();
  // The segment is tested for being live before it is dereferenced, since a reference can outlast
  // its segment. Each missing link in the chain gives null, and so the answer false.
  const Document* const document = SegmentImpl::isLiveSegment(segment) ? segment->document() : nullptr;
  const TransactionMgr* const manager = document ? document->transactionMgr() : nullptr;
  const auto* const states = manager ? static_cast<const EntityTxnStream*>(manager->txnState()) : nullptr;
  return states && states->hasBulletins();
}

// Stands for an unknown position when observers are sorted. A stored -1 would otherwise come
// first: the positions 2, -1, 0 are sorted as 2, max, 0 and give 0, 2, max.
constexpr int atEnd = std::numeric_limits<int>::max();

void addInOrder(EntityObservers* list, std::vector<std::pair<int, IEntityObserver*>> observers) {
  // The sort is stable, so observers with the same position, such as several at the end, keep the
  // order in which they were collected.
  std::stable_sort(observers.begin(), observers.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
  list->addStored(observers);
}

// The name of the XML attribute for the observer's position in the list of a subject. Subjects are numbered.
std::string indexName(std::size_t number) {
  return XmlBulkStream::indexInObserverVecAttr().narrow() + std::to_string(number);
}
}

void EntitySubjects::add(Entity* subject, int indexInObserverVec) {
  if (!QV_CHECK(subject, "pSubject") || !QV_CHECK(subject != m_pObservingEntity, "pSubject != m_pObservingEntity"))
    return;
  const std::lock_guard lock(m_mutex);
  const PassiveRef<Entity> reference(subject);
  // A subject that is already in the record gets the new position.
  m_subjects[reference] = indexInObserverVec;
  m_lostSubjects.erase(reference);  // the end of the subject was announced, but somebody has kept it alive
  // The flag only rises here, and remove() doesn't lower it. Only noteWhetherAnyIsOwn() counts
  // afresh and can reset it.
  m_bOwnHistory = m_bOwnHistory || isOwn(reference);
}

void EntitySubjects::remove(Entity* subject) {
  const std::lock_guard lock(m_mutex);
  const PassiveRef<Entity> reference(subject);
  // Only the record changes here. The entry in the subject's list must be removed separately, as
  // subjectEnds() does.
  m_subjects.erase(reference);
  m_lostSubjects.erase(reference);  // a subscription that is still waiting is removed too
}

// Each subject is removed from the record first. So the loop ends even if the subject doesn't know the observer.
void EntitySubjects::removeAll() {
  IEntityObserver* const observer = asObserver(m_pObservingEntity);
  if (!observer) {
    // An entity without the observer interface should have no subjects, unless its add-in is
    // missing. There is no observer to unsubscribe then, so the record is just emptied.
    QV_CHECK(m_subjects.empty() || m_pObservingEntity->addinMissing());
    m_lostSubjects.clear();
    m_subjects.clear();
    return;
  }
  // The observer's state has to be recorded while the subjects are still in the record, because
  // the loop below takes them out. Undo, redo and abort record nothing.
  if (m_bOwnHistory && m_pObservingEntity->isTransacting() && !m_pObservingEntity->isDoingUndoRedoOrAbort())
    m_pObservingEntity->transactChange(DataChange::eNone);
  while (true) {
    PassiveRef<Entity> subject;
    {
      // The lock covers only the extraction, so unsubscribe() runs without it.
      const std::lock_guard lock(m_mutex);
      if (m_subjects.empty()) return m_lostSubjects.clear();
      subject = m_subjects.extract(m_subjects.begin()).key();
    }
    if (Entity* const observed = subject.getTarget()) observed->unsubscribe(observer);
  }
}

bool EntitySubjects::isObserving(const Entity* subject) const {
  const std::lock_guard lock(m_mutex);
  return m_subjects.count(PassiveRef<Entity>(subject)) != 0;
}

std::vector<Entity*> EntitySubjects::subjects() const {
  std::vector<Entity*> subjects;
  for (const auto& [subject, index] : m_subjects)
    if (Entity* const observed = subject.getTarget()) subjects.push_back(observed);
  return subjects;
}

// Asks the subject's list instead of the record, because the number in m_subjects is the one from
// the time of the subscription or load. It gives -1 if the observer interface, the subject or its
// list is missing.
int EntitySubjects::position(Entity* subject) const {
  IEntityObserver* const observer = asObserver(m_pObservingEntity);
  return observer && subject && subject->m_pSubscribedObservers ? subject->m_pSubscribedObservers->position(observer)
                                                                : -1;
}

// ---- streams ----

void EntitySubjects::save(IWriteStreamBase* stream, const VisitorContext& context) const {
  QV_CHECK(!context.isUndoRedoOrAbort());
  std::vector<const PassiveRef<Entity>*> subjects;  // leaves out subjects that will never come back
  // A null reference whose target counts as loaded has lost its subject for good. A null one that
  // isn't loaded yet is kept, since its subject can still arrive.
  for (const auto& [subject, index] : m_subjects)
    if (subject.isNotNull() || !subject.isTargetLoaded()) subjects.push_back(&subject);
  // Lost subjects go into a file but not into a clone.
  if (!context.isCloning())
    for (const PassiveRef<Entity>& subject : m_lostSubjects) subjects.push_back(&subject);
  if (XmlBulkStream* const xmlStream = xml(stream)) return saveXml(subjects, xmlStream, context);
  // The count precedes the items, which is why the subjects are collected first. The pointers
  // refer to elements of the two sets of the record, so the record must not change until all are
  // written.
  stream->write(static_cast<unsigned int>(subjects.size()));
  for (const PassiveRef<Entity>* const observed : subjects) {
    PassiveRefMetaType::get()->save(observed, stream, context);
    const bool isReplaced = context.isCloning() && isReplacedByAnother(*observed);
    // Only a clone has this flag, and load() must read it under the same condition. Two cloned
    // subjects of which the second is replaced give: 2, reference, false, index, reference, true.
    if (context.isCloning()) stream->write(isReplaced);
    if (isReplaced) continue;
    stream->write(position(observed->getTarget()));
  }
}

void EntitySubjects::load(const IReadStreamBase* stream, const VisitorContext& context) {
  QV_CHECK(!context.isUndoRedoOrAbort());
  const SegmentImpl& segment = *m_pObservingEntity->segment()->impl();
  Subjects loaded;
  unsigned int count = 0;
  // For XML the count stays 0, so the binary loop below is skipped.
  if (const XmlBulkStream* const xmlStream = xml(stream))
    loaded = loadXml(xmlStream, context);
  else
    stream->read(count);
  for (unsigned int i = 0; i < count; ++i) {
    PassiveRef<Entity> subject;
    PassiveRefMetaType::get()->load(&subject, stream, context);
    bool isReplaced = false;
    // A failed read ends the loop, and the subjects that were read before it are kept.
    if (context.isCloning() && !stream->read(isReplaced)) break;
    if (isReplaced) continue;
    int index = -1;
    // Segments with a persisted version below 1 have no index. It stays -1 then, and
    // restoreSubscriptions() puts the observer at the end.
    if ((context.isCloning() || segment.persistedVersion() >= 1) && !stream->read(index)) break;
    if (context.isCloning() && subject.isNull() && subject.isTargetLoaded()) continue;
    loaded[subject] = index;
  }
  // A clone is subscribed at once, whereas the lines below only prepare a loaded entity for
  // restoreSubscriptions().
  if (context.isCloning()) return replaceInClone(std::move(loaded));
  m_subjects = std::move(loaded);
  noteWhetherAnyIsOwn();
  if (m_subjects.empty() || !segment.segmentDataLoader()) return;
  m_pObservingEntity->segment()->addPostSegmentLoadCallback(m_pObservingEntity);
  // Tells restoreSubscriptions() that this record still has to be handled. It clears the flag, so
  // a second call passes over the record.
  m_bPending = true;
}

void EntitySubjects::saveXml(const std::vector<const PassiveRef<Entity>*>& subjects, XmlBulkStream* stream,
                             const VisitorContext& context) const {
  XMLNode node = stream->nodeFromVisitorContext(context).child(0);
  node.appendAttribute(XmlBulkStream::elementsAttr().narrow(), std::to_string(subjects.size()));
  context.visitingEntitySubjects(true);
  for (std::size_t i = 0; i < subjects.size(); ++i) {
    node.appendChild(XmlBulkStream::subjectKey().narrow());
    PassiveRefMetaType::get()->save(subjects[i], stream, context);
    const int index = position(subjects[i]->getTarget());
    // A position of -1 is left out, and loadXml() takes a missing attribute for -1. The number in
    // the name counts all subjects: positions 4, -1, 0 give attributes numbered 0 and 2.
    if (index >= 0) node.appendAttribute(indexName(i), std::to_string(index));
  }
  context.visitingEntitySubjects(false);
}

EntitySubjects::Subjects EntitySubjects::loadXml(const XmlBulkStream* stream, const VisitorContext& context) const {
  Subjects loaded;
  const XMLNode node = stream->nodeFromVisitorContext(context).child(0);
  XMLAttributeIndex indexes(node);
  const std::uint64_t count = stream->readCount(node);
  context.visitingEntitySubjects(true);
  for (unsigned int i = 0; i < count; ++i) {
    PassiveRef<Entity> subject;
    context.visitingEntitySubjectsIndex(i);
    PassiveRefMetaType::get()->load(&subject, stream, context);
    std::string text;
    int index = -1;
    // A missing attribute is allowed, but one that isn't a number makes the data corrupt.
    if (indexes.find(indexName(i), text) && !numberFromText(text, index)) throwCorrupt("observer's place");
    loaded[subject] = index;
  }
  context.visitingEntitySubjects(false);
  return loaded;
}

// Replaces the subjects of a pasted clone by the loaded ones. The clone is subscribed at once, or later if the subject
// isn't loaded yet. Subjects that were in the record before keep their positions.
void EntitySubjects::replaceInClone(Subjects loaded) {
  IEntityObserver* const observer = asObserver(m_pObservingEntity);
  if (!observer) return;  // the clone is of a base class that can't observe, as cloneAsMetaType() demands
  postponeSomeOf(loaded);
  // Compares the old record with the loaded one. With A and B before and B and C loaded, the
  // observer leaves the list of A, keeps its place at B and is added to C.
  for (const auto& [subject, index] : m_subjects) {
    Entity* const observed = subject.getTarget();
    if (!observed || loaded.count(subject)) continue;
    recordChange(m_pObservingEntity, observed);
    if (observed->m_pSubscribedObservers) observed->m_pSubscribedObservers->remove(observer);
  }
  for (auto& [subject, index] : loaded) {
    if (m_subjects.count(subject)) continue;
    Entity* const observed = subject.getTarget();
    if (!observed) {
      // The subject isn't in memory. It still goes into the record below, where takeUp() finds it
      // with its index when it arrives.
      waitFor(subject);
      continue;
    }
    // The change must be recorded before the list is altered, or the recorded state would already
    // include the new observer.
    recordChange(m_pObservingEntity, observed);
    observed->addSubscribedObserver(m_pObservingEntity, index);
  }
  // Assigned only now, since both loops need the old record for the comparison.
  m_subjects = std::move(loaded);
  noteWhetherAnyIsOwn();
}

void EntitySubjects::restoreSubscriptions(const std::vector<StrongRef<Entity>>& entities) {
  OwnedDocuments kept;  // no other thread may take one of these documents until all is done
  // Observers are collected over all entities before any list is filled. So two observers with
  // positions 1 and 0 at the same subject end up in the right order, whichever entity comes first.
  std::unordered_map<Entity*, std::vector<std::pair<int, IEntityObserver*>>> bySubject;
  const TransactionMgr* last = nullptr;
  for (const StrongRef<Entity>& entity : entities) {
    EntitySubjects* const record = entity->m_pSubjects;
    if (!record || !std::exchange(record->m_bPending, false)) continue;
    // Entities of the same document often follow each other, and comparing with the last history
    // spares adding it again.
    if (const TransactionMgr* const history = entity->transactionMgr(); history && history != last)
      kept.add(last = history);
    // Subjects that this thread may not touch leave the record first, so that they aren't
    // subscribed below.
    record->postponeSomeOf(record->m_subjects);
    std::erase_if(record->m_subjects, [record](const auto& one) {
      const bool isGone = one.first.isNull() && one.first.isTargetLoaded();
      // A subject that is gone is remembered only if its document has something to undo or redo.
      // Otherwise it is forgotten. lose() fills the other set, so it doesn't disturb the removal
      // that is going on here.
      if (isGone && mayComeBack(one.first)) record->lose(one.first);
      return isGone;
    });
    IEntityObserver* const observer = asObserver(entity.target());
    if (!observer) continue;
    for (const auto& [subject, position] : record->m_subjects) {
      Entity* const target = subject.getTarget();
      if (!target)
        record->waitFor(subject);
      else if (QV_CHECK(entity != target, "pEntityObserver != this"))
        bySubject[target].emplace_back(position < 0 ? atEnd : position, observer);
    }
    record->noteWhetherAnyIsOwn();
  }
  for (auto& [subject, observers] : bySubject) addInOrder(subject->subscribedObservers(), std::move(observers));
}

std::wstring EntitySubjects::toString() const {
  std::wstring text = formatText(std::wstring(L"Subject count: %1% "), m_subjects.size());
  // Null subjects are included in the count above but have no id in the list.
  for (const auto& [subject, index] : m_subjects)
    if (subject.isNotNull()) text += formatText(std::wstring(L"[EntityId: %1%] "), subject.getEntityId());
  return text;
}

// ---- the observer's own history ----

bool EntitySubjects::belongsToObserver(const Entity* observer, const Segment* subjects) {
  // If a leaked observer has no segment any more, the subscription belongs to the subject.
  return observer->segment() && observer->asset() != subjects->asset();
}

void EntitySubjects::recordChange(Entity* observer, Entity* subject) {
  // Without an observer entity, the change is recorded with the subject.
  Entity* const recorded = observer && belongsToObserver(observer, subject->segment()) ? observer : subject;
  // Undo, redo and abort replay recorded changes, so they must not record new ones.
  if (recorded->isTransacting() && !recorded->isDoingUndoRedoOrAbort()) recorded->transactChange(DataChange::eNone);
}

bool EntitySubjects::isOwn(const PassiveRef<Entity>& subject) const {
  // A reference across segments is own even if the subject's segment isn't live. For the others
  // the segment must be live before its asset or its load state is asked for.
  if (subject.isXSeg()) return true;
  const Segment* const segment = subject.getSegment();
  return SegmentImpl::isLiveSegment(segment) &&
         (belongsToObserver(m_pObservingEntity, segment) || !segment->isBulkLoaded());
}

void EntitySubjects::noteWhetherAnyIsOwn() {
  // Unlike add(), this can also set the flag back to false. Lost subjects alone keep it true.
  m_bOwnHistory =
      !m_lostSubjects.empty() || std::ranges::any_of(m_subjects, [this](const auto& one) { return isOwn(one.first); });
}

void EntitySubjects::saveOwn(IWriteStreamBase* stream, const VisitorContext& context) const {
  QV_CHECK(context.isUndoRedoOrAbort());
  std::vector<std::pair<const PassiveRef<Entity>*, int>> own;
  // The current position is written, not the one in the record, so that an undo puts the observer
  // back where it was.
  for (const auto& [subject, index] : m_subjects)
    if (isOwn(subject)) own.emplace_back(&subject, position(subject.getTarget()));
  // Lost subjects have no list to be in, hence -1. loadOwn() reads them like the others, and
  // observe() decides again whether they are lost.
  for (const PassiveRef<Entity>& subject : m_lostSubjects) own.emplace_back(&subject, -1);
  stream->write(static_cast<unsigned int>(own.size()));
  for (const auto& [subject, index] : own) {
    PassiveRefMetaType::get()->save(subject, stream, context);
    stream->write(index);
  }
}

void EntitySubjects::loadOwn(const IReadStreamBase* stream, const VisitorContext& context) {
  QV_CHECK(context.isUndoRedoOrAbort());
  Subjects own;
  unsigned int count = 0;
  stream->read(count);
  for (unsigned int i = 0; i < count; ++i) {
    PassiveRef<Entity> subject;
    int index = -1;
    PassiveRefMetaType::get()->load(&subject, stream, context);
    if (!stream->read(index)) break;
    // A reference that neither crosses segments nor has a segment leads nowhere and is dropped.
    if (subject.isXSeg() || subject.getSegment()) own.emplace(subject, index);
  }
  // Also called with no subjects at all, because going back to a state without own subscriptions
  // has to end the present ones.
  replaceOwn(own);
}

void EntitySubjects::replaceOwn(const Subjects& subjects) {
  if (!m_bOwnHistory && subjects.empty()) return;
  IEntityObserver* const observer = asObserver(m_pObservingEntity);
  // Subscriptions that aren't own are left alone, since they are restored with the subject. With A
  // and B own now and B and C in the state, A is removed, B keeps its place and C is observed
  // anew.
  std::erase_if(m_subjects, [&](const auto& one) {
    if (!isOwn(one.first) || subjects.contains(one.first)) return false;
    Entity* const subject = one.first.getTarget();
    if (observer && subject && subject->m_pSubscribedObservers) subject->m_pSubscribedObservers->remove(observer);
    return true;
  });
  // The lost subjects are built up again from the given state: observe() returns those that are
  // still gone to the set.
  m_lostSubjects.clear();
  for (const auto& [subject, position] : subjects)
    if (!m_subjects.contains(subject)) observe(subject, position);
  noteWhetherAnyIsOwn();
}

void EntitySubjects::observe(const PassiveRef<Entity>& subject, int position) {
  // This must come first, as the lines below may alter the subject's list, which needs a document
  // that this thread has.
  if (!canObserve(subject)) return postpone(subject);
  Entity* const target = subject.getTarget();
  IEntityObserver* const observer = asObserver(m_pObservingEntity);
  // A subject that is scheduled for deletion can still be reached, but is treated as ended and
  // gets no new observer.
  if (target && !target->isScheduledForDeletion()) {
    if (observer) target->subscribedObservers()->add(observer, position);
    m_subjects.emplace(subject, position);
    return;
  }
  if (subject.isTargetLoaded()) return lose(subject);
  // The subject isn't loaded yet. It is kept with its position, so that takeUp() can return that
  // position later.
  m_subjects.emplace(subject, position);
  waitFor(subject);
}

void EntitySubjects::waitFor(const PassiveRef<Entity>& subject) const {
  // Both sides are noted by segment and id, since the subject isn't there and the observer may be
  // gone when the subject arrives.
  if (WaitingObservers* const waiting = waitingObservers(subject.getSegment()))
    waiting->add({subject.getSegment(), subject.getEntityId()},
                 {m_pObservingEntity->segment(), m_pObservingEntity->id()});
}

WaitingObservers* EntitySubjects::waitingObservers(const Segment* segment) {
  const Document* const document = SegmentImpl::isLiveSegment(segment) ? segment->document() : nullptr;
  DataModelTransactor* const transactor = document ? document->impl()->dataModelTransactor() : nullptr;
  return transactor ? transactor->m_pWaitingObservers.get() : nullptr;
}

// If the subject ends in the transaction that has made it, or together with its segment, it never comes back. Otherwise
// it is noted as a lost subject.
void EntitySubjects::subjectEnds(Entity* subject) {
  const EntityBulletin* const bulletin = subject->bulletin();
  // Outside a transaction, or when the asset closes, nothing can bring the subject back. During
  // undo, redo or abort only an abort is final. In a normal transaction a zombie bulletin is.
  const bool isGoneForGood = !subject->isTransacting() || subject->asset()->isClosing() ||
                             (subject->isDoingUndoRedoOrAbort() ? subject->owningTransactor()->isAborting()
                                                                : bulletin && bulletin->action() == Bulletin::eZombie);
  // The subject must have a list of observers, which is used here without a test.
  subject->m_pSubscribedObservers->remove(asObserver(m_pObservingEntity));
  m_pObservingEntity->beforeChange();
  // remove() also erases the subject from the lost ones, so lose() has to come after it.
  remove(subject);
  if (!isGoneForGood) lose(subject);
}

void EntitySubjects::lose(const PassiveRef<Entity>& subject) {
  const std::lock_guard lock(m_mutex);
  // m_subjects isn't touched here. The caller sees to it that the subject isn't in both sets.
  m_lostSubjects.insert(subject);
  m_bOwnHistory = true;
  waitFor(subject);
}

std::optional<int> EntitySubjects::takeUp(Entity* subject) {
  const std::lock_guard lock(m_mutex);
  const PassiveRef<Entity> reference(subject);
  // The subject was waiting for its load and is in the record already, so just its position is
  // needed, with -1 turned into the end.
  if (const auto found = m_subjects.find(reference); found != m_subjects.end())
    return found->second < 0 ? atEnd : found->second;
  // Neither waiting nor lost means that the subscription was removed in the meantime. remove()
  // doesn't withdraw the entry from WaitingObservers, so this test is what stops it from being
  // revived.
  if (m_lostSubjects.erase(reference) == 0) return {};
  m_subjects.emplace(reference, -1);
  return atEnd;
}

void EntitySubjects::subscribeWaiting(Entity* subject) {
  WaitingObservers* const all = waitingObservers(subject->segment());
  if (!all || all->isEmpty()) return;
  std::vector<std::pair<int, IEntityObserver*>> observers;
  for (const auto& [segment, id] : all->take({subject->segment(), subject->id()})) {
    // The observer's segment may have been closed while it waited, so it is tested before the
    // entity is looked up.
    Entity* const entity = SegmentImpl::isLiveSegment(segment) ? segment->impl()->_entity(id) : nullptr;
    const std::optional<int> position =
        entity && entity->m_pSubjects ? entity->m_pSubjects->takeUp(subject) : std::nullopt;
    IEntityObserver* const observer = position ? asObserver(entity) : nullptr;
    if (observer) observers.emplace_back(*position, observer);
  }
  if (!observers.empty()) addInOrder(subject->subscribedObservers(), std::move(observers));
}

void EntitySubjects::subscribeWaitingIn(Segment* segment) {
  const WaitingObservers* const waiting = waitingObservers(segment);
  if (!waiting || waiting->isEmpty()) return;
  // Ids without an entity in the segment are passed over, and their observers go on waiting.
  for (const uint64 id : waiting->subjectsIn(segment))
    if (Entity* const subject = segment->impl()->_entity(id)) subscribeWaiting(subject);
}

// ---- documents of several threads ----

bool EntitySubjects::connect(const Entity* observer, const Segment* subjects) {
  const Document* const own = observer->segment() ? observer->segment()->document() : nullptr;
  const Document* const other = subjects->document();
  // Two entities of one document need no connection, and neither does a side without a document.
  // Otherwise the ownerships of the two documents decide.
  return own == other || !own || !other || own->impl()->ownership()->connect(*other->impl()->ownership());
}

bool EntitySubjects::canObserve(const PassiveRef<Entity>& subject) const {
  // A segment that isn't live counts as observable, so that observe() goes on and notes the
  // subject as lost or waiting instead of postponing it.
  const Segment* const segment = subject.getSegment();
  return segment == m_pObservingEntity->segment() || !SegmentImpl::isLiveSegment(segment) ||
         connect(m_pObservingEntity, segment);
}

void EntitySubjects::postponeSomeOf(Subjects& subjects) {
  std::erase_if(subjects, [this](const auto& one) {
    const bool isPostponed = !canObserve(one.first);
    // postpone() only adds to m_lostSubjects. So this works too when the given map is m_subjects
    // itself, as in restoreSubscriptions().
    if (isPostponed) postpone(one.first);
    return isPostponed;
  });
}

void EntitySubjects::postpone(const PassiveRef<Entity>& subject) {
  {
    const std::lock_guard lock(m_mutex);
    // Among the lost subjects the subscription is saved to files and to the undo state while it
    // waits. observePostponed() looks for it there, and remove() cancels it by erasing it.
    m_lostSubjects.insert(subject);
    m_bOwnHistory = true;
  }
  observeLater({m_pObservingEntity->segment(), m_pObservingEntity->id()}, subject, subject.getSegment());
}

void EntitySubjects::postpone(Entity* observer, const Entity* subject) {
  if (!observer->m_pSubjects) observer->m_pSubjects = new EntitySubjects(observer);
  observer->m_pSubjects->postpone(PassiveRef<Entity>(subject));
}

void EntitySubjects::observeLater(const WaitingObservers::Key& observer, const PassiveRef<Entity>& subject,
                                  const Segment* awaited) {
  // The awaited segment must be live, as it is used without a test. The lambdas copy the
  // observer's key and the reference, because both parameters have ended when the task runs.
  awaited->document()->impl()->ownership()->whenBack([=] {
    Application::get()->tasks().add(LambdaTask::make("Subscribe to an entity that a worker had", [=] {
      observePostponed(observer, subject);
      return true;
    }));
  });
}

void EntitySubjects::observePostponed(const WaitingObservers::Key& observer, const PassiveRef<Entity>& subject) {
  const auto& [segment, id] = observer;
  if (!SegmentImpl::isLiveSegment(segment)) return;
  OwnedDocuments kept;
  // The observer's document may be with another thread by now. Then the wait starts again, this
  // time for the observer's segment instead of the subject's.
  if (!kept.add(segment->document()->impl()->ownership())) return observeLater(observer, subject, segment);
  const Entity* const entity = segment->impl()->_entity(id);
  EntitySubjects* const record = entity ? entity->m_pSubjects : nullptr;
  if (!record) return;
  entity->beforeChange();  // A backup may be reading the record.
  // If the subject is no longer among the lost ones, the subscription was cancelled or made in the
  // meantime, and nothing is done. Otherwise observe() may postpone it once more if the subject's
  // document is away again.
  if (record->m_lostSubjects.erase(subject) != 0) record->observe(subject, -1);
}

// ---- observers that are no entities ----

void NonEntitySubjects_Debug::subscribe(Entity* entity) {
  const ScopedSpinLock lock(m_mutex);
  // A set has each subject once, so a single unsubscribe() removes it even after two calls of
  // subscribe().
  m_subjects.insert(PassiveRef<Entity>(entity));
}

void NonEntitySubjects_Debug::unsubscribe(Entity* entity) {
  const ScopedSpinLock lock(m_mutex);
  m_subjects.erase(PassiveRef<Entity>(entity));
}

bool NonEntitySubjects_Debug::contains(Entity* entity) const {
  const ScopedSpinLock lock(m_mutex);
  return m_subjects.count(PassiveRef<Entity>(entity)) != 0;
}

std::size_t NonEntitySubjects_Debug::size() const {
  const ScopedSpinLock lock(m_mutex);
  return m_subjects.size();
}

void NonEntitySubjects_Debug::unsubscribeAll() {
  std::set<PassiveRef<Entity>> subjects;
  {
    const ScopedSpinLock lock(m_mutex);
    // The swap empties the record under the lock, and the subjects are unsubscribed after its
    // release. A spin mutex isn't recursive, so a call back into unsubscribe() with the lock held
    // would never return.
    subjects.swap(m_subjects);
  }
  if (subjects.empty()) return;
  // Subscriptions that are left at this point are logged as a failure, and then ended all the
  // same.
  AppLogMgr::appLogEx(AppLogMgr::eFailure,
                      formatText(std::wstring(L"We're still subscribed to %1% subject Entities"), subjects.size()),
                      "Qv::NonEntitySubjects_Debug::unsubscribeAll");
  for (const PassiveRef<Entity>& subject : subjects)
    if (Entity* const observed = subject.getTarget()) observed->unsubscribe(m_pOwner);
}
}
