#pragma once
// The commands of the group "PDocument", for scripts. They name a document by its session-wide id, or use the latest
// one.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaPDocument : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaPDocument();
};

class TextCommandSubjectAreaDocument : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaDocument();
};

QV_TEXT_COMMAND(TextCmdPDocumentSetCurrent);
QV_TEXT_COMMAND(TextCmdPDocumentGetCurrent);
QV_TEXT_COMMAND(TextCmdPDocumentGetDocuments);
QV_TEXT_COMMAND(TextCmdPDocumentClearCurrent);
QV_TEXT_COMMAND(TextCmdPDocumentID);
QV_TEXT_COMMAND(TextCmdPDocumentClose);
QV_TEXT_COMMAND(TextCmdPDocumentSave);
QV_TEXT_COMMAND(TextCmdPDocumentOpen);
QV_TEXT_COMMAND(TextCmdPDocumentCreate);
QV_TEXT_COMMAND(TextCmdPDocumentCloseAll);
QV_TEXT_COMMAND(TextCmdPDocumentGetProperties);
QV_TEXT_COMMAND(TextCmdPDocumentSetProperties);
QV_TEXT_COMMAND(TextCmdPDocumentCopyPreviews);
QV_TEXT_COMMAND(TextCmdPDocumentCheckDocumentDirty);
}
