#pragma once
// Commands that show how much of the streams references take.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaRefs : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaRefs()
      : TextCommandSubjectArea(L"Refs", L"Commands that track the usage of StrongRefs and PassiveRefs", true) {}
};

QV_TEXT_COMMAND(TextCmdRefsResetMetrics);
QV_TEXT_COMMAND(TextCmdRefsDumpMetrics);
}
