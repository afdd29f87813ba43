#include "DataModel/Registration.h"

#include "DataModel/Interfaces/Capabilities.h"
#include "DataModel/Interfaces/IRenameTarget.h"
#include "DataModel/Interfaces/TextCommands/TextCmdPInterfaces.h"
#include "Platform/Commands/Scripting.h"
#include "Platform/Objects/InterfaceOf.h"

namespace Qv {
namespace {
template <class Command>
void registerPInterfacesCommand(const char* function, const char* argFormat, const char* paramFormat,
                                const char** argNames, const char* resultKind) {
  static Command command;
  static PythonTextCommandInfo info(argFormat, paramFormat, nullptr, nullptr, argNames, resultKind);
  info.bind(command, "vkn_server", function);
}
}

void registerCapabilities() {
  using namespace DataModel;
  registerInterfaces<IDeletable, IExportable, IPasteSink, IPasteSource, IRenameTarget, IUserName, IValidatorData>();

  static TextCommandSubjectAreaPInterfaces area;
  const char* entity[] = {"entityRef", nullptr};
  const char* entityAndName[] = {"entityRef", "new_name", nullptr};
  registerPInterfacesCommand<TextCmdPInterfacesSupportsUserName>("supports_user_name", "O", "%e", entity, "d");
  registerPInterfacesCommand<TextCmdPInterfacesGetUserName>("get_user_name", "O", "%e", entity, "s");
  registerPInterfacesCommand<TextCmdPInterfacesSupportsRenameTarget>("supports_rename", "O", "%e", entity, "d");
  registerPInterfacesCommand<TextCmdPInterfacesRename>("rename", "Os", "%e%s", entityAndName, "s");
}
}
