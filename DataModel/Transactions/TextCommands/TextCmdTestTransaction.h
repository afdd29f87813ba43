/*
 * Declares the subject area of these commands and, with one macro line each, the commands
 * themselves. They form three sets: the manager's start and stop, the steps of a transaction with
 * undo, redo and a list, and test data to record, namely a packet transactor and transacted
 * strings.
 */
#pragma once
// The commands of the group "TestTransaction", which drive a transaction manager of their own.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaTestTransaction : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaTestTransaction();
};

QV_TEXT_COMMAND(TextCmdTestTransactionStartMgr);
QV_TEXT_COMMAND(TextCmdTestTransactionStopMgr);
QV_TEXT_COMMAND(TextCmdTestTransactionStart);
QV_TEXT_COMMAND(TextCmdTestTransactionCommit);
QV_TEXT_COMMAND(TextCmdTestTransactionAbort);
QV_TEXT_COMMAND(TextCmdTestTransactionUndo);
QV_TEXT_COMMAND(TextCmdTestTransactionRedo);
QV_TEXT_COMMAND(TextCmdTestTransactionList);
QV_TEXT_COMMAND(TextCmdTestTransactionModifyPacketTransactor);
QV_TEXT_COMMAND(TextCmdTestTransactionDisplayPacketTransactor);
QV_TEXT_COMMAND(TextCmdTestTransactionCreateTransactedString);
QV_TEXT_COMMAND(TextCmdTestTransactionModifyTransactedString);
QV_TEXT_COMMAND(TextCmdTestTransactionDeleteTransactedString);
QV_TEXT_COMMAND(TextCmdTestTransactionListTransactedString);
}
