#pragma once
// The commands of the group "DocumentMgt". Without a path they work on the document opened or created last.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaDocumentMgt : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaDocumentMgt();
};

#define QV_DOCUMENT_MGT_COMMAND(Class)                                             \
  class Class : public TextCommand {                                               \
  public:                                                                          \
    Class();                                                                       \
                                                                                   \
  protected:                                                                       \
    TextCommandResult onExecute(const TextCommandParameters& parameters) override; \
  };
QV_DOCUMENT_MGT_COMMAND(TextCmdDocumentMgtCreate)
QV_DOCUMENT_MGT_COMMAND(TextCmdDocumentMgtOpen)
QV_DOCUMENT_MGT_COMMAND(TextCmdDocumentMgtSave)
QV_DOCUMENT_MGT_COMMAND(TextCmdDocumentMgtClose)
QV_DOCUMENT_MGT_COMMAND(TextCmdDocumentMgtCloseAll)

QV_DOCUMENT_MGT_COMMAND(TextCmdDocumentMgtList)
QV_DOCUMENT_MGT_COMMAND(TextCmdDocumentMgtListLeakedDocs)
QV_DOCUMENT_MGT_COMMAND(TextCmdDocumentMgtDumpDocHierarchy)
QV_DOCUMENT_MGT_COMMAND(TextCmdDocumentMgtDumpDocTxnEntity)
QV_DOCUMENT_MGT_COMMAND(TextCmdDocumentMgtCalculateSegmentChecksums)
QV_DOCUMENT_MGT_COMMAND(TextCmdDocumentMgtDumpSegmentMemory)
QV_DOCUMENT_MGT_COMMAND(TextCmdDocumentMgtTraverseDocumentData)
QV_DOCUMENT_MGT_COMMAND(TextCmdDocumentMgtValidateDocumentData)
QV_DOCUMENT_MGT_COMMAND(TextCmdDocumentMgtSoftwareVersion)
#undef QV_DOCUMENT_MGT_COMMAND
}
