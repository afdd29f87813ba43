#pragma once
// Options.AllowLoadingOfLargeCollections
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCmdOptionsAllowLoadingOfLargeCollections : public TextCommand {
public:
  TextCmdOptionsAllowLoadingOfLargeCollections();

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override;
};
}
