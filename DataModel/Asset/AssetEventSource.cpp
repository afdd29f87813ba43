#include "DataModel/Asset/AssetEventSource.h"

#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Refs/XAssetRef.h"

namespace Qv {
namespace {
bool isAssetOrItsDocument(const void* object, const Asset* asset) {
  return AssetUtil::isValidAsset(asset, /*inUseOnly*/ false) && (object == asset || object == asset->document());
}

bool isSilent(const AssetEvent* event) {
  const Asset* const asset = event->asset();
  return asset && asset->impl()->isSilent();
}
}

AssetEvent::AssetEvent(Asset* asset, ETiming timing)
    : Event(timing, false), m_pAsset(asset), m_assetId(asset ? asset->sessionWideID() : 0) {}

bool AssetEvent::isValid() const { return DocumentMgr::get()->impl()->isAssetInMemory(m_pAsset, m_assetId); }

bool AssetEvent::concerns(const void* object) const { return isAssetOrItsDocument(object, asset()); }

bool AssetRefEvent::concerns(const void* object) const {
  return isAssetOrItsDocument(object, sourceAsset()) || isAssetOrItsDocument(object, targetAsset());
}
Asset* AssetRefEvent::sourceAsset() const { return m_pXAssetRef->source(); }
Asset* AssetRefEvent::targetAsset() const { return m_pXAssetRef->target(); }

AssetEventSite::~AssetEventSite() = default;

AssetEventSource::AssetEventSource() : EventSource("AssetEventSource", false) {}

AssetEventSource* AssetEventSource::get() {
  static AssetEventSource source;
  return &source;
}

#define QV_FIRE(handler, E, fire) \
  void AssetEventSource::fire(E* event) { fireToSites(*this, &AssetEventSite::handler, event); }
#define QV_FIRE_UNLESS_SILENT(handler, E, fire)                                \
  void AssetEventSource::fire(E* event) {                                      \
    if (!isSilent(event)) fireToSites(*this, &AssetEventSite::handler, event); \
  }
QV_ASSET_EVENTS(QV_FIRE, QV_FIRE_UNLESS_SILENT)
#undef QV_FIRE
#undef QV_FIRE_UNLESS_SILENT

void AssetEventSource::queueRedone(const AssetEvent& event) {
  queueToSites(*this, &AssetEventSite::assetHalfOpened, event);
  queueToSites(*this, &AssetEventSite::assetActivated, event);
}
}
