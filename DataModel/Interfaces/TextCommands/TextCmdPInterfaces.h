#pragma once
// The commands of the group "PInterfaces". They read and change the names of entities, through their capabilities.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaPInterfaces : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaPInterfaces();
};

QV_TEXT_COMMAND(TextCmdPInterfacesSupportsUserName);
QV_TEXT_COMMAND(TextCmdPInterfacesGetUserName);
QV_TEXT_COMMAND(TextCmdPInterfacesSupportsRenameTarget);
QV_TEXT_COMMAND(TextCmdPInterfacesRename);
}
