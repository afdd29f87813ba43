#pragma once
// The commands of the group "Entity". They find an entity by its id in the design segment of an asset.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaEntity : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaEntity();
};

QV_TEXT_COMMAND(TextCmdEntityIsValid);
QV_TEXT_COMMAND(TextCmdEntityDump);
QV_TEXT_COMMAND(TextCmdEntityDumpReferencingEntities);
}
