#pragma once
// The migration helpers of one segment. Several threads that load the segment may use the table at the same time.
#include <array>
#include <boost/unordered/unordered_flat_map.hpp>
#include <memory>
#include <tbb/spin_mutex.h>
#include <utility>

namespace Qv {
class MetaType;
class MigrationHelper;

// A helper may own entities, and an entity that ends takes locks. So the table never deletes a helper while it holds
// its own lock, but hands the helper to the caller.
class MigrationHelperTable {
public:
  using Helper = std::unique_ptr<MigrationHelper>;
  MigrationHelperTable();
  ~MigrationHelperTable();

  Helper exchange(void* instance, MetaType* metaType, Helper helper);  // returns the former helper
  Helper take(void* instance, MetaType* metaType);

private:
  using InstanceMetaTypePair = std::pair<void*, MetaType*>;
  struct Hash {
    std::size_t operator()(const InstanceMetaTypePair& key) const noexcept { return std::hash<void*>()(key.first); }
  };
  struct alignas(64) Shard {
    tbb::spin_mutex mutex;  // guards the helpers
    boost::unordered_flat_map<InstanceMetaTypePair, Helper, Hash> helpers;
  };
  Shard& shard(const void* instance);

  std::array<Shard, 64> m_shards;
};
}
