#include "Host/Application.h"

#include "Host/DocumentCommands.h"
#include "Host/Types.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Events/OptionGroups.h"

namespace Host {
namespace {
using namespace Qv;

class TextCmdOptionsRepairMode : public TextCommand {
public:
  TextCmdOptionsRepairMode()
      : TextCommand(L"Options", L"RepairMode",
                    L"[/on] [/off] Repairs documents while they are opened, or shows whether it does", "", false, false,
                    MCPCmdType(0)) {}

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    if (parameters.hasFlag(L"on")) PersistenceOptionGroup::repairModeOn(true);
    if (parameters.hasFlag(L"off")) PersistenceOptionGroup::repairModeOn(false);
    return {0, PersistenceOptionGroup::repairModeOn() ? L"Repair mode is on" : L"Repair mode is off"};
  }
};
}

void startApplication() {
  registerTypes();
  registerDocumentCommands();
  static TextCmdOptionsRepairMode repairMode;
}

void endApplication() { closeAllDocuments(); }
}
