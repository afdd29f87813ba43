#pragma once
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/NameValueMap.h"

#include <map>
#include <memory>

namespace Qv {
struct Entity::Rare {
  std::unique_ptr<NameValueMap> nameValueMap;
  const EntityMetaType* cloneAsMetaType = nullptr;
  std::map<const EntityMetaType*, std::uint32_t>
      migratingVersions;  // stored versions that differ from the current ones
};
}
