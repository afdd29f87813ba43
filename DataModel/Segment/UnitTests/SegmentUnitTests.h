#pragma once
// Built-in tests of what packages hold of segments.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
QV_UNIT_TEST(SegmentationUnitTest, UnitTest);
QV_UNIT_TEST(XSegRefTableUnitTest, UnitTest);

void registerTestMetaTypes();  // registers six types without a class, for tests that look types up by name
}
