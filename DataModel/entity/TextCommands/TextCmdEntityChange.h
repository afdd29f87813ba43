/*
 * Declares the group "EntityChange" and the command that it contains.
 */
#pragma once
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaEntityChange : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaEntityChange();
};

QV_TEXT_COMMAND(TextCmdEntityChangeThreadTracking);
}
