#pragma once
// Ends entities that a replay has taken back or a segment has released, and that counting alone would keep for ever.
#include <vector>

namespace Qv {
class Entity;

// Those of the entities that only others of them hold let go of each other, and so they end. When a later replay makes
// them again, their records bring the references back. Answers whether there were any.
bool breakOwnerCircles(const std::vector<Entity*>& entities);
}
