#pragma once
// The commands of the group "DocumentMgt".
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaDocumentMgt : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaDocumentMgt()
      : TextCommandSubjectArea(L"DocumentMgt", L"Test commands for document management", true) {}
};

#define QV_DOCUMENT_MGT_COMMAND(Name)                                              \
  class TextCmdDocumentMgt##Name : public TextCommand {                            \
  public:                                                                          \
    TextCmdDocumentMgt##Name();                                                    \
                                                                                   \
  protected:                                                                       \
    TextCommandResult onExecute(const TextCommandParameters& parameters) override; \
  };
QV_DOCUMENT_MGT_COMMAND(Close)
QV_DOCUMENT_MGT_COMMAND(CloseAll)
QV_DOCUMENT_MGT_COMMAND(Create)
QV_DOCUMENT_MGT_COMMAND(Open)
#undef QV_DOCUMENT_MGT_COMMAND
}
