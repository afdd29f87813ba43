#pragma once
// The commands of the group "TestTransaction", which drive a transaction manager of their own.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaTestTransaction : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaTestTransaction();
};

#define QV_TEST_TRANSACTION_COMMAND(Class)                                         \
  class Class : public TextCommand {                                               \
  public:                                                                          \
    Class();                                                                       \
                                                                                   \
  protected:                                                                       \
    TextCommandResult onExecute(const TextCommandParameters& parameters) override; \
  };
QV_TEST_TRANSACTION_COMMAND(TextCmdTestTransactionStartMgr)
QV_TEST_TRANSACTION_COMMAND(TextCmdTestTransactionStopMgr)
QV_TEST_TRANSACTION_COMMAND(TextCmdTestTransactionStart)
QV_TEST_TRANSACTION_COMMAND(TextCmdTestTransactionCommit)
QV_TEST_TRANSACTION_COMMAND(TextCmdTestTransactionAbort)
QV_TEST_TRANSACTION_COMMAND(TextCmdTestTransactionUndo)
QV_TEST_TRANSACTION_COMMAND(TextCmdTestTransactionRedo)
QV_TEST_TRANSACTION_COMMAND(TextCmdTestTransactionList)
QV_TEST_TRANSACTION_COMMAND(TextCmdTestTransactionModifyPacketTransactor)
QV_TEST_TRANSACTION_COMMAND(TextCmdTestTransactionDisplayPacketTransactor)
QV_TEST_TRANSACTION_COMMAND(TextCmdTestTransactionCreateTransactedString)
QV_TEST_TRANSACTION_COMMAND(TextCmdTestTransactionModifyTransactedString)
QV_TEST_TRANSACTION_COMMAND(TextCmdTestTransactionDeleteTransactedString)
QV_TEST_TRANSACTION_COMMAND(TextCmdTestTransactionListTransactedString)
#undef QV_TEST_TRANSACTION_COMMAND
}
