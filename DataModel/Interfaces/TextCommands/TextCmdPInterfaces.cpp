#include "DataModel/Interfaces/TextCommands/TextCmdPInterfaces.h"

#include "DataModel/Interfaces/Capabilities.h"
#include "DataModel/Interfaces/IRenameTarget.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityRefConvertor.h"
#include "Platform/Objects/InterfaceOf.h"

namespace Qv {
namespace {
using DataModel::IRenameTarget;
using DataModel::IUserName;

// Finds the entity that the first parameter names. The text of an exception becomes the answer of the command.
StrongRef<Entity> namedEntity(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) throw Exception(L"No entity ref parameter");
  StrongRef<Entity> entity = EntityRefConvertor::StringToEntityRef(parameters[0]);
  if (!entity || entity->isScheduledForDeletion()) throw Exception(L"Parameter 1 is not a valid entity ref");
  return entity;
}
}

TextCommandSubjectAreaPInterfaces::TextCommandSubjectAreaPInterfaces()
    : TextCommandSubjectArea(L"PInterfaces", L"Text commands that are interface based", true) {}

TextCmdPInterfacesSupportsUserName::TextCmdPInterfacesSupportsUserName()
    : TextCommand(L"PInterfaces", L"SupportsUserName",
                  L"<entity_ref> returns whether the entity supports a user name (i.e. implements "
                  L"Qv::DataModel::IUserName or Qv::DataModel::IRenameTarget)") {}

TextCommandResult TextCmdPInterfacesSupportsUserName::onExecute(const TextCommandParameters& parameters) {
  const StrongRef<Entity> entity = namedEntity(parameters);
  return {0, interfaceOf<IUserName>(entity.target()) || interfaceOf<IRenameTarget>(entity.target()) ? L"1" : L"0"};
}

TextCmdPInterfacesGetUserName::TextCmdPInterfacesGetUserName()
    : TextCommand(L"PInterfaces", L"GetUserName",
                  L"<entity_ref> the user name from an entity that supports user name") {}

TextCommandResult TextCmdPInterfacesGetUserName::onExecute(const TextCommandParameters& parameters) {
  const StrongRef<Entity> entity = namedEntity(parameters);
  if (const auto* const named = interfaceOf<IUserName>(entity.target())) return {0, named->getUserName()};
  if (const auto* const target = interfaceOf<IRenameTarget>(entity.target())) return {0, target->renameText()};
  return {1, L"Parameter 1 does not support User Name"};
}

TextCmdPInterfacesSupportsRenameTarget::TextCmdPInterfacesSupportsRenameTarget()
    : TextCommand(L"PInterfaces", L"SupportsRenameTarget",
                  L"<entity_ref> returns whether the entity supports rename (i.e. implements "
                  L"Qv::DataModel::IRenameTarget and canRename returns true)") {}

TextCommandResult TextCmdPInterfacesSupportsRenameTarget::onExecute(const TextCommandParameters& parameters) {
  const StrongRef<Entity> entity = namedEntity(parameters);
  const auto* const target = interfaceOf<IRenameTarget>(entity.target());
  return {0, target && target->canRenameViaScripting() ? L"1" : L"0"};
}

TextCmdPInterfacesRename::TextCmdPInterfacesRename()
    : TextCommand(L"PInterfaces", L"Rename",
                  L"<entity_ref> <new_name> renames an entity that supports rename, making the name unique if needed") {
}

TextCommandResult TextCmdPInterfacesRename::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 1) return {1, L"No new name parameter"};
  const StrongRef<Entity> entity = namedEntity(parameters);
  auto* const target = interfaceOf<IRenameTarget>(entity.target());
  if (!target) return {1, L"Parameter 1 does not support rename"};
  Utility::prepareChange(entity->asset());
  const std::wstring name = target->getUniqueName(parameters[1]);
  target->rename(name);
  Utility::markChanged(entity->asset());
  return {0, name};
}
}
