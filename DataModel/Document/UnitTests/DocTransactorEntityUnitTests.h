#pragma once
#include "Platform/Commands/UnitTest.h"

namespace Qv {
QV_UNIT_TEST(AddToRefdRWDocChainUnitTest, UnitTest);
}
