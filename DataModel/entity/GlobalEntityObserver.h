#pragma once
// A debugging aid: logs and counts the changes of observed entities in "EntityChangeEvents.log" in the cloud cache.
// It attaches itself to entities only while the general option globalEntityObserverEnabled is on.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/entity/IEntityObserver.h"

#include <atomic>
#include <fstream>
#include <map>
#include <mutex>
#include <string>

namespace Qv {
// How often each kind of change of one entity was announced.
class BasicChangeInfo {
public:
  explicit BasicChangeInfo(PassiveRef<Entity> entity) : m_entity(std::move(entity)) {}
  void countPreEvent(const DataChange::EChangeType& type) { ++m_preEvents[type]; }
  void countPostEvent(const DataChange::EChangeType& type) { ++m_postEvents[type]; }
  std::wstring toString() const;  // without a type name once the entity is gone

private:
  PassiveRef<Entity> m_entity;
  std::map<DataChange::EChangeType, std::uint32_t> m_preEvents, m_postEvents;
};

// For any thread.
class GlobalEntityObserver : public INonTxdEntityObserver {
public:
  static GlobalEntityObserver* get();  // the first call starts the file anew
  static void observeIfEnabled(Entity* entity);

  void startCollectingData();  // has no effect while the option is off
  void stopCollectingData();
  bool collectingData() const { return m_bCollecting; }
  void clearData();
  std::wstring toString() const;
  std::wstring outputPath() const;
  void outputPath(const std::wstring& path);  // changes only what outputPath() answers, not the file

protected:
  void onObservedEntityPreChange(StrongRef<Entity> entity, DataChange::ETransact transact,
                                 const DataChange::EChangeType& type, DataChange* details) override;
  void onObservedEntityPostChange(StrongRef<Entity> entity, DataChange::ETransact transact,
                                  const DataChange::EChangeType& type, DataChange* details) override;
  void onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact transact) override;

private:
  GlobalEntityObserver();
  ~GlobalEntityObserver() override = default;
  BasicChangeInfo& logEvent(const char* pattern, Entity* entity, DataChange::ETransact transact,
                            const DataChange::EChangeType& type);  // under the mutex

  std::atomic<bool> m_bCollecting = false;

  mutable std::mutex m_mutex;  // guards the members below
  std::wstring m_outputPath;
  std::ofstream m_log;  // UTF-8
  std::map<PassiveRef<Entity>, BasicChangeInfo> m_records;
};

// Collects while one lives; scopes nest.
class ScopedChangeDataCollection {
public:
  ScopedChangeDataCollection();
  ~ScopedChangeDataCollection();
  ScopedChangeDataCollection(const ScopedChangeDataCollection&) = delete;
  ScopedChangeDataCollection& operator=(const ScopedChangeDataCollection&) = delete;

private:
  static inline constinit std::atomic<unsigned int> s_counter = 0;
};
}
