#pragma once
// The commands of the group "PAsset", for scripts. They name an asset by its handle or take the current one.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class Asset;

// The asset whose handle is the parameter, or the current asset without a parameter. Null with the reason in `error`.
Asset* getAssetFromParameters(const TextCommandParameters& parameters, unsigned index, std::wstring* error);

class TextCommandSubjectAreaPAsset : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaPAsset();
};

QV_TEXT_COMMAND(TextCmdPAssetProperties);
QV_TEXT_COMMAND(TextCmdPAssetSetProperties);
QV_TEXT_COMMAND(TextCmdPAssetRootIds);
QV_TEXT_COMMAND(TextCmdPAssetRoots);
QV_TEXT_COMMAND(TextCmdPAssetEntityIds);
QV_TEXT_COMMAND(TextCmdPAssetSetCurrent);
QV_TEXT_COMMAND(TextCmdPAssetGetCurrent);
QV_TEXT_COMMAND(TextCmdPAssetClearCurrent);
QV_TEXT_COMMAND(TextCmdPAssetCreate);
}
