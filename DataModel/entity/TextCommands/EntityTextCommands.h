#pragma once
// A function for text commands of the application and its add-ins that create entities.
#include "DataModel/Refs/StrongRef.h"

#include <string>

namespace Qv::EntityTextCommands {
// Makes an entity of the class that "interfaceId" in the JSON names, and sets the members that the JSON contains. Null
// on failure, with the reason in `error`, which may be null. Only the caller holds the entity. The asset is not marked
// dirty.
StrongRef<Entity> createStandaloneEntity(const std::wstring& json, Segment* segment, std::wstring* error);
}
