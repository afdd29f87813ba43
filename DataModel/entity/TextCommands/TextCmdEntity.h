#pragma once
// The commands of the group "Entity". They find an entity by its id in the design segment of an asset.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaEntity : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaEntity();
};

class TextCmdEntityIsValid : public TextCommand {
public:
  TextCmdEntityIsValid();

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override;
};

class TextCmdEntityDump : public TextCommand {
public:
  TextCmdEntityDump();

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override;
};
}
