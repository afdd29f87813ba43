#include "DataModel/entity/Impl/EntitySubjects.h"

#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/MemberSet/RefMetaTypes.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Stream/XmlBulkStream.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "DataModel/entity/IEntityObserver.h"
#include "DataModel/entity/Impl/EntityObservers.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/XmlTexts.h"

#include <algorithm>
#include <limits>
#include <unordered_map>

namespace Qv {
namespace {
IEntityObserver* asObserver(Entity* entity) {
  return static_cast<IEntityObserver*>(entity->queryInterface(IEntityObserver::interfaceId()));
}

// The clone of an observer doesn't observe what takes the place of its subject.
bool isReplacedByAnother(const PassiveRef<Entity>& subject) {
  StrongRef<Entity> replacement;
  return CloneManager::get()->replacingEntity(subject, replacement) && subject != replacement;
}

// The attribute that tells the observer's place in the list of the subject with this number.
std::string indexName(std::size_t number) {
  return XmlBulkStream::indexInObserverVecAttr().narrow() + std::to_string(number);
}
}

void EntitySubjects::add(Entity* subject, int indexInObserverVec) {
  if (!QV_CHECK(subject, "pSubject") || !QV_CHECK(subject != m_pObservingEntity, "pSubject != m_pObservingEntity"))
    return;
  const std::lock_guard lock(m_mutex);
  m_subjects[PassiveRef<Entity>(subject)] = indexInObserverVec;
}

void EntitySubjects::remove(Entity* subject) {
  const std::lock_guard lock(m_mutex);
  m_subjects.erase(PassiveRef<Entity>(subject));
}

// Each subject leaves the record first, so this ends even when its entity knows nothing of the subscription.
void EntitySubjects::removeAll() {
  IEntityObserver* const observer = asObserver(m_pObservingEntity);
  if (!observer) {
    QV_CHECK(m_pObservingEntity->addinMissing());
    m_subjects.clear();
    return;
  }
  while (true) {
    PassiveRef<Entity> subject;
    {
      const std::lock_guard lock(m_mutex);
      if (m_subjects.empty()) return;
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

int EntitySubjects::position(Entity* subject) const {
  IEntityObserver* const observer = asObserver(m_pObservingEntity);
  return observer && subject && subject->m_pSubscribedObservers ? subject->m_pSubscribedObservers->position(observer)
                                                                : -1;
}

// ---- streams ----

void EntitySubjects::save(IWriteStreamBase* stream, const VisitorContext& context) const {
  QV_CHECK(!context.isUndoRedoOrAbort());
  std::vector<const PassiveRef<Entity>*> subjects;  // without those that are gone for good
  for (const auto& [subject, index] : m_subjects)
    if (subject.isNotNull() || !subject.isTargetLoaded()) subjects.push_back(&subject);
  if (XmlBulkStream* const xmlStream = xml(stream)) return saveXml(subjects, xmlStream, context);
  stream->write(static_cast<unsigned int>(subjects.size()));
  for (const PassiveRef<Entity>* const observed : subjects) {
    PassiveRefMetaType::get()->save(observed, stream, context);
    const bool isReplaced = context.isCloning() && isReplacedByAnother(*observed);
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
  if (const XmlBulkStream* const xmlStream = xml(stream))
    loaded = loadXml(xmlStream, context);
  else
    stream->read(count);
  for (unsigned int i = 0; i < count; ++i) {
    PassiveRef<Entity> subject;
    PassiveRefMetaType::get()->load(&subject, stream, context);
    bool isReplaced = false;
    if (context.isCloning() && !stream->read(isReplaced)) break;
    if (isReplaced) continue;
    int index = -1;
    if ((context.isCloning() || segment.persistedVersion() >= 1) && !stream->read(index)) break;
    if (context.isCloning() && subject.isNull() && subject.isTargetLoaded()) continue;
    loaded[subject] = index;
  }
  if (context.isCloning()) return replaceInClone(std::move(loaded));
  m_subjects = std::move(loaded);
  if (m_subjects.empty() || !segment.segmentDataLoader()) return;
  m_pObservingEntity->segment()->addPostSegmentLoadCallback(m_pObservingEntity);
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
    if (indexes.find(indexName(i), text) && !numberFromText(text, index)) throwCorrupt("observer's place");
    loaded[subject] = index;
  }
  context.visitingEntitySubjects(false);
  return loaded;
}

// A clone is subscribed at once; subjects that both records have keep the position they had.
void EntitySubjects::replaceInClone(Subjects loaded) {
  IEntityObserver* const observer = asObserver(m_pObservingEntity);
  if (!QV_CHECK(observer)) return;
  for (const auto& [subject, index] : m_subjects) {
    Entity* const observed = subject.getTarget();
    if (!observed || loaded.count(subject)) continue;
    observed->transactChange(DataChange::eNone);
    if (observed->m_pSubscribedObservers) observed->m_pSubscribedObservers->remove(observer);
  }
  for (auto& [subject, index] : loaded) {
    Entity* const observed = subject.getTarget();
    if (!observed || m_subjects.count(subject)) continue;
    observed->transactChange(DataChange::eNone);
    observed->addSubscribedObserver(m_pObservingEntity, index);
  }
  m_subjects = std::move(loaded);
}

void EntitySubjects::restoreSubscriptions(const std::vector<StrongRef<Entity>>& entities) {
  std::unordered_map<Entity*, std::vector<std::pair<int, IEntityObserver*>>> bySubject;
  for (const StrongRef<Entity>& entity : entities) {
    EntitySubjects* const record = entity->m_pSubjects;
    if (!record || !std::exchange(record->m_bPending, false)) continue;
    std::erase_if(record->m_subjects, [](const auto& one) { return one.first.isNull() && one.first.isTargetLoaded(); });
    IEntityObserver* const observer = asObserver(entity.target());
    if (!observer) continue;
    for (const auto& [subject, position] : record->m_subjects)
      if (Entity* const target = subject.getTarget(); target && QV_CHECK(entity != target, "pEntityObserver != this"))
        bySubject[target].emplace_back(position < 0 ? std::numeric_limits<int>::max() : position, observer);
  }
  for (auto& [subject, observers] : bySubject) {
    std::stable_sort(observers.begin(), observers.end(),
                     [](const auto& a, const auto& b) { return a.first < b.first; });
    subject->subscribedObservers()->addStored(observers);
  }
}

std::wstring EntitySubjects::toString() const {
  std::wstring text = formatText(std::wstring(L"Subject count: %1% "), m_subjects.size());
  for (const auto& [subject, index] : m_subjects)
    if (subject.isNotNull()) text += formatText(std::wstring(L"[EntityId: %1%] "), subject.getEntityId());
  return text;
}

// ---- observers that are no entities ----

void NonEntitySubjects_Debug::subscribe(Entity* entity) {
  const ScopedSpinLock lock(m_mutex, 0, 0);
  m_subjects.insert(PassiveRef<Entity>(entity));
}

void NonEntitySubjects_Debug::unsubscribe(Entity* entity) {
  const ScopedSpinLock lock(m_mutex, 0, 0);
  m_subjects.erase(PassiveRef<Entity>(entity));
}

bool NonEntitySubjects_Debug::contains(Entity* entity) const {
  const ScopedSpinLock lock(m_mutex, 0, 0);
  return m_subjects.count(PassiveRef<Entity>(entity)) != 0;
}

std::size_t NonEntitySubjects_Debug::size() const {
  const ScopedSpinLock lock(m_mutex, 0, 0);
  return m_subjects.size();
}

void NonEntitySubjects_Debug::unsubscribeAll() {
  std::set<PassiveRef<Entity>> subjects;
  {
    const ScopedSpinLock lock(m_mutex, 0, 0);
    subjects.swap(m_subjects);
  }
  if (subjects.empty()) return;
  AppLogMgr::appLogEx(AppLogMgr::eFailure,
                      formatText(std::wstring(L"We're still subscribed to %1% subject Entities"), subjects.size()),
                      "Qv::NonEntitySubjects_Debug::unsubscribeAll");
  for (const PassiveRef<Entity>& subject : subjects)
    if (Entity* const observed = subject.getTarget()) observed->unsubscribe(m_pOwner);
}
}
