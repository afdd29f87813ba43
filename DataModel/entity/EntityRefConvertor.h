#pragma once
// How text commands, scripts and JSON name an entity: by the handle of its segment, and by its name there as a root or,
// for all others, by its id.
//   text = (handle;name) | (handle;id) | name | id       ; the last two in the current segment
//        | JSON                                          ; only read
//   JSON = {"segId": handle, "entityId": id, -1 for a root, "rootId": name, empty for others}
#include "DataModel/Refs/StrongRef.h"
#include "Platform/Streams/Json.h"

#include <string>
#include <vector>

namespace Qv::EntityRefConvertor {
// The first two are false for what names no entity; then the results stay as they were.
bool RefToIds(StrongRef<Entity> ref, Segment** segment, unsigned int& segId, int64& entityId, std::string& rootId);
bool StringToIds(std::wstring text, Segment** segment, unsigned int& segId, int64& entityId, std::string& rootId);
std::wstring EntityRefToString(StrongRef<Entity> ref);  // empty for null; a root named like a number goes by its id
StrongRef<Entity> StringToEntityRef(std::wstring text);
void EntityRefToJSON(StrongRef<Entity> ref, JSONNode& node);
std::string EntityRefToJSON(StrongRef<Entity> ref);  // "{}" for null
StrongRef<Entity> JSONToEntityRef(JSONNode node);
StrongRef<Entity> JSONToEntityRef(JSONRef ref);
StrongRef<Entity> JSONToEntityRef(const std::string& text);
// For a reference that the owner is to hold: null also when no save could write it, since the target lies neither in
// the owner's asset nor in one that this references, or in a transient segment, or is being deleted.
StrongRef<Entity> JSONToTargetFor(const Entity* owner, const JSONRef& ref, bool mayBeTransient = false);
void appendJSON(const Entity* entity, std::string& json);                      // "{}" for null
std::string EntityRefsToJSON(const std::vector<StrongRef<Entity>>& entities);  // an array
}
