/*
 * Implements two commands that edit one set of names shared by the whole process. Starting needs a
 * name and fails without one; stopping without a name empties the set.
 */
#include "DataModel/Visitor/TextCommands/TextCmdMemberSetTracking.h"

#include "DataModel/Utility/TextCommandUtility.h"
#include "Platform/Base/Text.h"

#include <set>

namespace Qv {
namespace {
std::set<std::string>& trackedNames() {
  // Allocated and never deleted, so the set outlives all static objects and can be used even while
  // the process ends.
  static auto& names = *new std::set<std::string>;
  return names;
}
}

TextCmdMemberSetStartTracking::TextCmdMemberSetStartTracking()
    : TextCommand(L"MemberSet", L"StartTracking",
                  L"<MetaTypeName> Start tracking load/save of entities of the given type", "", true, true) {}

TextCommandResult TextCmdMemberSetStartTracking::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"No meta type name specified"};
  // A second start for the same type leaves the set unchanged.
  trackedNames().insert(Utility::metaTypeNameOf(parameters[0]));
  return {};
}

TextCmdMemberSetStopTracking::TextCmdMemberSetStopTracking()
    : TextCommand(L"MemberSet", L"StopTracking",
                  L"<MetaTypeName> Stop tracking load/save of entities of the given type", "", true, true) {}

TextCommandResult TextCmdMemberSetStopTracking::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) {
    trackedNames().clear();
    return {0, L"Stopped tracking ALL meta types!!"};
  }
  trackedNames().erase(ToHString(parameters[0]));
  return {};
}
}
