#pragma once
// Ends entities that a replay has taken back or a segment has released, and that counting alone would keep for ever.
#include <vector>

namespace Qv {
class Entity;

// Finds the entities that nothing outside the list holds any more, and clears the references between them, so that they
// end. When a later replay makes them again, it restores the references too. Answers whether there were any.
bool breakOwnerCircles(const std::vector<Entity*>& entities);
}
