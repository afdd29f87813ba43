#pragma once
// Built-in tests of nested transactions on a manager without a document.
#include "DataModel/Utility/TestSupport/TransactionSteps.h"
#include "Platform/Commands/UnitTest.h"

namespace Qv {
class BulletinTransactor;
class TransactedString;
class Transaction;

// Gives each test a manager, and removes everything after the run.
class TransactionsUnitTest : public UnitTest, protected TransactionSteps {
public:
  using UnitTest::UnitTest;
  void runInFixture() override;

protected:
  void makeManager();
  void destroyManager();

  // Makes a string. When no transactor is given, the string gets one of its own.
  TransactedString* newString(const std::string& id, const std::wstring& value,
                              BulletinTransactor* transactor = nullptr);
  TransactedString* newString(const std::string& id);  // the id is also the value
  TransactedString* newChangedString(const std::string& id);
};

// For tests that begin alike: T0 with a string, a committed child C0 with another string, and a third string after C0.
class NestedTransactionsUnitTest : public TransactionsUnitTest {
protected:
  using TransactionsUnitTest::TransactionsUnitTest;
  void open(const std::string& idPrefix, bool shareTransactor);

  Transaction *t0 = nullptr, *c0 = nullptr;
  TransactedString *tString0 = nullptr, *tString1 = nullptr, *tString2 = nullptr;
  std::wstring strValue0, strValue1;
};

QV_UNIT_TEST(transactionAbortUnitTests, NestedTransactionsUnitTest);
QV_UNIT_TEST(transactionBulletinUnitTests, TransactionsUnitTest);
QV_UNIT_TEST(transactionCommitUnitTests, NestedTransactionsUnitTest);
QV_UNIT_TEST(transactionGeneralUnitTests, TransactionsUnitTest);
QV_UNIT_TEST(transactionPacketUnitTests, TransactionsUnitTest);
QV_UNIT_TEST(transactionUndoUnitTests, NestedTransactionsUnitTest);
QV_UNIT_TEST(transactionUnitTests, TransactionsUnitTest);
}
