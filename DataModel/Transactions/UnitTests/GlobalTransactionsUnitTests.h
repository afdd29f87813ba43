#pragma once
// Built-in tests of transactions that span several documents, and of how they meet the history of each.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
class GlobalTransactionsUnitTest : public UnitTest {
public:
  explicit GlobalTransactionsUnitTest(const char* name);
  void run() override;  // nothing while entities are not transacted

protected:
  virtual void runWithTransactions() = 0;
};

#define QV_GLOBAL_TRANSACTIONS_TEST(name)                \
  class Test##name : public GlobalTransactionsUnitTest { \
  public:                                                \
    Test##name() : GlobalTransactionsUnitTest(#name) {}  \
                                                         \
  private:                                               \
    void runWithTransactions() override;                 \
  };
QV_GLOBAL_TRANSACTIONS_TEST(globalTxnBasicUnitTest1)
QV_GLOBAL_TRANSACTIONS_TEST(globalTxnBasicUnitTest2)
QV_GLOBAL_TRANSACTIONS_TEST(globalTxnBasicUnitTest3)
QV_GLOBAL_TRANSACTIONS_TEST(globalTxnBasicUnitTest4)
QV_GLOBAL_TRANSACTIONS_TEST(globalTxnMultipleDocuments0)
QV_GLOBAL_TRANSACTIONS_TEST(globalTxnMultipleDocumentsClose)
QV_GLOBAL_TRANSACTIONS_TEST(globalTxnNestedMultipleDocuments0)
QV_GLOBAL_TRANSACTIONS_TEST(globalTxnNestedMultipleDocumentsAbort)
QV_GLOBAL_TRANSACTIONS_TEST(globalTxnNestedUnitTest)
QV_GLOBAL_TRANSACTIONS_TEST(globalTxnTrimDoneChangesWhenDeleteAssetUnitTest)
QV_GLOBAL_TRANSACTIONS_TEST(globalTxnTrimUndoneChangesWhenCommitNewTxnUnitTest)
QV_GLOBAL_TRANSACTIONS_TEST(globalTxnTrimUndoneChangesWhenDeleteAssetUnitTest)
#undef QV_GLOBAL_TRANSACTIONS_TEST
}
