/*
 * Provides two commands that each keep an on/off switch and answer with its state. Both pass their
 * own switch to one shared function, which changes it if asked and returns the word for the reply.
 */
#include "DataModel/Document/TextCommands/TextCmdHealthCheck.h"

#include "DataModel/Utility/IgnoreCase.h"

namespace Qv {
namespace {
// The help shows the words "on" and "off" with a slash, but they are given without it.
std::wstring switched(bool& isOn, const TextCommandParameters& parameters) {
  // Case doesn't matter, so "ON" works too. Any other word leaves the switch as it is, and the
  // command then just reports the current state.
  if (equalIgnoreCase(parameters[0], std::wstring(L"on"))) isOn = true;
  if (equalIgnoreCase(parameters[0], std::wstring(L"off"))) isOn = false;
  return isOn ? L"enabled" : L"disabled";
}
}

TextCommandSubjectAreaHealthCheck::TextCommandSubjectAreaHealthCheck()
    : TextCommandSubjectArea(L"HealthCheck", L"Commands to toggle Health Checker operations", true) {}

TextCmdHealthCheckexportInfo::TextCmdHealthCheckexportInfo()
    : TextCommand(L"HealthCheck", L"exportInfo", L"[/on] [/off] Exports entity information") {}

TextCommandResult TextCmdHealthCheckexportInfo::onExecute(const TextCommandParameters& parameters) {
  // Static, so the value lasts from one execution to the next until the process ends. It starts as
  // off.
  static bool exports = false;
  return {0, L"Exporting entity information is now " + switched(exports, parameters)};
}

TextCmdHealthCheckvalidate::TextCmdHealthCheckvalidate()
    : TextCommand(L"HealthCheck", L"validate", L"[/on] [/off] Enables / Disables health checker operations") {}

TextCommandResult TextCmdHealthCheckvalidate::onExecute(const TextCommandParameters& parameters) {
  // Unlike the switch above, this one starts as on.
  static bool validates = true;
  return {0, L"Health Checker feature is now " + switched(validates, parameters)};
}
}
