#pragma once
// The commands that show what references take in streams.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaRefs : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaRefs()
      : TextCommandSubjectArea(L"Refs", L"Commands that track the usage of StrongRefs and PassiveRefs", true) {}
};

class TextCmdRefsResetMetrics : public TextCommand {
public:
  TextCmdRefsResetMetrics();

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override;
};

class TextCmdRefsDumpMetrics : public TextCommand {
public:
  TextCmdRefsDumpMetrics();

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override;
};
}
