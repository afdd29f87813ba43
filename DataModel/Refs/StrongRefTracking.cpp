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
  std::string name;  // of the meta type; empty: any

  // A dying entity can't tell its meta type, so its name is empty and matches any entry with its id.
  bool matches(long long entityId, const std::string& entityName) const {
    if (id == -1) return name == entityName;
    return id == entityId && (name.empty() || entityName.empty() || name == entityName);
  }
  bool operator==(const TrackedTarget&) const = default;
};

// Few entries, and only while somebody debugs.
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
  std::erase(trackedTargets(), TrackedTarget{entityId, metaTypeName});
}

void StrongRefTracking::checkTarget(const RefCounted* pTarget) {
  if (!pTarget || trackedTargets().empty() || !pTarget->isSameOrDerivedFrom(Entity::interfaceId())) return;
  const auto* const pEntity = static_cast<const Entity*>(pTarget);
  const Segment* const pSegment = pEntity->segment();
  if (pEntity->isCreating() || (pSegment && pSegment->isBulkLoading())) return;
  const std::string name = pEntity->isDestroying() ? std::string() : pEntity->metaType()->name();
  for (const TrackedTarget& target : trackedTargets())
    if (target.matches(static_cast<long long>(pEntity->id()), name)) {
      QV_ALERT("false");
      return;
    }
}
}
