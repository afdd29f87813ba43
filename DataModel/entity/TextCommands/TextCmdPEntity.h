/*
 * Declares a command class for each operation that scripts can run on entities, from reading
 * properties to attaching Python functions, together with the subject area that groups these
 * commands.
 */
#pragma once
// The commands of the group "PEntity", for scripts and tools. EntityRefConvertor.h tells how they name an entity.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaPEntity : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaPEntity();
};

QV_TEXT_COMMAND(TextCmdPEntityProperties);
QV_TEXT_COMMAND(TextCmdPEntitySetProperties);
QV_TEXT_COMMAND(TextCmdPEntityAddEntityCustomProperties);
QV_TEXT_COMMAND(TextCmdPEntityRemoveEntityCustomProperties);
QV_TEXT_COMMAND(TextCmdPEntityID);
QV_TEXT_COMMAND(TextCmdPEntitySegment);
QV_TEXT_COMMAND(TextCmdPEntityIsEntityOfInterface);
QV_TEXT_COMMAND(TextCmdPEntityIsEntityOfAnyInterfaces);
QV_TEXT_COMMAND(TextCmdPEntityEntitiesOfInterface);
QV_TEXT_COMMAND(TextCmdPEntityEntitiesOfAnyInterfaces);
QV_TEXT_COMMAND(TextCmdPEntityGetEntityInterfaces);

// These six form three pairs, an Add and a Remove for the same event. Both sides of a pair must
// pass the same event value, or a Remove would ask for a different attachment than its Add made.
QV_TEXT_COMMAND(TextCmdPEntityAddPreChange);
QV_TEXT_COMMAND(TextCmdPEntityRemovePreChange);
QV_TEXT_COMMAND(TextCmdPEntityAddPostChange);
QV_TEXT_COMMAND(TextCmdPEntityRemovePostChange);
QV_TEXT_COMMAND(TextCmdPEntityAddPreDelete);
QV_TEXT_COMMAND(TextCmdPEntityRemovePreDelete);
}
