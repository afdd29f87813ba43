#pragma once
// The commands of the group "HealthCheck". Each sets a switch, but nothing in the library reads these switches.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaHealthCheck : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaHealthCheck();
};

QV_TEXT_COMMAND(TextCmdHealthCheckexportInfo);
QV_TEXT_COMMAND(TextCmdHealthCheckvalidate);
}
