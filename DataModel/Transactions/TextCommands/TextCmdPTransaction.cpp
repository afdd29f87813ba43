/*
 * Runs start, commit, abort, undo and redo on the transaction manager of the active asset's
 * document. A command gets the manager through a helper, which also prepares the asset and checks
 * that the document may transact, and then carries out the operation if it is possible. Problems
 * found by the helpers are thrown as exceptions, while those the commands find themselves give
 * code 1 with a message. Success answers "1".
 */
#include "DataModel/Transactions/TextCommands/TextCmdPTransaction.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
namespace {
// The manager of the active document, or null when the options disable transactions: then edits go ahead without them.
TransactionMgr* activeManager() {
  std::wstring error;
  Asset* const asset = Utility::getActiveAsset(error);
  if (!asset) throw Exception(error);
  Utility::initializeAsset(asset);  // also begins the history of the document
  TransactionMgr* const mgr = asset->document()->transactionMgr();
  if (!mgr || !mgr->currentTransaction()) {
    // With transactions disabled, a missing history is expected and gives null; with them enabled,
    // it is an error.
    if (!TransactionOptionGroup::transactionEnable()) return nullptr;
    throw Exception(L"The document has no transactions");
  }
  // An empty text means no refusal. The check comes last because it needs a manager.
  if (const std::wstring refusal = Occupation::refusal(Occupation::eTransact, mgr); !refusal.empty())
    throw Exception(refusal);
  return mgr;
}

// Abort, undo and redo can't go ahead without a manager, so null becomes an exception here. The
// document must also pass requireUnused, which start and commit don't ask for.
TransactionMgr* managerForReplay() {
  TransactionMgr* const mgr = activeManager();
  if (!mgr) throw Exception(L"The document has no transactions");
  Utility::requireUnused(mgr->document());
  return mgr;
}
}

TextCommandSubjectAreaPTransaction::TextCommandSubjectAreaPTransaction()
    : TextCommandSubjectArea(L"PTransaction", L"Transaction commands operating on the active asset", true) {}

TextCmdPTransactionStart::TextCmdPTransactionStart()
    : TextCommand(L"PTransaction", L"Start", L"<UserName> Start a transaction with specified user name") {}

TextCommandResult TextCmdPTransactionStart::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"Need to specify a user name for the transaction"};
  // Without a manager the start is skipped and the answer is still "1", so callers see the same
  // reply with transactions disabled.
  if (TransactionMgr* const mgr = activeManager()) mgr->start(parameters[0], L"", Change::eIdentified, L"", L"");
  return {0, L"1"};
}

TextCmdPTransactionCommit::TextCmdPTransactionCommit()
    : TextCommand(L"PTransaction", L"Commit", L"Commit current transaction") {}

TextCommandResult TextCmdPTransactionCommit::onExecute(const TextCommandParameters&) {
  TransactionMgr* const mgr = activeManager();
  // Matches start: with transactions disabled there is nothing to commit, and that counts as
  // success.
  if (!mgr) return {0, L"1"};
  if (!mgr->hasActiveTransaction()) return {1, L"There is no transaction to commit"};
  mgr->commit(/*handOverChildren*/ false);
  return {0, L"1"};
}

TextCmdPTransactionAbort::TextCmdPTransactionAbort()
    : TextCommand(L"PTransaction", L"Abort", L"Abort current transaction") {}

TextCommandResult TextCmdPTransactionAbort::onExecute(const TextCommandParameters&) {
  TransactionMgr* const mgr = managerForReplay();
  if (!mgr->hasActiveTransaction()) return {1, L"There is no transaction to abort"};
  mgr->abort(/*handOverChildren*/ false);
  return {0, L"1"};
}

TextCmdPTransactionUndo::TextCmdPTransactionUndo()
    : TextCommand(L"PTransaction", L"Undo", L"Undo current transaction") {}

TextCommandResult TextCmdPTransactionUndo::onExecute(const TextCommandParameters&) {
  TransactionMgr* const mgr = managerForReplay();
  // Tested up front, so that having nothing to undo gives a message instead of a call to undo.
  if (!mgr->canUndo()) return {1, L"There is nothing to undo"};
  mgr->undo(nullptr);
  return {0, L"1"};
}

TextCmdPTransactionRedo::TextCmdPTransactionRedo()
    : TextCommand(L"PTransaction", L"Redo", L"Redo current transaction") {}

TextCommandResult TextCmdPTransactionRedo::onExecute(const TextCommandParameters&) {
  TransactionMgr* const mgr = managerForReplay();
  if (!mgr->canRedo()) return {1, L"There is nothing to redo"};
  mgr->redo(nullptr);
  return {0, L"1"};
}
}
