/*
 * Declares the subject area and its command classes; their constructors and onExecute methods are
 * in the source file. The name "RelationshipGraph" is repeated in each constructor there, so a
 * rename has to cover both.
 */
#pragma once
// The commands of the group RelationshipGraph.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaRelationshipGraph : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaRelationshipGraph()
      : TextCommandSubjectArea(L"RelationshipGraph", L"RelationshipGraph related cmds", true) {}
};

QV_TEXT_COMMAND(TextCmdRelationshipGraphAddToOfflineCacheThroughRG);
QV_TEXT_COMMAND(TextCmdRelationshipGraphBuildGraphForActiveDocument);
QV_TEXT_COMMAND(TextCmdRelationshipGraphList);
QV_TEXT_COMMAND(TextCmdRelationshipGraphLog);
QV_TEXT_COMMAND(TextCmdRelationshipGraphQuery);
QV_TEXT_COMMAND(TextCmdRelationshipGraphValidate);
}
