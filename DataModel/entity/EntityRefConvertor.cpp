#include "DataModel/entity/EntityRefConvertor.h"

#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/TextCommandsContext.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"

#include <boost/lexical_cast/try_lexical_convert.hpp>

namespace Qv::EntityRefConvertor {
namespace {
constexpr int64 byRootName = -1;

const UniqueString* segmentKind() {
  static const UniqueString* const kind = UniqueString::find("segment", /*create*/ true);
  return kind;
}

Segment* segmentOf(unsigned int handle) {
  const UniqueString* pKind = nullptr;
  void* pSegment = nullptr;
  const bool isSegment =
      TextCommandsContext::get().getQualifiedPointer(handle, pKind, pSegment) && pKind == segmentKind();
  return isSegment ? static_cast<Segment*>(pSegment) : nullptr;
}

StrongRef<Entity> find(const Segment& segment, int64 entityId, const std::string& rootId) {
  if (entityId != byRootName) return segment.entity(static_cast<uint64>(entityId));
  return rootId.empty() ? StrongRef<Entity>() : segment.rootEntity(rootId);
}
}

bool RefToIds(StrongRef<Entity> ref, Segment** ppSegment, unsigned int& segId, int64& entityId, std::string& rootId) {
  const Entity* const pEntity = ref.target();
  if (!pEntity || !pEntity->segment()) return false;
  rootId = pEntity->segment()->impl()->firstRootName(pEntity);
  entityId = pEntity->hasRootNames() ? byRootName : static_cast<int64>(pEntity->id());
  segId = pEntity->segment()->sessionWideID();
  if (ppSegment) *ppSegment = pEntity->segment();
  return true;
}

std::wstring EntityRefToString(StrongRef<Entity> ref) {
  unsigned int segId = 0;
  int64 entityId = 0;
  std::string rootId;
  if (!RefToIds(ref, nullptr, segId, entityId, rootId) || (entityId == byRootName && rootId.empty())) return {};
  return Strings::groupStrings(
      {std::to_wstring(segId), entityId == byRootName ? ToIString(rootId) : std::to_wstring(entityId)});
}

bool StringToIds(std::wstring text, Segment** ppSegment, unsigned int& segId, int64& entityId, std::string& rootId) {
  std::vector<std::wstring> items;
  if (!Strings::ungroupStrings(text, items)) items = {text};
  if (items.empty()) return false;
  unsigned int handle = 0;
  Segment* pSegment = nullptr;
  if (items.size() == 1)
    pSegment = static_cast<Segment*>(TextCommandsContext::get().getCurrentObject(segmentKind(), /*workspace*/ -1));
  else if (boost::conversion::try_lexical_convert(items[0], handle))
    pSegment = segmentOf(handle);
  const std::wstring& id = items.size() == 1 ? items[0] : items[1];
  if (!pSegment || id.empty()) return false;
  int64 number = byRootName;
  const bool isId = boost::conversion::try_lexical_convert(id, number) && number != byRootName;
  entityId = isId ? number : byRootName;
  rootId = isId ? std::string() : ToHString(id);
  segId = pSegment->sessionWideID();
  if (ppSegment) *ppSegment = pSegment;
  return true;
}

StrongRef<Entity> StringToEntityRef(std::wstring text) {
  Segment* pSegment = nullptr;
  unsigned int segId = 0;
  int64 entityId = 0;
  std::string rootId;
  return StringToIds(text, &pSegment, segId, entityId, rootId) ? find(*pSegment, entityId, rootId) : nullptr;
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

std::string EntityRefToJSON(StrongRef<Entity> ref) {
  JSONNode node;
  EntityRefToJSON(ref, node);
  return node.stringify(/*indented*/ false);
}

StrongRef<Entity> JSONToEntityRef(JSONRef ref) {
  int64 segId = 0, entityId = 0;
  std::string rootId;
  if (!ref["segId"].get(segId) || !ref["entityId"].get(entityId) || !ref["rootId"].get(rootId)) return {};
  const Segment* const pSegment = segmentOf(static_cast<unsigned int>(segId));
  return pSegment ? find(*pSegment, entityId, rootId) : nullptr;
}

StrongRef<Entity> JSONToEntityRef(JSONNode node) { return JSONToEntityRef(node.ref()); }
StrongRef<Entity> JSONToEntityRef(const std::string& text) { return JSONToEntityRef(JSONNode(text)); }
}
