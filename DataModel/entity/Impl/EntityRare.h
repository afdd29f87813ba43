#pragma once
#include "DataModel/entity/Entity.h"
#include <map>

namespace Qv {
struct Entity::Rare {
  const EntityMetaType* cloneAsMetaType = nullptr;
  std::map<const EntityMetaType*, std::uint32_t> migratingVersions;  // stored versions that differ from the current ones
};
}
