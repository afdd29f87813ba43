/*
 * Declares the subject area and its command classes. The area's name is also passed by each
 * command's constructor, so change these strings together.
 */
#pragma once
// The commands of the group ComputeCacheMgr.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaComputeCacheMgr : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaComputeCacheMgr()
      : TextCommandSubjectArea(L"ComputeCacheMgr", L"BUCompute Cache related text command", true) {}
};

QV_TEXT_COMMAND(TextCmdComputeCacheMgrdump);
QV_TEXT_COMMAND(TextCmdComputeCacheMgrreset);
QV_TEXT_COMMAND(TextCmdComputeCacheMgrsaveInBackground);
}
