#pragma once
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaEntityChange : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaEntityChange();
};

class TextCmdEntityChangeThreadTracking : public TextCommand {
public:
  TextCmdEntityChangeThreadTracking();

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override;

private:
  bool m_bTracking = false;  // told by the command, nothing else reads it
};
}
