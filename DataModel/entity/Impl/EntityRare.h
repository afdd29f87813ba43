#pragma once
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/NameValueMap.h"

#include <memory>
#include <utility>
#include <vector>

namespace Qv {
struct Entity::Rare {
  std::unique_ptr<NameValueMap> nameValueMap;
  const EntityMetaType* cloneAsMetaType = nullptr;
  // stored versions that differ from the current ones
  std::vector<std::pair<const EntityMetaType*, std::uint32_t>> migratingVersions;

  bool isEmpty() const { return !nameValueMap && !cloneAsMetaType && migratingVersions.empty(); }
};
}
