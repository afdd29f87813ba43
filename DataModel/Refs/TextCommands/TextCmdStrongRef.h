#pragma once
// The commands that name the entities whose strong references are tracked.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaStrongRef : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaStrongRef();
};

class TextCmdStrongRefStartTracking : public TextCommand {
public:
  TextCmdStrongRefStartTracking();

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override;
};

class TextCmdStrongRefStopTracking : public TextCommand {
public:
  TextCmdStrongRefStopTracking();

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override;
};
}
