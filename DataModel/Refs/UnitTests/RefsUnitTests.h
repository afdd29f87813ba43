#pragma once
// Built-in tests: how the kinds of references compare, and that they reach across segments and documents.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
QV_UNIT_TEST(refsCrossDocNested, UnitTest);
QV_UNIT_TEST(refsCrossSegmentEntity, UnitTest);
QV_UNIT_TEST(refsUnitTest0Binary, UnitTest);
QV_UNIT_TEST(refsUnitTest0XML, UnitTest);
}
