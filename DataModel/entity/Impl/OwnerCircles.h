#pragma once
// Ends entities that own each other in a circle. Counting references alone would keep them for ever.
#include <vector>

namespace Qv {
class Entity;

// Finds the entities in the list that are held only by other entities in the list. Clears the references between them,
// so that they are destroyed. If a later replay makes these entities again, it also restores the references. Returns
// true when there were such entities.
bool breakOwnerCircles(const std::vector<Entity*>& entities);
}
