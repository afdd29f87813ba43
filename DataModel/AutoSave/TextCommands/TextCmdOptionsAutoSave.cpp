/*
 * Text commands that show or change the auto-save options. The on/off commands hand a setter and a
 * getter of the options group to switchAutoSaveOption(). The two time commands report the value
 * when called without a parameter; otherwise they parse it and let the group accept or refuse it.
 * The options group holds the values, so what a command reports is read from there, except for a
 * new time, which is echoed as parsed.
 */
#include "DataModel/AutoSave/TextCommands/TextCmdOptionsAutoSave.h"

#include "DataModel/AutoSave/AutoSaveDisabler.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "Platform/Base/Text.h"

#include <boost/lexical_cast.hpp>

namespace Qv {
namespace {
using Group = AutoSaveOptionsGroup;

// The callers pass the same member name twice; the parameter types select the overload that sets
// and the one that reads.
TextCommandResult switchAutoSaveOption(const TextCommandParameters& parameters, void (Group::*set)(bool),
                                       bool (Group::*isOn)() const, const wchar_t* onText, const wchar_t* offText) {
  // With neither flag the option stays untouched and the command only reports. With both, "on"
  // wins, because the value passed is simply whether "on" is present. The text is chosen from the
  // option as read back afterwards, not from the flags.
  if (parameters.hasFlag(L"on") || parameters.hasFlag(L"off")) (Group::get()->*set)(parameters.hasFlag(L"on"));
  return {0, (Group::get()->*isOn)() ? onText : offText};
}

// Has no line break at its end, so it must stay the last part of a message. The texts put before
// it end with one.
std::wstring crashRecoveryTimeLine() {
  return formatText(L"Crash recovery time is %1% minutes.", Group::get()->crashRecoveryTime());
}
}

TextCmdOptionsAutoSaveOnClose::TextCmdOptionsAutoSaveOnClose()
    : TextCommand(L"Options", L"AutoSaveOnClose",
                  L"[/on] [/off] Switches auto-save-on-close on/off or reports on the setting", "", true, true) {}

TextCommandResult TextCmdOptionsAutoSaveOnClose::onExecute(const TextCommandParameters& parameters) {
  return switchAutoSaveOption(parameters, &Group::performAutoSaveOnClose, &Group::performAutoSaveOnClose,
                              L"Auto-save-on-close is on", L"Auto-save-on-close is off");
}

TextCmdOptionsAutoVersioning::TextCmdOptionsAutoVersioning()
    : TextCommand(L"Options", L"AutoVersioning",
                  L"[/on] [/off] Switches auto-versioning on/off or reports on the setting", "", true, true) {}

TextCommandResult TextCmdOptionsAutoVersioning::onExecute(const TextCommandParameters& parameters) {
  return switchAutoSaveOption(parameters, &Group::performAutoVersioning, &Group::performAutoVersioning,
                              L"Auto-versioning is on", L"Auto-versioning is off");
}

TextCmdOptionsAutoVersioningTime::TextCmdOptionsAutoVersioningTime()
    : TextCommand(L"Options", L"AutoVersioningTime",
                  L"[minutes] Set time after which automatic versioning should happen", "", true, true) {}

TextCommandResult TextCmdOptionsAutoVersioningTime::onExecute(const TextCommandParameters& parameters) {
  Group* const options = Group::get();
  if (parameters.parameters() == 0)
    return {0, formatText(L"Auto-versioning time is %1% minutes", options->autoVersioningTime())};
  // Lives until the function returns, so it spans the change of the option and the building of the
  // answer. The plain query above returns before it is made.
  const AutoSaveDisabler noAutoSave(nullptr);
  unsigned minutes = 0;
  // The whole text must convert: "15" gives 15, but "1.5" and "15 min" are refused before the
  // option is touched.
  if (!boost::conversion::try_lexical_convert(ToHString(parameters[0]), minutes))
    return {1, L"Improper value for automatic versioning time!"};
  if (options->autoVersioningTime(minutes))
    return {0, formatText(L"You have set auto-save time to %1% minutes\n", minutes) + crashRecoveryTimeLine()};
  // The group's setter decides which values are allowed and returns false for others. The message
  // names the refused value and then the one the group now holds; "Auto-save time" means the
  // auto-versioning time here.
  return {1, formatText(L"Improper value %1% for automatic versioning time!\nAuto-save time is %2% minutes.\n", minutes,
                        options->autoVersioningTime()) +
                 crashRecoveryTimeLine()};
}

TextCmdOptionsCrashRecovery::TextCmdOptionsCrashRecovery()
    : TextCommand(L"Options", L"CrashRecovery",
                  L"[/on] [/off] Switches auto-save on/off for crash recovery or reports on the setting", "", true,
                  true) {}

TextCommandResult TextCmdOptionsCrashRecovery::onExecute(const TextCommandParameters& parameters) {
  return switchAutoSaveOption(parameters, &Group::performCrashRecovery, &Group::performCrashRecovery,
                              L"Auto-save for crash recovery is on", L"Auto-save for crash recovery is off");
}

TextCmdOptionsCrashRecoveryDuringTests::TextCmdOptionsCrashRecoveryDuringTests()
    : TextCommand(L"Options", L"CrashRecoveryDuringTests",
                  L"[/on] [/off] Perform auto-save for crash recovery during unit tests", "", true, true) {}

TextCommandResult TextCmdOptionsCrashRecoveryDuringTests::onExecute(const TextCommandParameters& parameters) {
  // Made before the flags are looked at, so unlike in the time commands it also covers a call that
  // only reports.
  const AutoSaveDisabler noAutoSave(nullptr);
  return switchAutoSaveOption(parameters, &Group::crashRecoveryDuringTests, &Group::crashRecoveryDuringTests,
                              L"Auto-save will run during tests", L"Auto-save will NOT run during tests");
}

TextCmdOptionsCrashRecoveryLocation::TextCmdOptionsCrashRecoveryLocation()
    : TextCommand(L"Options", L"CrashRecoveryLocation", L"Get current crash recovery location path", "", true, true) {}

// Parameters are ignored: the location can be read by this command but not changed.
TextCommandResult TextCmdOptionsCrashRecoveryLocation::onExecute(const TextCommandParameters&) {
  return {0, formatText(L"Auto-save location is %1%", Group::get()->crashRecoveryLocation())};
}

TextCmdOptionsCrashRecoveryTime::TextCmdOptionsCrashRecoveryTime()
    : TextCommand(L"Options", L"CrashRecoveryTime",
                  L"[minutes] Set time after which auto-save for crash recovery should happen", "", true, true) {}

TextCommandResult TextCmdOptionsCrashRecoveryTime::onExecute(const TextCommandParameters& parameters) {
  Group* const options = Group::get();
  if (parameters.parameters() == 0)
    return {0, formatText(L"Crash Recovery time is %1% minutes", options->crashRecoveryTime())};
  const AutoSaveDisabler noAutoSave(nullptr);
  // A double, so fractions of a minute get through the parsing: "0.5" is 30 seconds here, while
  // AutoVersioningTime refuses it as not a whole number. Whether so short a time is allowed is up
  // to the setter below.
  double minutes = 0;
  if (!boost::conversion::try_lexical_convert(ToHString(parameters[0]), minutes))
    return {1, L"Improper value for crash recovery time!"};
  if (options->crashRecoveryTime(minutes))
    return {0, formatText(L"You have set crash recovery time to %1% minutes.\nAuto-versioning time is %2% minutes.",
                          minutes, options->autoVersioningTime())};
  return {1, formatText(L"Improper value %1% for crash recovery time!\nAuto-save time is %2% minutes.\n", minutes,
                        options->autoVersioningTime()) +
                 crashRecoveryTimeLine()};
}

TextCmdOptionsNewRecoveryNotifyTaskAtStart::TextCmdOptionsNewRecoveryNotifyTaskAtStart()
    : TextCommand(L"Options", L"NewRecoveryNotifyTaskAtStart",
                  L"[/on] [/off] Switches auto-save on/off for creating recovery notify task when program starts", "",
                  true, true) {}

// Changes or reports the option only; no notify task is created or removed here.
TextCommandResult TextCmdOptionsNewRecoveryNotifyTaskAtStart::onExecute(const TextCommandParameters& parameters) {
  return switchAutoSaveOption(parameters, &Group::newRecoveryNotifyTaskAtStart, &Group::newRecoveryNotifyTaskAtStart,
                              L"Creating recovery notify task at starting is on",
                              L"Creating recovery notify task at starting is off");
}
}
