#pragma once
// Built-in tests of copy and paste.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
QV_UNIT_TEST(CloneEmployeeSampleUnitTest, UnitTest);
QV_UNIT_TEST(CloneEntityAsBaseMetaTypeTest, UnitTest);
}
