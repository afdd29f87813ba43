#include "DataModel/Migration/Impl/MigrationHelperTable.h"

#include "DataModel/Migration/MigrationHelper.h"

#include <cstdint>
#include <mutex>

namespace Qv {
MigrationHelperTable::MigrationHelperTable() = default;
MigrationHelperTable::~MigrationHelperTable() = default;

// Objects that are neighbours in memory share a shard, so a loading thread mostly stays with the same one.
MigrationHelperTable::Shard& MigrationHelperTable::shard(const void* instance) {
  return m_shards[(reinterpret_cast<std::uintptr_t>(instance) >> 14) % m_shards.size()];
}

MigrationHelperTable::Helper MigrationHelperTable::exchange(void* instance, MetaType* metaType, Helper helper) {
  Shard& shard = this->shard(instance);
  const std::lock_guard lock(shard.mutex);
  shard.helpers[{instance, metaType}].swap(helper);
  return helper;
}

MigrationHelperTable::Helper MigrationHelperTable::take(void* instance, MetaType* metaType) {
  Shard& shard = this->shard(instance);
  const std::lock_guard lock(shard.mutex);
  const auto found = shard.helpers.find({instance, metaType});
  if (found == shard.helpers.end()) return nullptr;
  Helper helper = std::move(found->second);
  shard.helpers.erase(found);
  return helper;
}
}
