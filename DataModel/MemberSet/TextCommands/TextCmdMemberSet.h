#pragma once
// The commands that fill a segment with sample people and change them.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaMemberSet : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaMemberSet() : TextCommandSubjectArea(L"MemberSet", L"Test commands for member sets", true) {}
};

QV_TEXT_COMMAND(TextCmdMemberSetChangeEmployeeSample);
QV_TEXT_COMMAND(TextCmdMemberSetCreateEmployeeSample);
QV_TEXT_COMMAND(TextCmdMemberSetCreateSampleForTest);
QV_TEXT_COMMAND(TextCmdMemberSetSimpleSample);
QV_TEXT_COMMAND(TextCmdMemberSetTestMacros);
QV_TEXT_COMMAND(TextCmdMemberSetTestTypeof);
}
