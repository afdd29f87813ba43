#include "DataModel/Asset/AssetSettings.h"

#include "DataModel/Segment/Segment.h"
#include "Platform/Base/Text.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(AssetSettings, Entity, "", "3C822807-C6B1-4ffc-9AE4-769A487EC7B3", 0)
QV_IMPLEMENT_INTERFACE(AssetSettings, "Qv::AssetSettings", Entity)

AssetSettings::AssetSettings(Segment* segment) : Entity(segment) {
  initializeMemberSetIfNeeded();
  segment->addRoot(StrongRef<Entity>(this), segmentRootId());
}

AssetSettings::AssetSettings(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }

void AssetSettings::initializeMemberSet(std::uint32_t, MemberSet*) {}  // this class has no members of its own

StrongRef<AssetSettings> AssetSettings::find(Segment* segment) {
  const StrongRef<Entity> root = segment->rootEntity(segmentRootId());
  return root && root->isSameOrDerivedFrom(interfaceId())
             ? StrongRef<AssetSettings>(static_cast<AssetSettings*>(root.target()))
             : StrongRef<AssetSettings>();
}

const std::string& AssetSettings::segmentRootId() {
  static const std::string id = "AssetSettings";
  return id;
}

std::wstring AssetSettings::onToString() { return formatText(L"AssetSettings (base %1%)", Entity::onToString()); }
}
