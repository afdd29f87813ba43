/*
 * Holds optional parts of an entity in a separate object: a name-value map, a meta type for
 * cloning and differing stored versions; isEmpty() is true when it holds none of them.
 */
#pragma once
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/NameValueMap.h"

#include <boost/container/small_vector.hpp>
#include <memory>

namespace Qv {
struct Entity::Rare : ScalableAllocated {
  std::unique_ptr<NameValueMap> nameValueMap;
  const EntityMetaType* cloneAsMetaType = nullptr;
  struct StoredVersion {
    const EntityMetaType* type;
    std::uint32_t version;
  };
  // Has only the versions that differ from the current ones.
  boost::container::small_vector<StoredVersion, 1> migratingVersions;

  bool isEmpty() const { return !nameValueMap && !cloneAsMetaType && migratingVersions.empty(); }
};
}
