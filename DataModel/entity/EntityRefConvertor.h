#pragma once
// Converts between entities and the texts by which text commands, scripts and JSON name them. A text consists of the
// handle of the segment, and the entity's root name, or its id if it isn't a root.
//   text = (handle;name) | (handle;id) | name | id       ; the last two in the current segment
//        | JSON                                          ; only read
//   JSON = {"segId": handle, "entityId": id, -1 for a root, "rootId": name, empty for others}
#include "DataModel/Refs/StrongRef.h"
#include "Platform/Streams/Json.h"

#include <string>
#include <vector>

namespace Qv::EntityRefConvertor {
// False when the text or reference names no entity. Then the results stay as they were.
bool RefToIds(StrongRef<Entity> ref, Segment** segment, unsigned int& segId, int64& entityId, std::string& rootId);
bool StringToIds(std::wstring text, Segment** segment, unsigned int& segId, int64& entityId, std::string& rootId);
// Empty for null. If the root name looks like a number, the text contains the id instead.
std::wstring EntityRefToString(StrongRef<Entity> ref);
StrongRef<Entity> StringToEntityRef(std::wstring text);
void EntityRefToJSON(StrongRef<Entity> ref, JSONNode& node);
std::string EntityRefToJSON(StrongRef<Entity> ref);  // "{}" for null
StrongRef<Entity> JSONToEntityRef(JSONNode node);
StrongRef<Entity> JSONToEntityRef(JSONRef ref);
StrongRef<Entity> JSONToEntityRef(const std::string& text);
// For a reference that `owner` will hold. Null also when a save couldn't write that reference: because the target is
// being deleted, lies in a transient segment, or lies in an asset that the owner's asset doesn't reference.
StrongRef<Entity> JSONToTargetFor(const Entity* owner, const JSONRef& ref, bool mayBeTransient = false);
void appendJSON(const Entity* entity, std::string& json);                      // "{}" for null
std::string EntityRefsToJSON(const std::vector<StrongRef<Entity>>& entities);  // a JSON array
}
