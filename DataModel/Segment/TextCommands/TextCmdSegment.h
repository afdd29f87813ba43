#pragma once
// The commands of the groups "Segment" and "SegmentTypes". Some name a segment by its handle, or take the current one.
// The others work on the "default segment", which SegmentFinder finds.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaSegment : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaSegment();
};

class TextCommandSubjectAreaSegmentTypes : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaSegmentTypes();
};

QV_TEXT_COMMAND(TextCmdSegmentTypesList);
QV_TEXT_COMMAND(TextCmdSegmentGetCurrent);
QV_TEXT_COMMAND(TextCmdSegmentSetCurrent);
QV_TEXT_COMMAND(TextCmdSegmentClearCurrent);
QV_TEXT_COMMAND(TextCmdSegmentAddRoot);
QV_TEXT_COMMAND(TextCmdSegmentRemoveRoot);
QV_TEXT_COMMAND(TextCmdSegmentCreateTransientStandalone);
QV_TEXT_COMMAND(TextCmdSegmentDeleteTransientStandalone);
QV_TEXT_COMMAND(TextCmdSegmentListTransientStandalone);
QV_TEXT_COMMAND(TextCmdSegmentList);
QV_TEXT_COMMAND(TextCmdSegmentGetProperties);
QV_TEXT_COMMAND(TextCmdSegmentAnalyzeEntities);
QV_TEXT_COMMAND(TextCmdSegmentTraverseData);
QV_TEXT_COMMAND(TextCmdSegmentSave);
QV_TEXT_COMMAND(TextCmdSegmentLoad);
QV_TEXT_COMMAND(TextCmdDocumentMgtSaveToSimpleFile);
}
