#include "DataModel/Cloning/CloneManager.h"

#include "DataModel/entity/Entity.h"
#include "Platform/Base/OS.h"

#include <algorithm>
#include <memory>
#include <tbb/concurrent_hash_map.h>

namespace Qv {
namespace {
using TempCloneManagers = tbb::concurrent_hash_map<std::uint32_t, std::unique_ptr<CloneManager>>;  // by thread id

TempCloneManagers& tempCloneManagers() {
  static TempCloneManagers managers;
  return managers;
}
}

CloneManager* CloneManager::get() {
  if (OS::platformIsUIThread()) {
    static CloneManager manager;
    return &manager;
  }
  TempCloneManagers::accessor found;
  if (tempCloneManagers().insert(found, OS::platformThreadId())) found->second = std::make_unique<CloneManager>();
  return found->second.get();
}

void CloneManager::clearTempCloneManagers() { tempCloneManagers().clear(); }

void CloneManager::clear() { m_cutOffs.clear(); }

bool CloneManager::isCutOff(const StrongRef<Entity>& entity) const {
  return std::any_of(m_cutOffs.begin(), m_cutOffs.end(), [&](const auto& cutOff) { return cutOff == entity; });
}
}
