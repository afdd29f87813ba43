#pragma once
// A tool for debugging. It logs and counts the changes of observed entities, in the file "EntityChangeEvents.log" in
// the cloud cache. It observes entities only while the general option globalEntityObserverEnabled is on.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/entity/IEntityObserver.h"

#include <atomic>
#include <fstream>
#include <map>
#include <mutex>
#include <string>

namespace Qv {
// Counts how often each kind of change was announced for one entity.
class BasicChangeInfo {
public:
  explicit BasicChangeInfo(PassiveRef<Entity> entity) : m_entity(std::move(entity)) {}
  void countPreEvent(const DataChange::EChangeType& type) { ++m_preEvents[type]; }
  void countPostEvent(const DataChange::EChangeType& type) { ++m_postEvents[type]; }
  std::wstring toString() const;  // without the name of the class when the entity is gone

private:
  PassiveRef<Entity> m_entity;
  std::map<DataChange::EChangeType, std::uint32_t> m_preEvents, m_postEvents;
};

// Any thread may use it.
class GlobalEntityObserver : public INonTxdEntityObserver {
public:
  static GlobalEntityObserver* get();  // the first call begins a new log file
  static void observeIfEnabled(Entity* entity);

  void startCollectingData();  // has no effect while the option is off
  void stopCollectingData();
  bool collectingData() const { return m_bCollecting; }
  void clearData();
  std::wstring toString() const;
  std::wstring outputPath() const;
  void outputPath(const std::wstring& path);  // changes only the result of outputPath(), not the file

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
                            const DataChange::EChangeType& type);  // the caller holds m_mutex

  std::atomic<bool> m_bCollecting = false;

  mutable std::mutex m_mutex;  // guards the members below
  std::wstring m_outputPath;
  std::ofstream m_log;  // the text is UTF-8
  std::map<PassiveRef<Entity>, BasicChangeInfo> m_records;
};

// Data is collected while an object of this class lives. Scopes may be nested.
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
