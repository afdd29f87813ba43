#pragma once
// The commands of the group "AssetMgt".
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaAssetMgt : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaAssetMgt() : TextCommandSubjectArea(L"AssetMgt", L"Test commands for asset management", true) {}
};

QV_TEXT_COMMAND(TextCmdAssetMgtCreate);
}
