#pragma once
// The commands that name the entities whose strong references are tracked.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaStrongRef : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaStrongRef();
};

QV_TEXT_COMMAND(TextCmdStrongRefStartTracking);
QV_TEXT_COMMAND(TextCmdStrongRefStopTracking);
}
