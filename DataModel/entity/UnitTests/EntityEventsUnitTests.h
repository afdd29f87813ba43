#pragma once
// Built-in tests: who is told of the changes and the end of entities.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
QV_UNIT_TEST(crossDocEntityObserverUnitTest, UnitTest);
QV_UNIT_TEST(derivedEntityObserverUnitTest, UnitTest);
QV_UNIT_TEST(entityEventsUnitTest, UnitTest, UnitTest::c_buildAcceptance, 300);
QV_UNIT_TEST(entityObserverUnitTest, UnitTest, UnitTest::c_buildAcceptance, 300);
}
