/*
 * Defines the group "EntityChange" and its one command, which keeps an on/off state between calls
 * and answers with that state in words.
 */
#include "DataModel/entity/TextCommands/TextCmdEntityChange.h"

namespace Qv {
TextCommandSubjectAreaEntityChange::TextCommandSubjectAreaEntityChange()
    : TextCommandSubjectArea(L"EntityChange", L"Commands that track the threads that change Entities/Assets", true) {}

TextCmdEntityChangeThreadTracking::TextCmdEntityChangeThreadTracking()
    : TextCommand(L"EntityChange", L"ThreadTracking",
                  L"[/on] [/off] Start/stop tracking which threads dirty which Assets", "", true, true) {}

TextCommandResult TextCmdEntityChangeThreadTracking::onExecute(const TextCommandParameters& parameters) {
  static bool tracking = false;  // only this command uses it, to report the state
  // If both flags are given, /on wins. With neither, the state stays as it is and is only
  // reported.
  if (parameters.hasFlag(L"on"))
    tracking = true;
  else if (parameters.hasFlag(L"off"))
    tracking = false;
  return {1, tracking ? L"Thread Tracking is ON" : L"Thread Tracking is OFF"};
}
}
