#pragma once
// Built-in tests of transactions that span several documents, and of how they meet the history of each.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
class GlobalTransactionsUnitTest : public UnitTest {
public:
  using UnitTest::UnitTest;
  void runInFixture() override;  // does nothing while transactions are off, or without entities
};

QV_UNIT_TEST(globalTxnBasicUnitTest1, GlobalTransactionsUnitTest);
QV_UNIT_TEST(globalTxnBasicUnitTest2, GlobalTransactionsUnitTest);
QV_UNIT_TEST(globalTxnBasicUnitTest3, GlobalTransactionsUnitTest);
QV_UNIT_TEST(globalTxnBasicUnitTest4, GlobalTransactionsUnitTest);
QV_UNIT_TEST(globalTxnMultipleDocuments0, GlobalTransactionsUnitTest);
QV_UNIT_TEST(globalTxnMultipleDocumentsClose, GlobalTransactionsUnitTest);
QV_UNIT_TEST(globalTxnNestedMultipleDocuments0, GlobalTransactionsUnitTest);
QV_UNIT_TEST(globalTxnNestedMultipleDocumentsAbort, GlobalTransactionsUnitTest);
QV_UNIT_TEST(globalTxnNestedUnitTest, GlobalTransactionsUnitTest);
QV_UNIT_TEST(globalTxnTrimDoneChangesWhenDeleteAssetUnitTest, GlobalTransactionsUnitTest);
QV_UNIT_TEST(globalTxnTrimUndoneChangesWhenCommitNewTxnUnitTest, GlobalTransactionsUnitTest);
QV_UNIT_TEST(globalTxnTrimUndoneChangesWhenDeleteAssetUnitTest, GlobalTransactionsUnitTest);
}
