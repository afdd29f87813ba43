#pragma once
// For commands of the application and its add-ins that make entities.
#include "DataModel/Refs/StrongRef.h"

#include <string>

namespace Qv::EntityTextCommands {
// A new entity of the class that the JSON's "interfaceId" names, with the members that it gives. Null on failure, with
// the reason in `error` unless that is null. The caller's reference is the only one; the asset is not marked dirty.
StrongRef<Entity> createStandaloneEntity(const std::wstring& json, Segment* segment, std::wstring* error);
}
