#pragma once
// A meta type as it was when a segment was stored.
#include "Platform/Base/UniqueString.h"
#include "Platform/Streams/Streams.h"

#include <cstdint>
#include <string>
#include <vector>

namespace Qv {
class EntityMetaType;

struct MetaTypeRecord {
  const UniqueString* identifier = nullptr;
  const UniqueString* baseIdentifier = nullptr;  // null when there is no base class
  std::uint32_t version = 0;
  std::string addInIdentifier;
  std::vector<uint64> entityIds;  // the entities of exactly this class, by ascending id
  // Set while a bulk stream is read; null for an unknown class or a value type.
  EntityMetaType* entityMetaType = nullptr;
};
}
