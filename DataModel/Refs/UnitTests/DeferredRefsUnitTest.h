#pragma once
// Built-in tests of references whose targets are loaded only when somebody asks for them.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
QV_UNIT_TEST(deferredRefsInterDocBinary, UnitTest, c_acceptance, 0, "Platinum");
QV_UNIT_TEST(deferredRefsInterDocUndoRedo, UnitTest, c_dataModel, 0, "Platinum");
QV_UNIT_TEST(deferredRefsInterThreeDocsBinary, UnitTest, c_dataModel, 0, "Platinum");
QV_UNIT_TEST(deferredRefsIntraDocCrossAssetBinary, UnitTest, c_acceptance, 0, "Platinum");
QV_UNIT_TEST(deferredRefsIntraDocUndoRedo, UnitTest, c_dataModel, 0, "Platinum");
}
