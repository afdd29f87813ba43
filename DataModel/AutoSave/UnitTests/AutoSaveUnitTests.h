/*
 * Declares the auto-save tests; each one's run() is defined separately.
 */
#pragma once
#include "Platform/Commands/UnitTest.h"

namespace Qv {
QV_UNIT_TEST(autoSaveBasicUnitTest, UnitTest);
QV_UNIT_TEST(autoSaveFileListUnitTest, UnitTest);
}
