#pragma once
// Built-in test: locking references compare like passive ones, and a thread that waits for a document wakes in time.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
QV_UNIT_TEST(lockingPassiveRefs, UnitTest);
}
