#pragma once
// The commands that fill a segment with sample people and change them.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaMemberSet : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaMemberSet() : TextCommandSubjectArea(L"MemberSet", L"Test commands for member sets", true) {}
};

#define QV_MEMBER_SET_COMMAND(Name)                                                \
  class TextCmdMemberSet##Name : public TextCommand {                              \
  public:                                                                          \
    TextCmdMemberSet##Name();                                                      \
                                                                                   \
  protected:                                                                       \
    TextCommandResult onExecute(const TextCommandParameters& parameters) override; \
  };
QV_MEMBER_SET_COMMAND(ChangeEmployeeSample)
QV_MEMBER_SET_COMMAND(CreateEmployeeSample)
QV_MEMBER_SET_COMMAND(CreateSampleForTest)
QV_MEMBER_SET_COMMAND(SimpleSample)
QV_MEMBER_SET_COMMAND(TestMacros)
QV_MEMBER_SET_COMMAND(TestTypeof)
#undef QV_MEMBER_SET_COMMAND
}
