/*
 * Text commands that choose the entities for which an alert is raised when a StrongRef takes or
 * gives up a count on them. Both commands turn their parameters into an id and a class name
 * through one shared function, then pass these on to StrongRefTracking. The switch and the entries
 * live there, so nothing is kept here from one command to the next.
 */
#include "DataModel/Refs/TextCommands/TextCmdStrongRef.h"

#include "DataModel/Refs/StrongRefTracking.h"
#include "DataModel/Utility/TextCommandUtility.h"

#include <boost/lexical_cast.hpp>

namespace Qv {
namespace {
struct Target {
  long long entityId;
  std::string metaTypeName;
};

// Calls the function only when the parameters narrow the choice. The caller must have checked that
// there is at least one parameter.
template <class Function>
TextCommandResult onTarget(const TextCommandParameters& parameters, const wchar_t* unspecified, Function&& function) {
  Target target{boost::lexical_cast<long long>(parameters[0]), {}};
  if (parameters.parameters() > 1) target.metaTypeName = Utility::metaTypeNameOf(parameters[1]);
  // The id -1 means any entity and an empty name any class, so -1 alone would mean everything and
  // is refused, while 42 alone passes.
  if (target.entityId == -1 && target.metaTypeName.empty()) return {1, unspecified};
  function(target);
  return {};
}
}

TextCommandSubjectAreaStrongRef::TextCommandSubjectAreaStrongRef()
    : TextCommandSubjectArea(L"StrongRef", L"Commands that track the usage of StrongRef", true) {}

TextCmdStrongRefStartTracking::TextCmdStrongRefStartTracking()
    : TextCommand(
          L"StrongRef", L"StartTracking",
          L"<EntityId> <MetaTypeName> Start tracking strong-refs to an Entity with the given id and with the given "
          L"meta type. If no meta type name is provided, all entities with the given id will be tracked. "
          L"Similarly, you can enter -1 for the entity id, and all entities with the givenmeta type will be "
          L"tracked.",
          "", true, true) {}

TextCommandResult TextCmdStrongRefStartTracking::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"No entity id specified as parameter"};
  return onTarget(parameters, L"Please specify either Entity Id or Meta Type Name to start tracking",
                  [](const Target& target) { StrongRefTracking::start(target.entityId, target.metaTypeName); });
}

TextCmdStrongRefStopTracking::TextCmdStrongRefStopTracking()
    : TextCommand(L"StrongRef", L"StopTracking",
                  L"<EntityId> <MetaTypeName> Stop tracking strong-refs to an Entity with the given id and given type",
                  "", true, true) {}

// Stops the tracking even if the parameters are wrong. Entries that are not removed count again after the next start.
TextCommandResult TextCmdStrongRefStopTracking::onExecute(const TextCommandParameters& parameters) {
  StrongRefTracking::stop();
  if (parameters.parameters() == 0) {
    StrongRefTracking::removeAll();
    return {0, L"Stopped tracking strong-refs to ALL entities"};
  }
  // 42 alone removes every entry with that id, whatever class the entry names.
  return onTarget(parameters, L"Please specify either Entity Id or Meta Type Name to stop tracking",
                  [](const Target& target) { StrongRefTracking::remove(target.entityId, target.metaTypeName); });
}
}
