#include "DataModel/entity/TextCommands/TextCmdEntityChange.h"

namespace Qv {
TextCommandSubjectAreaEntityChange::TextCommandSubjectAreaEntityChange()
    : TextCommandSubjectArea(L"EntityChange", L"Commands that track the threads that change Entities/Assets", true) {}

TextCmdEntityChangeThreadTracking::TextCmdEntityChangeThreadTracking()
    : TextCommand(L"EntityChange", L"ThreadTracking",
                  L"[/on] [/off] Start/stop tracking which threads dirty which Assets", "", true, true, MCPCmdType(0)) {}

TextCommandResult TextCmdEntityChangeThreadTracking::onExecute(const TextCommandParameters& parameters) {
  if (parameters.hasFlag(L"on"))
    m_bTracking = true;
  else if (parameters.hasFlag(L"off"))
    m_bTracking = false;
  return {1, m_bTracking ? L"Thread Tracking is ON" : L"Thread Tracking is OFF"};
}
}
