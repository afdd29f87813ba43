#pragma once
// The commands of the group "PTransaction", which work on the active asset's document.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaPTransaction : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaPTransaction();
};

#define QV_PTRANSACTION_COMMAND(Class)                                             \
  class Class : public TextCommand {                                               \
  public:                                                                          \
    Class();                                                                       \
                                                                                   \
  protected:                                                                       \
    TextCommandResult onExecute(const TextCommandParameters& parameters) override; \
  };
QV_PTRANSACTION_COMMAND(TextCmdPTransactionStart)
QV_PTRANSACTION_COMMAND(TextCmdPTransactionCommit)
QV_PTRANSACTION_COMMAND(TextCmdPTransactionAbort)
QV_PTRANSACTION_COMMAND(TextCmdPTransactionUndo)
QV_PTRANSACTION_COMMAND(TextCmdPTransactionRedo)
#undef QV_PTRANSACTION_COMMAND
}
