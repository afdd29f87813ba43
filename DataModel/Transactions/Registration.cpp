#include "DataModel/Registration.h"
#include "DataModel/Transactions/TextCommands/TextCmdTestTransaction.h"
#include "DataModel/Transactions/TransactionStepCache.h"
#include "DataModel/Transactions/UnitTests/TransactionsUnitTests.h"

namespace Qv {
namespace {
void registerInterfaces() {
  static InterfaceRegister stepCacher("Qv::ITransactionStepCacher",
                                      &ITransactionStepCacher::queryInterfaceOrGetInterfaces);
  static InterfaceRegister userCache("Qv::TransactionStepUserCache",
                                     &TransactionStepUserCache::queryInterfaceOrGetInterfaces);
}

void registerCommands() {
  static TextCommandSubjectAreaTestTransaction testTransaction;
  static TextCmdTestTransactionStartMgr startMgr;
  static TextCmdTestTransactionStopMgr stopMgr;
  static TextCmdTestTransactionStart start;
  static TextCmdTestTransactionCommit commit;
  static TextCmdTestTransactionAbort abort;
  static TextCmdTestTransactionUndo undo;
  static TextCmdTestTransactionRedo redo;
  static TextCmdTestTransactionList list;

  static TextCmdTestTransactionModifyPacketTransactor modifyPacketTransactor;
  static TextCmdTestTransactionDisplayPacketTransactor displayPacketTransactor;
  static TextCmdTestTransactionCreateTransactedString createTransactedString;
  static TextCmdTestTransactionModifyTransactedString modifyTransactedString;
  static TextCmdTestTransactionDeleteTransactedString deleteTransactedString;
  static TextCmdTestTransactionListTransactedString listTransactedString;
}

void registerUnitTests() {
  static TesttransactionAbortUnitTests abort;
  static TesttransactionBulletinUnitTests bulletin;
  static TesttransactionCommitUnitTests commit;
  static TesttransactionGeneralUnitTests general;
  static TesttransactionPacketUnitTests packet;
  static TesttransactionUndoUnitTests undo;
  static TesttransactionUnitTests transaction;
}
}

void registerTransactions() {
  registerInterfaces();
  registerCommands();
  registerUnitTests();
}
}
