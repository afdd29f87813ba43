#pragma once
// The commands of the group "LinkMgr". They work on the current document.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaLinkMgr : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaLinkMgr()
      : TextCommandSubjectArea(L"LinkMgr", L"Text commands for external link management", true) {}
};

QV_TEXT_COMMAND(TextCmdLinkMgrCreate);
QV_TEXT_COMMAND(TextCmdLinkMgrDumpLinkInfoMap);
QV_TEXT_COMMAND(TextCmdLinkMgrList);
QV_TEXT_COMMAND(TextCmdLinkMgrRemove);
QV_TEXT_COMMAND(TextCmdLinkMgrRemoveAll);
QV_TEXT_COMMAND(TextCmdLinkMgrUpdate);
}
