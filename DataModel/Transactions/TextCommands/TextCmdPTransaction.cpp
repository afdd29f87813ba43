#include "DataModel/Transactions/TextCommands/TextCmdPTransaction.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/TextCommandUtility.h"

namespace Qv {
namespace {
template <class Function>
TextCommandResult onActiveManager(Function&& function) {
  std::wstring error;
  const Asset* asset = Utility::getActiveAsset(error);
  if (!asset) return {1, error};
  function(asset->document()->transactionMgr());
  return {0, L"1"};
}
}

TextCommandSubjectAreaPTransaction::TextCommandSubjectAreaPTransaction()
    : TextCommandSubjectArea(L"PTransaction", L"Transaction commands operating on the active asset", true) {}

TextCmdPTransactionStart::TextCmdPTransactionStart()
    : TextCommand(L"PTransaction", L"Start", L"<UserName> Start a transaction with specified user name") {}

TextCommandResult TextCmdPTransactionStart::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"Need to specify a user name for the transaction"};
  return onActiveManager([&](TransactionMgr* mgr) { mgr->start(parameters[0], L"", Change::eIdentified, L"", L""); });
}

TextCmdPTransactionCommit::TextCmdPTransactionCommit()
    : TextCommand(L"PTransaction", L"Commit", L"Commit current transaction") {}

TextCommandResult TextCmdPTransactionCommit::onExecute(const TextCommandParameters&) {
  return onActiveManager([](TransactionMgr* mgr) { mgr->commit(false); });
}

TextCmdPTransactionAbort::TextCmdPTransactionAbort()
    : TextCommand(L"PTransaction", L"Abort", L"Abort current transaction") {}

TextCommandResult TextCmdPTransactionAbort::onExecute(const TextCommandParameters&) {
  return onActiveManager([](TransactionMgr* mgr) { mgr->abort(false); });
}

TextCmdPTransactionUndo::TextCmdPTransactionUndo()
    : TextCommand(L"PTransaction", L"Undo", L"Undo current transaction") {}

TextCommandResult TextCmdPTransactionUndo::onExecute(const TextCommandParameters&) {
  return onActiveManager([](TransactionMgr* mgr) { mgr->undo(nullptr); });
}

TextCmdPTransactionRedo::TextCmdPTransactionRedo()
    : TextCommand(L"PTransaction", L"Redo", L"Redo current transaction") {}

TextCommandResult TextCmdPTransactionRedo::onExecute(const TextCommandParameters&) {
  return onActiveManager([](TransactionMgr* mgr) { mgr->redo(nullptr); });
}
}
