#pragma once
// The commands of the group "HealthCheck". Each keeps a switch that nothing in the library reads.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaHealthCheck : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaHealthCheck();
};

QV_TEXT_COMMAND(TextCmdHealthCheckexportInfo);
QV_TEXT_COMMAND(TextCmdHealthCheckvalidate);
}
