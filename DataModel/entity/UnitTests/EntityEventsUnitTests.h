#pragma once
// Built-in tests: which observers are told when entities change or end.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
QV_UNIT_TEST(crossDocEntityObserverUnitTest, UnitTest);
QV_UNIT_TEST(derivedEntityObserverUnitTest, UnitTest);
QV_UNIT_TEST(entityEventsUnitTest, UnitTest, UnitTest::c_buildAcceptance, 300);
QV_UNIT_TEST(entityObserverUnitTest, UnitTest, UnitTest::c_buildAcceptance, 300);
}
