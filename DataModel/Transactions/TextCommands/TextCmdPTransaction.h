#pragma once
// The commands of the group "PTransaction", which work on the active asset's document.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaPTransaction : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaPTransaction();
};

QV_TEXT_COMMAND(TextCmdPTransactionStart);
QV_TEXT_COMMAND(TextCmdPTransactionCommit);
QV_TEXT_COMMAND(TextCmdPTransactionAbort);
QV_TEXT_COMMAND(TextCmdPTransactionUndo);
QV_TEXT_COMMAND(TextCmdPTransactionRedo);
}
