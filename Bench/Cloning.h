#pragma once

namespace Qv::Bench {
// Reports how long copy and paste take: of all entities of a segment into another asset, and of a single one.
void timeCopyAndPaste(unsigned int entities);
}
