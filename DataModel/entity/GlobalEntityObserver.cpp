/*
 * Writes the announced changes of observed entities to a log and counts them for each entity.
 * Entity::subscribe() calls observeIfEnabled(), which adds the one global observer to the entity.
 * While collecting is on, the handlers for changes write a line and update the entity's record,
 * both under one mutex, and toString() reports these records. Collecting is switched directly or
 * by nested scopes, which share a counter.
 */
#include "DataModel/entity/GlobalEntityObserver.h"

#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
namespace {
using ChangeCounts = std::map<DataChange::EChangeType, std::uint32_t>;

// A kind that was never announced has no entry in the map, which counts as 0.
std::uint32_t revisionChanges(const ChangeCounts& counts) {
  const auto found = counts.find(DataChange::eComponentRevisionGUID);
  return found == counts.end() ? 0 : found->second;
}

// Two kinds with the counts 2 and 3 give "Count 5[a - 2, b - 3]", where a and b stand for their
// ids. An empty map gives "Count 0" without brackets.
std::wstring summaryOf(const ChangeCounts& counts) {
  std::uint64_t sum = 0;
  std::wstring list;
  for (const auto& [type, count] : counts) {
    sum += count;
    list += (list.empty() ? L"[" : L", ") + formatText(L"%1% - %2%", type.id(), count);
  }
  return formatText(L"Count %1%", sum) + (list.empty() ? list : list + L"]");
}
}

std::wstring BasicChangeInfo::toString() const {
  const uint64 id = m_entity.getEntityId();
  const PassiveRef<Entity> entity = m_entity;
  return formatText(L"Entity Type: %1%, Id: %2%, Num PreUpdateRevGuids: %3%, Num PostUpdateRevGuids: %4%",
                    entity ? entity->metaType()->name() : std::string(), id, revisionChanges(m_preEvents),
                    revisionChanges(m_postEvents)) +
         L"\tPre Events: " + summaryOf(m_preEvents) + L"\tPost Events: " + summaryOf(m_postEvents);
}

GlobalEntityObserver::GlobalEntityObserver() {
  const PathInfo::path folder = PathInfo::cloudCacheDirectory(/*create*/ true);
  m_outputPath = (folder / "EntityChangeEvents.log").wstring();
  // Without a cache folder the log stays closed. Writing to it then has no effect, but the records
  // are still counted.
  if (!folder.empty()) m_log.open(ToHString(m_outputPath), std::ios::trunc);
}

// The observer is never destroyed, since entities may live longer than the static objects of the process. Each line of
// the log is flushed at once.
GlobalEntityObserver* GlobalEntityObserver::get() {
  static auto* const observer = new GlobalEntityObserver;
  return observer;
}

void GlobalEntityObserver::observeIfEnabled(Entity* entity) {
  // Subscribing can lead back here, because Entity::subscribe() calls this method for the first
  // subject of an observer. By then the entity has the global observer in its list, so the second
  // call does nothing.
  if (GeneralOptionGroup::globalEntityObserverEnabled() && !entity->hasEntityObserver(get())) entity->subscribe(get());
}

void GlobalEntityObserver::startCollectingData() {
  if (GeneralOptionGroup::globalEntityObserverEnabled()) m_bCollecting = true;
}

void GlobalEntityObserver::stopCollectingData() { m_bCollecting = false; }

void GlobalEntityObserver::clearData() {
  const std::lock_guard guard(m_mutex);
  m_records.clear();
}

std::wstring GlobalEntityObserver::toString() const {
  const std::lock_guard guard(m_mutex);
  std::wstring text = formatText(L"GlobalEntityObserver info. Num entries: %1%", m_records.size());
  for (const auto& [entity, record] : m_records) text += L"\r\n" + record.toString();
  return text;
}

std::wstring GlobalEntityObserver::outputPath() const {
  const std::lock_guard guard(m_mutex);
  return m_outputPath;
}

void GlobalEntityObserver::outputPath(const std::wstring& path) {
  const std::lock_guard guard(m_mutex);
  m_outputPath = path;
}

BasicChangeInfo& GlobalEntityObserver::logEvent(const char* pattern, Entity* entity, DataChange::ETransact transact,
                                                const DataChange::EChangeType& type) {
  m_log << formatText(std::string(pattern), entity->metaType()->name(), entity->id(), type.id(),
                      DataChange::transactText(transact))
        << std::endl;
  // An existing record is kept, so its counts go on. The reference stays valid after the insertion
  // of others, as the map doesn't move its elements.
  return m_records.try_emplace(entity, entity).first->second;
}

void GlobalEntityObserver::onObservedEntityPreChange(StrongRef<Entity> entity, DataChange::ETransact transact,
                                                     const DataChange::EChangeType& type, DataChange*) {
  // Tested before locking, so that changes don't wait for the mutex while nothing is collected.
  if (!m_bCollecting) return;
  const std::lock_guard guard(m_mutex);
  logEvent("Pre Event: Entity Type: %1%, Id: %2%, Change Types: [%3%], Transact Type: %4%", entity.target(), transact,
           type)
      .countPreEvent(type);
}

void GlobalEntityObserver::onObservedEntityPostChange(StrongRef<Entity> entity, DataChange::ETransact transact,
                                                      const DataChange::EChangeType& type, DataChange*) {
  if (!m_bCollecting) return;
  const std::lock_guard guard(m_mutex);
  logEvent("Post Event: Entity Type: %1%, Id: %2%, Change Types: [%3%], Transact Type: %4%", entity.target(), transact,
           type)
      .countPostEvent(type);
}

void GlobalEntityObserver::onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact) {
  // Done even while nothing is collected, since a record from an earlier collection may still be
  // there.
  const std::lock_guard guard(m_mutex);
  m_records.erase(entity);
}

ScopedChangeDataCollection::ScopedChangeDataCollection() {
  // Only the outermost scope switches. With two nested scopes the counter goes 0, 1, 2, 1, 0:
  // collecting starts at the first step and stops at the last.
  if (s_counter++ == 0) GlobalEntityObserver::get()->startCollectingData();
}

ScopedChangeDataCollection::~ScopedChangeDataCollection() {
  // This also ends a collection that was started by a direct call of startCollectingData().
  if (--s_counter == 0) GlobalEntityObserver::get()->stopCollectingData();
}
}
