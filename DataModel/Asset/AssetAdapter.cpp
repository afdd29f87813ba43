/*
 * Gives an asset's adapter its default behaviour. The segment and initialization hooks go straight
 * to the asset, while the preview and thumbnail calls first check whether the add-in's hook should
 * run at all. An adapter attaches itself to its asset when it is constructed, and it ends through
 * destroy(). The settings are looked up on demand and kept for later calls under a lock.
 */
#include "DataModel/Asset/AssetAdapter.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetSettings.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/Document/Document.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Status.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(AssetAdapter, "Qv::AssetAdapter", Object)

AssetAdapter::AssetAdapter(Asset* asset) : m_pAsset(asset) { asset->adapter(this); }

AssetAdapter::~AssetAdapter() { onPreDeletion(); }

void AssetAdapter::destroy() {
  // The hook must run before the delete, because the destructor of this class can no longer reach
  // the overrides of a derived class.
  catchAndAlert([this] { onPreDelete(); });
  delete this;
}

std::wstring AssetAdapter::preferredDefaultSaveName(bool) { return m_pAsset->document()->documentName(); }

void AssetAdapter::unopenedLinkedObjectSaved(const std::wstring& first, const std::wstring& second) {
  onUnopenedLinkedObjectSaved(first, second);
}

std::string AssetAdapter::extractAsset(const std::string&, Status& status) {
  status.addError(L"Not Implemented");
  return {};
}

void AssetAdapter::onFullyInitializeLoadedAsset() { m_pAsset->finalizeInitialization(); }

Segment* AssetAdapter::onDesignSegment() const { return m_pAsset->segment(SegmentType::eDesign); }
Segment* AssetAdapter::onTransientSegment() const { return m_pAsset->segment(SegmentType::eTransient); }
Segment* AssetAdapter::onTransientTransactedSegment() const {
  return m_pAsset->segment(SegmentType::eTransientTransacted);
}

StrongRef<AssetSettings> AssetAdapter::assetSettings() {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  if (!m_assetSettings) {
    lock.upgradeToWriter();
    // Only settings that were found are kept. While there is no design segment, or it has no
    // settings, each call upgrades the lock and searches again.
    if (Segment* const segment = onDesignSegment()) m_assetSettings = AssetSettings::find(segment);
  }
  return StrongRef<AssetSettings>(m_assetSettings);
}

void AssetAdapter::savePreview() {
  using Services::ApplicationEditionService;
  const auto* const edition = Services::ServiceMgr::get()->getActiveService(ApplicationEditionService::getType());
  // Without an active edition service, the preview is made.
  if (!edition || !edition->isHeadless()) onSavePreview();
}

bool AssetAdapter::saveThumbnail(const std::wstring& path, bool flag) {
  if (path.empty() || AutoSaveOptionsGroup::get()->isInCrashRecoveryLocation(path)) return false;
  return onSaveThumbnail(path, flag);
}

const UniqueString* AssetAdapter::defaultBrowserType() {
  static const UniqueString* const type = UniqueString::find("DefaultBrowser", true);
  return type;
}
}
