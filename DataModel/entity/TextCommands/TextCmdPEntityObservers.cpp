// The commands of the group "PEntity" that attach Python functions to entities, and detach them.
#include "DataModel/Utility/TextCommandUtility.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/TextCommands/PythonEntityObserver.h"
#include "DataModel/entity/TextCommands/TextCmdPEntity.h"

namespace Qv {
namespace {
// The scripting layer passes the function as an address. A text parameter is never taken for an address.
PyObject* functionOf(const TextCommandParameters& parameters) {
  // Parameters count from 0: index 0 is the entity reference and index 1 the function, in the
  // order that the help texts give.
  void* const function = parameters.parameterAsAddress(1);
  // A null address ends the command with an exception instead of a result code. The argument is
  // evaluated first, so neither attach nor detach runs in that case.
  if (!function) throw Exception(L"The second parameter must be a Python function");
  return static_cast<PyObject*>(function);
}

// The shared body of the three Add commands, which differ just in the event they pass. Success is
// the default result; a refusal is code 1 with a text.
TextCommandResult add(const TextCommandParameters& parameters, PythonEntityObserver::EEvent event) {
  const StrongRef<Entity> entity = Utility::entityOf(parameters);
  // This comes before the function parameter is read, so an entity on its way out gives code 1
  // even if the function is missing too.
  if (entity->isScheduledForDeletion()) return {1, L"The entity is being deleted"};
  // The asset is initialized after the refusal above and before the observer is attached, so a
  // refused command leaves it untouched.
  Utility::initializeAsset(entity->asset());
  PythonEntityObserver::attach(*entity, event, functionOf(parameters));
  return {};
}

// The shared body of the three Remove commands. Unlike add, it neither refuses an entity that is
// being deleted nor initializes the asset.
TextCommandResult remove(const TextCommandParameters& parameters, PythonEntityObserver::EEvent event) {
  const StrongRef<Entity> entity = Utility::entityOf(parameters);
  // The code is 0 whatever detach returns; its return value becomes the text. A script that wants
  // to know the outcome must read the text, for example "1" when detach returns 1.
  return {0, std::to_wstring(PythonEntityObserver::detach(*entity, event, functionOf(parameters)))};
}
}

TextCmdPEntityAddPreChange::TextCmdPEntityAddPreChange()
    : TextCommand(L"PEntity", L"AddPreChange",
                  L"<entityRef> <pythonFunction> calls the python function just before the entity is changed. The "
                  L"python function takes a dictionary argument that describes the change.") {}

TextCommandResult TextCmdPEntityAddPreChange::onExecute(const TextCommandParameters& parameters) {
  return add(parameters, PythonEntityObserver::ePreChange);
}

TextCmdPEntityRemovePreChange::TextCmdPEntityRemovePreChange()
    : TextCommand(
          L"PEntity", L"RemovePreChange",
          L"<entityRef> <pythonFunction> stops calling the python function just before the entity is changed.") {}

TextCommandResult TextCmdPEntityRemovePreChange::onExecute(const TextCommandParameters& parameters) {
  return remove(parameters, PythonEntityObserver::ePreChange);
}

TextCmdPEntityAddPostChange::TextCmdPEntityAddPostChange()
    : TextCommand(L"PEntity", L"AddPostChange",
                  L"<entityRef> <pythonFunction> calls the python function just after the entity has changed. The "
                  L"python function takes a dictionary argument that describes the change.") {}

TextCommandResult TextCmdPEntityAddPostChange::onExecute(const TextCommandParameters& parameters) {
  return add(parameters, PythonEntityObserver::ePostChange);
}

TextCmdPEntityRemovePostChange::TextCmdPEntityRemovePostChange()
    : TextCommand(
          L"PEntity", L"RemovePostChange",
          L"<entityRef> <pythonFunction> stops calling the python function just after the entity has changed.") {}

TextCommandResult TextCmdPEntityRemovePostChange::onExecute(const TextCommandParameters& parameters) {
  return remove(parameters, PythonEntityObserver::ePostChange);
}

TextCmdPEntityAddPreDelete::TextCmdPEntityAddPreDelete()
    : TextCommand(L"PEntity", L"AddPreDelete",
                  L"<entityRef> <pythonFunction> calls the python function just before the entity is deleted.  The "
                  L"python function takes a dictionary argument that describes the change.") {}

// Since add refuses an entity that is already scheduled for deletion, this command has to run
// before the deletion is requested.
TextCommandResult TextCmdPEntityAddPreDelete::onExecute(const TextCommandParameters& parameters) {
  return add(parameters, PythonEntityObserver::ePreDelete);
}

TextCmdPEntityRemovePreDelete::TextCmdPEntityRemovePreDelete()
    : TextCommand(
          L"PEntity", L"RemovePreDelete",
          L"<entityRef> <pythonFunction> stops calling the python function just before the entity is deleted.") {}

TextCommandResult TextCmdPEntityRemovePreDelete::onExecute(const TextCommandParameters& parameters) {
  return remove(parameters, PythonEntityObserver::ePreDelete);
}
}
