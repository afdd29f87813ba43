#pragma once
// Built-in tests of the references between assets, and of loading single segments.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
QV_UNIT_TEST(CloseAllUnreferencedAssetsUnitTest, UnitTest, c_acceptance, 0, "Platinum");
QV_UNIT_TEST(CrossAssetReferenceUnitTest, UnitTest, c_buildAcceptance, 300, "Platinum");
QV_UNIT_TEST(TestSpecificSegmentLoad, UnitTest, c_acceptance, 0, "Platinum");
QV_UNIT_TEST(TriggerXAssetRefEventUnitTest, UnitTest, c_acceptance, 0, "Platinum");
QV_UNIT_TEST(cyclicCrossAssetReferenceUnitTestBinary, UnitTest, c_acceptance, 0, "Platinum");
QV_UNIT_TEST(cyclicCrossAssetReferenceUnitTestXML, UnitTest, c_acceptance, 0, "Platinum");
}
