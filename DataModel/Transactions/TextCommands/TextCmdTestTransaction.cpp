/*
 * Drives a separate transaction manager from text commands, to exercise transactions with the
 * sample transactors. StartMgr puts a manager and its packet transactor into
 * TestTransactionContext, and later commands take them from there, while strings are found by id
 * in their process-wide registry. StartMgr therefore has to come before the transaction commands
 * and before the creation of strings, but listing, changing and deleting strings works without a
 * manager. A typical run is StartMgr, Start, CreateTransactedString, Commit, Undo, Redo.
 */
#include "DataModel/Transactions/TextCommands/TextCmdTestTransaction.h"

#include "DataModel/Transactions/Samples/BulletinTransactor.h"
#include "DataModel/Transactions/Samples/PacketTransactor.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
// Shared, so that the commands that need a manager give the same answer and name the command to
// run first.
TextCommandResult noManager() {
  return {1, L"Need to start transaction system using TestTransaction.StartMgr command"};
}

// Calls the function with the manager, if one was started. A manager that was started while transactions were disabled
// has no current transaction, and can't be used either.
template <class Function>
TextCommandResult onManager(Function&& function) {
  TransactionMgr* mgr = TestTransactionContext::instance().transactionMgr();
  if (!mgr || !mgr->currentTransaction()) return noManager();
  // Called at once, so lambdas may capture locals by reference. What the function returns is
  // dropped, and success is an empty result.
  function(mgr);
  return {};
}

// Looks the string up by id at each call and passes the raw pointer on. The pointer isn't touched
// after the function returns, which lets the function delete the string.
template <class Function>
TextCommandResult onString(const std::wstring& id, Function&& function) {
  TransactedString* string = TransactedString::get(ToHString(id));
  if (!string) return {1, L"No string is founded with the Id"};
  function(string);
  return {};
}

bool stopManager() {  // returns false when there is none
  TestTransactionContext& context = TestTransactionContext::instance();
  TransactionMgr* const mgr = context.transactionMgr();
  if (!mgr) return false;
  // The context lets go of the manager first. Otherwise its destructor would destroy the manager a
  // second time at exit, and commands could still reach the packet transactor.
  context.transactionMgr(nullptr);
  mgr->stopTransacting();
  mgr->destroy();
  return true;
}
}

TextCommandSubjectAreaTestTransaction::TextCommandSubjectAreaTestTransaction()
    : TextCommandSubjectArea(L"TestTransaction", L"A set of low level commands to test the transaction system", true) {}

TextCmdTestTransactionStartMgr::TextCmdTestTransactionStartMgr()
    : TextCommand(L"TestTransaction", L"StartMgr", L"Start the transaction system") {}

TextCommandResult TextCmdTestTransactionStartMgr::onExecute(const TextCommandParameters&) {
  // The context holds one manager, so an earlier one is stopped first. That there was none is no
  // error here, unlike in StopMgr.
  stopManager();
  TransactionMgr* mgr = TransactionMgr::make(nullptr);
  mgr->startTransacting();
  // Comes last, so the packet transactor is created on a manager that has already started.
  TestTransactionContext::instance().transactionMgr(mgr);
  return {};
}

TextCmdTestTransactionStopMgr::TextCmdTestTransactionStopMgr()
    : TextCommand(L"TestTransaction", L"StopMgr", L"Stop the transaction system.") {}

TextCommandResult TextCmdTestTransactionStopMgr::onExecute(const TextCommandParameters&) {
  return stopManager() ? TextCommandResult() : noManager();
}

TextCmdTestTransactionStart::TextCmdTestTransactionStart()
    : TextCommand(L"TestTransaction", L"Start", L"<UserName> Start a transaction with specified user name") {}

TextCommandResult TextCmdTestTransactionStart::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"Need to specify a user name for the transaction"};
  return onManager([&](TransactionMgr* mgr) { mgr->start(parameters[0], L"", Change::eIdentified, L"", L""); });
}

TextCmdTestTransactionCommit::TextCmdTestTransactionCommit()
    : TextCommand(L"TestTransaction", L"Commit", L"Commit current transaction") {}

TextCommandResult TextCmdTestTransactionCommit::onExecute(const TextCommandParameters&) {
  return onManager([](TransactionMgr* mgr) { mgr->commit(false); });
}

TextCmdTestTransactionAbort::TextCmdTestTransactionAbort()
    : TextCommand(L"TestTransaction", L"Abort", L"Abort current transaction") {}

TextCommandResult TextCmdTestTransactionAbort::onExecute(const TextCommandParameters&) {
  return onManager([](TransactionMgr* mgr) { mgr->abort(false); });
}

TextCmdTestTransactionUndo::TextCmdTestTransactionUndo()
    : TextCommand(L"TestTransaction", L"Undo", L"Undo current transaction") {}

TextCommandResult TextCmdTestTransactionUndo::onExecute(const TextCommandParameters&) {
  return onManager([](TransactionMgr* mgr) { mgr->undo(nullptr); });
}

TextCmdTestTransactionRedo::TextCmdTestTransactionRedo()
    : TextCommand(L"TestTransaction", L"Redo", L"Redo current transaction") {}

TextCommandResult TextCmdTestTransactionRedo::onExecute(const TextCommandParameters&) {
  return onManager([](TransactionMgr* mgr) { mgr->redo(nullptr); });
}

TextCmdTestTransactionList::TextCmdTestTransactionList()
    : TextCommand(L"TestTransaction", L"List", L"List transactions") {}

TextCommandResult TextCmdTestTransactionList::onExecute(const TextCommandParameters&) {
  const TransactionMgr* mgr = TestTransactionContext::instance().transactionMgr();
  // Tested here and not through onManager, because that returns no text on success.
  if (!mgr || !mgr->currentTransaction()) return noManager();
  return {0, L"Current Transaction: " + mgr->currentTransaction()->toString() + L"\r\nDetails:\r\n" +
                 mgr->sessionTransaction()->toDetailedString(0)};
}

TextCmdTestTransactionModifyPacketTransactor::TextCmdTestTransactionModifyPacketTransactor()
    : TextCommand(L"TestTransaction", L"ModifyPacketTransactor", L"Modify the value of packet transactor") {}

TextCommandResult TextCmdTestTransactionModifyPacketTransactor::onExecute(const TextCommandParameters&) {
  // Doesn't ask for a current transaction: the context has a packet transactor as long as a
  // manager is set, even if transactions were disabled when it started.
  PacketTransactor* transactor = TestTransactionContext::instance().packetTransactor();
  if (!transactor) return {1, L"No packet transactor"};
  transactor->modify();
  return {};
}

TextCmdTestTransactionDisplayPacketTransactor::TextCmdTestTransactionDisplayPacketTransactor()
    : TextCommand(L"TestTransaction", L"DisplayPacketTransactor", L"Show current value of packet transactor") {}

TextCommandResult TextCmdTestTransactionDisplayPacketTransactor::onExecute(const TextCommandParameters&) {
  const PacketTransactor* transactor = TestTransactionContext::instance().packetTransactor();
  if (!transactor) return {1, L"No packet transactor"};
  return {0, transactor->toString()};
}

TextCmdTestTransactionCreateTransactedString::TextCmdTestTransactionCreateTransactedString()
    : TextCommand(L"TestTransaction", L"CreateTransactedString",
                  L"<Id> Create a transacted string with specified Id and random numeric value") {}

TextCommandResult TextCmdTestTransactionCreateTransactedString::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"Need to specify an Id to create a transacted string"};
  const std::string id = ToHString(parameters[0]);
  // The constructor checks for a duplicate id only after it has recorded the creation, so a
  // duplicate is refused beforehand.
  if (TransactedString::get(id)) return {1, L"There is a string with the Id already"};
  return onManager([&](TransactionMgr* mgr) {
    // Each string gets a transactor of its own. It isn't silent, so the constructor makes an
    // eCreate bulletin.
    auto* string = new TransactedString(new BulletinTransactor(mgr), L"", id, /*silent*/ false);
    // Reuses the eCreate bulletin, so the creation and the first number are one record: undo saves
    // the number and deletes the string, and redo recreates it with that number.
    string->randomlyChangeString();
  });
}

TextCmdTestTransactionModifyTransactedString::TextCmdTestTransactionModifyTransactedString()
    : TextCommand(L"TestTransaction", L"ModifyTransactedString",
                  L"<Id> Modify the transacted string with specified Id") {}

TextCommandResult TextCmdTestTransactionModifyTransactedString::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"Need to specify an Id to modify a transacted string"};
  // No manager is needed. A string whose transactor is gone still gets a new value, but no
  // bulletin is made.
  return onString(parameters[0], [](TransactedString* string) { string->randomlyChangeString(); });
}

TextCmdTestTransactionDeleteTransactedString::TextCmdTestTransactionDeleteTransactedString()
    : TextCommand(L"TestTransaction", L"DeleteTransactedString",
                  L"<Id> Delete the transacted string with specified Id") {}

TextCommandResult TextCmdTestTransactionDeleteTransactedString::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"Need to specify an Id to delete a transacted string"};
  // The destructor does the recording, unless the string is silent: an eCreate bulletin turns into
  // eZombie and an eModify one into eDelete, while a string without a bulletin gets a new eDelete
  // one if it still has a transactor.
  return onString(parameters[0], [](TransactedString* string) { delete string; });
}

TextCmdTestTransactionListTransactedString::TextCmdTestTransactionListTransactedString()
    : TextCommand(L"TestTransaction", L"ListTransactedString", L"List all transacted string") {}

TextCommandResult TextCmdTestTransactionListTransactedString::onExecute(const TextCommandParameters&) {
  // Works without a manager; the text is empty if no string is registered.
  return {0, TransactedString::listAll()};
}
}
