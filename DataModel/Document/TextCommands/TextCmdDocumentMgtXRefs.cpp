/*
 * Flips the process's setting for ignoring xrefs and reports the new state. In a production
 * configuration this is refused unless the code runs in a 2-legged ZRT context.
 */
#include "DataModel/Document/TextCommands/TextCmdDocumentMgt.h"
#include "DataModel/Utility/MissingXRefUtil.h"
#include "Platform/Base/Application.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
TextCmdDocumentMgtignoreXRefs::TextCmdDocumentMgtignoreXRefs()
    : TextCommand(L"DocumentMgt", L"ignoreXRefs",
                  L"Toggle to skip downloading and loading xrefs while opening an assembly design") {}

TextCommandResult TextCmdDocumentMgtignoreXRefs::onExecute(const TextCommandParameters&) {
  if (ApplicationOptions::isProductionConfig() && !ZRTUtil::is2LeggedZRTContext())
    return {1, L"Command is not supported in Production builds."};
  // The inner call reads the setting and the outer one writes its opposite, so running the command
  // twice restores the first state. The reply below reads the setting again instead of assuming
  // the write.
  MissingXRefUtil::ignoreAllXRefs(!MissingXRefUtil::ignoreAllXRefs());
  return {0, MissingXRefUtil::ignoreAllXRefs() ? L"Ignoring XRefs" : L"Not ignoring XRefs"};
}
}
