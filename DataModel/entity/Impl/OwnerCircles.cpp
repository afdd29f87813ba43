/*
 * Finds entities without an outside owner by subtracting the references within the list from the
 * reference counts. Entities with a count left over stay, along with all that they reach in the
 * list. The others lose their references to each other.
 */
#include "DataModel/entity/Impl/OwnerCircles.h"

#include "DataModel/Visitor/StrongRefsVisitor.h"
#include "DataModel/entity/Entity.h"

#include <unordered_map>

namespace Qv {
bool breakOwnerCircles(const std::vector<Entity*>& entities) {
  struct Owner {
    int countFromOutside;
    std::vector<StrongRefBase*> refsToOthers;
  };
  std::unordered_map<const RefCounted*, Owner> owners;
  for (const Entity* const entity : entities) owners.try_emplace(entity, Owner{entity->refCount(), {}});
  StrongRefsVisitor visitor;
  for (Entity* const entity : entities)
    for (StrongRefBase* const ref : visitor.refsOf(entity)) {
      const auto target = ref->isXSeg() ? owners.end() : owners.find(ref->get());
      if (target == owners.end()) continue;
      // Two entities that own only each other go from 1 to 0. One more holder elsewhere leaves 1,
      // so both stay.
      --target->second.countFromOutside;
      owners.at(entity).refsToOthers.push_back(ref);
    }

  // Entities that are held from outside stay, with all entities that they own.
  std::vector<const RefCounted*> staying;
  for (const auto& [entity, owner] : owners)
    if (owner.countFromOutside > 0) staying.push_back(entity);
  while (!staying.empty()) {
    // An entity that was handled before is no longer in the map and gives an empty node, which
    // ends the walk around a circle.
    const auto owner = owners.extract(staying.back());
    staying.pop_back();
    if (!owner) continue;
    for (const StrongRefBase* const ref : owner.mapped().refsToOthers) staying.push_back(ref->get());
  }

  std::vector<StrongRef<Entity>> ending;  // keeps all entities until their references have been cleared
  for (Entity* const entity : entities)
    if (owners.contains(entity)) ending.emplace_back(entity);
  for (const auto& [entity, owner] : owners)
    for (StrongRefBase* const ref : owner.refsToOthers) ref->reset();
  return !ending.empty();
}
}
