#pragma once
// Built-in tests: members of every kind, found by their ids and read back from files.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
QV_UNIT_TEST(derivedValueMetaTypeUnitTest, UnitTest);
QV_UNIT_TEST(memberSimplePersonUnitTestBinary, UnitTest);
QV_UNIT_TEST(memberWorkerSampleUnitTest, UnitTest);
QV_UNIT_TEST(nestedMemberMapUnitTestXML, UnitTest);
QV_UNIT_TEST(postAssetLoadForValueMetaTypeUnitTest, UnitTest);
}
