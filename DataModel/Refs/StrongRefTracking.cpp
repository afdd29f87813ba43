#include "DataModel/Refs/StrongRefTracking.h"

#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/BugAlert.h"

#include <algorithm>
#include <vector>

namespace Qv {
constinit bool StrongRefTracking::s_bTracking = false;

namespace {
struct TrackedTarget {
  long long id;      // -1: any
  std::string name;  // the name of the meta type; empty for any type

  // A dying entity can't tell its meta type, so its name is empty and matches any entry with its id.
  bool matches(long long entityId, const std::string& entityName) const {
    if (id == -1) return name == entityName;
    return id == entityId && (name.empty() || entityName.empty() || name == entityName);
  }
  bool operator==(const TrackedTarget&) const = default;
};

// A list is enough: it has few entries, and only while somebody debugs.
std::vector<TrackedTarget>& trackedTargets() {
  static auto& targets = *new std::vector<TrackedTarget>;
  return targets;
}
}

void StrongRefTracking::start(long long entityId, const std::string& metaTypeName) {
  const TrackedTarget target{entityId, metaTypeName};
  auto& targets = trackedTargets();
  if (std::find(targets.begin(), targets.end(), target) == targets.end()) targets.push_back(target);
  s_bTracking = true;
}

void StrongRefTracking::stop() { s_bTracking = false; }
void StrongRefTracking::removeAll() { trackedTargets().clear(); }
void StrongRefTracking::remove(long long entityId, const std::string& metaTypeName) {
  std::erase_if(trackedTargets(), [&](const TrackedTarget& target) { return target.matches(entityId, metaTypeName); });
}

void StrongRefTracking::checkTarget(const RefCounted* targetEntity) {
  if (!targetEntity || trackedTargets().empty() || !targetEntity->isSameOrDerivedFrom(Entity::interfaceId())) return;
  const auto* const entity = static_cast<const Entity*>(targetEntity);
  const Segment* const segment = entity->segment();
  if (entity->isCreating() || (segment && segment->isBulkLoading())) return;
  const std::string name = entity->isDestroying() ? std::string() : entity->metaType()->name();
  for (const TrackedTarget& target : trackedTargets())
    if (target.matches(static_cast<long long>(entity->id()), name)) {
      QV_ALERT("false");
      return;
    }
}
}
