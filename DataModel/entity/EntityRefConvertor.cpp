/*
 * Turns entity references into text or JSON and back. A reference consists of a segment's
 * session-wide id plus either the entity's id or, for a root entity, its root name. RefToIds()
 * splits a reference into these parts for the writers, while the readers recover the parts and
 * look the entity up with find(). Since the segment's id belongs to the session, the results suit
 * exchange within a session rather than storage. JSONToTargetFor() also checks whether an owner
 * may refer to the entity found.
 */
#include "DataModel/entity/EntityRefConvertor.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Utility/CommandHandles.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"

#include <boost/lexical_cast/try_lexical_convert.hpp>

namespace Qv::EntityRefConvertor {
namespace {
// Stands in the place of an entity id and says that rootId decides. An entity id with this bit
// pattern therefore can't be expressed.
constexpr int64 byRootName = -1;

// The whole text has to be a number: "42" is an id, but "42a" is not. "-1" is refused too, so it
// is taken as a root name.
bool readId(const std::wstring& text, int64& id) {
  return boost::conversion::try_lexical_convert(text, id) && id != byRootName;
}

StrongRef<Entity> find(const Segment& segment, int64 entityId, const std::string& rootId) {
  if (entityId == byRootName) return rootId.empty() ? StrongRef<Entity>() : segment.rootEntity(rootId);
  // Ids above the int64 range travel as negative numbers, and the cast restores them: -2 becomes
  // 2^64 - 2.
  return segment.impl()->_entity(static_cast<uint64>(entityId));
}
}

// On false, the output parameters are left untouched. The segment pointer may be null if the
// caller doesn't need it.
bool RefToIds(StrongRef<Entity> ref, Segment** segment, unsigned int& segId, int64& entityId, std::string& rootId) {
  const Entity* const entity = ref.target();
  if (!entity || !entity->segment()) return false;
  rootId = entity->segment()->impl()->firstRootName(entity);
  entityId = entity->hasRootNames() ? byRootName : static_cast<int64>(entity->id());
  segId = entity->segment()->sessionWideID();
  if (segment) *segment = entity->segment();
  return true;
}

std::wstring EntityRefToString(StrongRef<Entity> ref) {
  unsigned int segId = 0;
  int64 entityId = 0;
  std::string rootId;
  if (!RefToIds(ref, nullptr, segId, entityId, rootId) || (entityId == byRootName && rootId.empty())) return {};
  int64 number = 0;
  // A root name that looks like a number would be read back as an id. So a root "Main" in segment
  // 3 is written as 3 and Main, but a root "42" with id 17 as 3 and 17.
  const bool goesByName = entityId == byRootName && !readId(ToIString(rootId), number);
  return Strings::groupStrings({std::to_wstring(segId), goesByName ? ToIString(rootId) : std::to_wstring(ref->id())});
}

// Text with a single item refers to the current segment. With more, the first is the segment's
// handle and the second the id or root name. True means only that the segment was found, not that
// the entity exists. On false, the outputs are unchanged.
bool StringToIds(std::wstring text, Segment** segmentOut, unsigned int& segId, int64& entityId, std::string& rootId) {
  std::vector<std::wstring> items;
  if (!Strings::ungroupStrings(text, items)) items = {text};
  if (items.empty()) return false;
  unsigned int handle = 0;
  Segment* segment = nullptr;
  if (items.size() == 1)
    segment = CommandHandles<Segment>::current();
  else if (boost::conversion::try_lexical_convert(items[0], handle))
    segment = CommandHandles<Segment>::find(handle);
  const std::wstring& id = items.size() == 1 ? items[0] : items[1];
  if (!segment || id.empty()) return false;
  int64 number = byRootName;
  const bool isId = readId(id, number);
  entityId = isId ? number : byRootName;
  rootId = isId ? std::string() : ToHString(id);
  segId = segment->sessionWideID();
  if (segmentOut) *segmentOut = segment;
  return true;
}

StrongRef<Entity> StringToEntityRef(std::wstring text) {
  if (text.starts_with(L'{'))
    if (StrongRef<Entity> entity = JSONToEntityRef(ToHString(text))) return entity;
  Segment* segment = nullptr;
  unsigned int segId = 0;
  int64 entityId = 0;
  std::string rootId;
  return StringToIds(text, &segment, segId, entityId, rootId) ? find(*segment, entityId, rootId) : nullptr;
}

void EntityRefToJSON(StrongRef<Entity> ref, JSONNode& node) {
  unsigned int segId = 0;
  int64 entityId = 0;
  std::string rootId;
  if (!RefToIds(ref, nullptr, segId, entityId, rootId)) return;
  node["segId"] = segId;
  node["entityId"] = entityId;
  node["rootId"] = rootId;
}

// Writes the text directly, for example {"segId":3,"entityId":17,"rootId":""}, or entityId -1 with
// the name for a root. A null or dying entity becomes {}, which keeps its place in the array of
// EntityRefsToJSON().
void appendJSON(const Entity* entity, std::string& json) {
  if (!entity || !entity->segment() || entity->isDestroying()) {
    json += "{}";
    return;
  }
  const bool isRoot = entity->hasRootNames();
  json.append("{\"segId\":").append(std::to_string(entity->segment()->sessionWideID()));
  json.append(",\"entityId\":").append(std::to_string(isRoot ? byRootName : static_cast<int64>(entity->id())));
  json.append(",\"rootId\":");
  appendQuotedJSON(isRoot ? entity->segment()->impl()->firstRootName(entity) : std::string(), json);
  json += '}';
}

std::string EntityRefToJSON(StrongRef<Entity> ref) {
  std::string json;
  appendJSON(ref.target(), json);
  return json;
}

std::string EntityRefsToJSON(const std::vector<StrongRef<Entity>>& entities) {
  std::string json = "[";
  json.reserve(entities.size() * 48);
  for (const StrongRef<Entity>& entity : entities) {
    // Each entity adds at least {}, so a length above 1 means that one stands before this one.
    if (json.size() > 1) json += ',';
    appendJSON(entity.target(), json);
  }
  json += ']';
  return json;
}

StrongRef<Entity> JSONToEntityRef(JSONRef ref) {
  ref = ref.pinned();
  int segId = 0;
  int64 entityId = 0;
  std::string rootId;
  // All three keys are required, even though find() uses rootId only when entityId is -1.
  if (!ref["segId"].get(segId) || !ref["entityId"].get(entityId) || !ref["rootId"].get(rootId)) return {};
  const Segment* const segment = CommandHandles<Segment>::find(segId);
  return segment ? find(*segment, entityId, rootId) : nullptr;
}

StrongRef<Entity> JSONToEntityRef(JSONNode node) { return JSONToEntityRef(node.ref()); }
StrongRef<Entity> JSONToEntityRef(const std::string& text) { return JSONToEntityRef(JSONNode(text)); }

StrongRef<Entity> JSONToTargetFor(const Entity* owner, const JSONRef& ref, bool mayBeTransient) {
  StrongRef<Entity> target = JSONToEntityRef(ref);
  if (!target || target->isScheduledForDeletion()) return {};
  // An owner that isn't transient may refer to a transient target only if the caller allows it.
  if (!mayBeTransient && target->segment()->isTransient() && !owner->segment()->isTransient()) return {};
  const Asset *const from = owner->asset(), *const to = target->asset();
  // An owner without an asset may refer to any asset. Otherwise the target must be in the same
  // asset or in one referenced directly: if A references B and B references C, an owner in A can
  // reach B through this, but not C.
  if (!from || from == to || (to && from->isAssetRefd(to, /*directOnly*/ true))) return target;
  return {};
}
}
