#pragma once
// The entity that holds an asset's settings: a root of one of its segments. Derived classes add the settings.
#include "DataModel/entity/ConcreteEntityMetaType.h"

namespace Qv {
class AssetSettings : public Entity {
  QV_ENTITY_CLASS(AssetSettings)

public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  static MemberSet* memberSet() { return s_metaType()->memberSet(); }
  static StrongRef<AssetSettings> find(Segment*);  // null when the segment has no settings
  static const std::string& segmentRootId();       // always "AssetSettings"

protected:
  explicit AssetSettings(Segment*);  // makes the new entity the segment's settings root
  AssetSettings(Segment*, uint64 id);
  std::wstring onToString() override;
};
using AssetSettingsMetaType = ConcreteEntityMetaType<AssetSettings>;
}
