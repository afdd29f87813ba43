#pragma once
// The flags of a migrator and the work that it has been given.
#include "DataModel/Refs/StrongRef.h"

#include <atomic>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <tbb/enumerable_thread_specific.h>
#include <tbb/spin_mutex.h>
#include <vector>

namespace Qv {
class MigrationHelper;
class ValueMetaType;
class VisitorContext;

class MigratorImpl {
public:
  explicit MigratorImpl(std::string name);
  ~MigratorImpl();
  MigratorImpl(const MigratorImpl&) = delete;
  MigratorImpl& operator=(const MigratorImpl&) = delete;

  const std::string& name() const { return m_name; }
  bool isRequiredToRun() const { return m_bValid && m_bRequiredToRun; }
  void markAsRequiredToRun();
  bool isValid() const { return m_bValid; }
  void markAsInvalid() { m_bValid = false; }
  tbb::spin_mutex& mutex() { return m_mutex; }

  // Any loading thread may call these two.
  void addEntity(const StrongRef<Entity>& entity);
  void addValueInstance(void* instance, ValueMetaType* metaType, const VisitorContext& context);

  // These may be called only while no thread adds entities or values.
  const std::set<StrongRef<Entity>>& entitesToMigrate();
  std::set<void*> valueInstancesToMigrate();
  void deleteValueHelpers();  // keeps the helpers that another migrator still needs
  void forgetEntities(const std::function<bool(const Entity*)>& isForgotten);

private:
  struct Value {
    void* instance;
    ValueMetaType* metaType;
    Segment* segment;
    StrongRef<Entity> owner;
    bool hasHelper;                         // the value has a helper or lies in one
    std::weak_ptr<MigrationHelper> helper;  // when this has expired, the value may be gone, too
    bool isWaiting = true;
    bool isThere() const { return !hasHelper || !helper.expired(); }
  };
  struct Added {
    std::vector<StrongRef<Entity>> entities;
    std::vector<Value> values;
  };

  const std::string m_name;
  std::atomic<bool> m_bValid = true;
  std::atomic<bool> m_bRequiredToRun = false;
  tbb::spin_mutex m_mutex;
  tbb::enumerable_thread_specific<Added, std::allocator<Added>> m_added;
  std::set<StrongRef<Entity>> m_entitiesToMigrate;  // entitesToMigrate() moves the added entities here
};
}
