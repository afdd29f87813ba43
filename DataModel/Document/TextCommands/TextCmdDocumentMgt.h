#pragma once
// The commands of the group "DocumentMgt". If no path is given, they use the document that was opened or created last.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaDocumentMgt : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaDocumentMgt();
};

QV_TEXT_COMMAND(TextCmdDocumentMgtCreate);
QV_TEXT_COMMAND(TextCmdDocumentMgtOpen);
QV_TEXT_COMMAND(TextCmdDocumentMgtSave);
QV_TEXT_COMMAND(TextCmdDocumentMgtSaveAs);
QV_TEXT_COMMAND(TextCmdDocumentMgtSaveCopyAs);
QV_TEXT_COMMAND(TextCmdDocumentMgtClose);
QV_TEXT_COMMAND(TextCmdDocumentMgtCloseAll);
QV_TEXT_COMMAND(TextCmdDocumentMgtignoreXRefs);

QV_TEXT_COMMAND(TextCmdDocumentMgtList);
QV_TEXT_COMMAND(TextCmdDocumentMgtListLeakedDocs);
QV_TEXT_COMMAND(TextCmdDocumentMgtDumpDocHierarchy);
QV_TEXT_COMMAND(TextCmdDocumentMgtDumpDocTxnEntity);
QV_TEXT_COMMAND(TextCmdDocumentMgtCalculateSegmentChecksums);
QV_TEXT_COMMAND(TextCmdDocumentMgtDumpSegmentMemory);
QV_TEXT_COMMAND(TextCmdDocumentMgtTraverseDocumentData);
QV_TEXT_COMMAND(TextCmdDocumentMgtValidateDocumentData);
QV_TEXT_COMMAND(TextCmdDocumentMgtSoftwareVersion);
}
