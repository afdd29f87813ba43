#pragma once
// The commands of the group BlobMgt. They work on the active asset of the latest document.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaBlobMgt : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaBlobMgt() : TextCommandSubjectArea(L"BlobMgt", L"Test commands for blob management", true) {}
};

QV_TEXT_COMMAND(TextCmdBlobMgtCreate);
QV_TEXT_COMMAND(TextCmdBlobMgtDelete);
QV_TEXT_COMMAND(TextCmdBlobMgtList);
}
