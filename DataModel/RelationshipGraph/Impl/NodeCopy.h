#pragma once
#include "Platform/Graph/Graph.h"

namespace Qv {
class LastChanges;

// Makes a computed or a plain copy of the node's file, unless there is one, and records it as the node's x-ref file
// path. A node without a file is left alone. When a plain copy can't be made, the path becomes empty. When a computed
// copy can't be made, the path stays and an exception is thrown. The first form is for many nodes of one graph.
void giveNodeItsCopy(const std::shared_ptr<DocumentNode>&, bool computed, LastChanges&);
void giveNodeItsCopy(const std::shared_ptr<DocumentNode>&, bool computed);
}
