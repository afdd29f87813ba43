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
  const UniqueString* baseIdentifier = nullptr;  // null: no base
  std::uint32_t version = 0;
  std::string addInIdentifier;
  std::vector<uint64> entityIds;             // of exactly this class, ascending
  EntityMetaType* entityMetaType = nullptr;  // while a bulk stream is read: null for an unknown class or a value type
};
}
