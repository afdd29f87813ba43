#pragma once

namespace Qv::Bench {
// Reports copy and paste: of all entities of a segment into another asset, and of one among them.
void timeCopyAndPaste(unsigned int entities);
}
