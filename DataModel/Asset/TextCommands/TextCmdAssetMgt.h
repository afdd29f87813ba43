#pragma once
// The commands of the group "AssetMgt".
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaAssetMgt : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaAssetMgt() : TextCommandSubjectArea(L"AssetMgt", L"Test commands for asset management", true) {}
};

// An empty group: the commands for asset types belong to the group "AssetMgt".
class TextCommandSubjectAreaAssetType : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaAssetType() : TextCommandSubjectArea(L"AssetType", L"Test commands for AssetType", true) {}
};

QV_TEXT_COMMAND(TextCmdAssetMgtCreate);
QV_TEXT_COMMAND(TextCmdAssetMgtDelete);
QV_TEXT_COMMAND(TextCmdAssetMgtRename);
QV_TEXT_COMMAND(TextCmdAssetMgtAssetTypes);
QV_TEXT_COMMAND(TextCmdAssetMgtCloseUnreferencedAssets);
QV_TEXT_COMMAND(TextCmdAssetMgtUnhidden);
QV_TEXT_COMMAND(TextCmdAssetMgtdisallowMigration);
QV_TEXT_COMMAND(TextCmdAssetMgtallowMigration);
QV_TEXT_COMMAND(TextCmdAssetMgtCopy);
QV_TEXT_COMMAND(TextCmdAssetMgtMove);
}
