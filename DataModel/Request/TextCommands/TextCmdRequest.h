#pragma once
// The command of the group "Request", which makes a later request fail.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaRequest : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaRequest();
};

QV_TEXT_COMMAND(TextCmdRequestError);
}
