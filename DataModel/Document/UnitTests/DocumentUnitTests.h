#pragma once
// Built-in tests of documents. They cover lookups, copies of assets, the events of a save, and a load.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
QV_UNIT_TEST(TestGetDocumentBySessionWideId, UnitTest);
QV_UNIT_TEST(copyAssetsToDocNonPersistedMembersInAssetUnitTests, UnitTest);
QV_UNIT_TEST(documentEventTest, UnitTest);
QV_UNIT_TEST(documentLoadEmptyBulkDataUnitTests, UnitTest, c_buildAcceptance, 300);
}
