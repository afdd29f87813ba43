/*
 * Registers the interfaces, text commands, Python functions and unit tests that belong to
 * transactions. Almost everything is a function-local static object, so it is constructed when its
 * function first runs and lives until the program ends. registerTransactions is the single entry
 * point and calls the helpers, which are private to this source, one after the other. A second
 * call would construct nothing new, but would bind the Python functions again.
 */
#include "DataModel/Registration.h"

#include "DataModel/Transactions/Samples/MockComponent.h"
#include "DataModel/Transactions/TextCommands/TextCmdOptionsTransactions.h"
#include "DataModel/Transactions/TextCommands/TextCmdPTransaction.h"
#include "DataModel/Transactions/TextCommands/TextCmdTestTransaction.h"
#include "DataModel/Transactions/TransactionStepCache.h"
#include "DataModel/Transactions/UnitTests/GlobalTransactionsUnitTests.h"
#include "DataModel/Transactions/UnitTests/MockObjectsTransactionsUnitTests.h"
#include "DataModel/Transactions/UnitTests/TransactionsUnitTests.h"
#include "Platform/Commands/Scripting.h"

namespace Qv {
namespace {
// Each interface name is paired with the query function of its class. The names are plain strings
// that the compiler does not compare with the classes, so a renamed class needs its string changed
// by hand.
void registerInterfaces() {
  static InterfaceRegister stepCacher("Qv::ITransactionStepCacher",
                                      &ITransactionStepCacher::queryInterfaceOrGetInterfaces);
  static InterfaceRegister userCache("Qv::TransactionStepUserCache",
                                     &TransactionStepUserCache::queryInterfaceOrGetInterfaces);
}

void registerSamples() {
  // The result is dropped, so the call is made for its effect alone, and it comes before the
  // interface is registered.
  MockComponent::s_metaType();
  static InterfaceRegister component("Qv::MockComponent", &MockComponent::queryInterfaceOrGetInterfaces);
}

// The subject area stands first, so it is constructed before the commands and, as statics are
// destroyed in reverse order, outlives them. Local names such as abort hide the standard function
// inside this function only.
void registerTestTransactionCommands() {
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

void registerOptionCommands() {
  static TextCmdOptionsTransactions transactions;
  static TextCmdOptionsTransactEntities transactEntities;
  static TextCmdOptionsRandomTestRunTimes randomTestRunTimes;
  static TextCmdOptionsRandomTestMaxDocCount randomTestMaxDocCount;
  static TextCmdOptionsRandomTestCloudWorkflows randomTestCloudWorkflows;
}

// Each command type gets its own instantiation, and with it its own pair of static objects. A type
// must therefore be registered under one function name only: a second call with the same type
// would reuse the first info, ignore the new formats and merely bind again.
template <class Command>
void registerPTransactionCommand(const char* function, const char* argFormat = "", const char* paramFormat = "",
                                 const char** argNames = nullptr) {
  static Command command;
  static PythonTextCommandInfo info(argFormat, paramFormat, nullptr, nullptr, argNames, "d");
  info.bind(command, "vkn_server", function);
}

void registerPTransactionCommands() {
  static TextCommandSubjectAreaPTransaction transaction;
  const char* startArguments[] = {"userName", nullptr};
  // Only the start takes an argument, a string called userName. The other four rely on the empty
  // default formats and pass no names.
  registerPTransactionCommand<TextCmdPTransactionStart>("start_transaction", "s", "%s", startArguments);
  registerPTransactionCommand<TextCmdPTransactionCommit>("commit_transaction");
  registerPTransactionCommand<TextCmdPTransactionAbort>("abort_transaction");
  registerPTransactionCommand<TextCmdPTransactionUndo>("undo_transaction");
  registerPTransactionCommand<TextCmdPTransactionRedo>("redo_transaction");
}

// A new test class has to be given an object here. The objects are not used by name afterwards;
// constructing them is all that this function does.
void registerUnitTests() {
  static TestglobalTxnBasicUnitTest1 globalBasic1;
  static TestglobalTxnBasicUnitTest2 globalBasic2;
  static TestglobalTxnBasicUnitTest3 globalBasic3;
  static TestglobalTxnBasicUnitTest4 globalBasic4;
  static TestglobalTxnMultipleDocuments0 globalMultipleDocuments0;
  static TestglobalTxnMultipleDocumentsClose globalMultipleDocumentsClose;
  static TestglobalTxnNestedMultipleDocuments0 globalNestedMultipleDocuments0;
  static TestglobalTxnNestedMultipleDocumentsAbort globalNestedMultipleDocumentsAbort;
  static TestglobalTxnNestedUnitTest globalNested;
  static TestglobalTxnTrimDoneChangesWhenDeleteAssetUnitTest globalTrimDoneWhenDeleteAsset;
  static TestglobalTxnTrimUndoneChangesWhenCommitNewTxnUnitTest globalTrimUndoneWhenCommitNewTxn;
  static TestglobalTxnTrimUndoneChangesWhenDeleteAssetUnitTest globalTrimUndoneWhenDeleteAsset;

  static TestMockObjectsTransactionMgrUnitTest mockObjects;
  static TesttransactionAbortUnitTests abort;
  static TesttransactionBulletinUnitTests bulletin;
  static TesttransactionCommitUnitTests commit;
  static TesttransactionGeneralUnitTests general;
  static TesttransactionPacketUnitTests packet;
  static TesttransactionUndoUnitTests undo;
  static TesttransactionUnitTests transaction;
}
}

// No condition guards the samples, test commands or unit tests, so a program that calls this gets
// them together with the rest. The order of the calls is also the order of construction, and the
// reverse order of destruction at exit.
void registerTransactions() {
  registerInterfaces();
  registerSamples();
  registerTestTransactionCommands();
  registerOptionCommands();
  registerPTransactionCommands();
  registerUnitTests();
}
}
