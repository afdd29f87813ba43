/*
 * Holds the state of one save: its assets, its path, the references collected per asset, and the
 * blob serializers met on the way. Serializers are recorded under a writer lock while the save
 * runs, and the destructor then applies part names to them, frees the references and detaches the
 * assets. So the object must outlive all use of these references.
 */
#include "DataModel/Document/Impl/SaveContext.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Blob/BlobSerializerTrigger.h"
#include "DataModel/Blob/ImageSerializer.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Refs/XAssetRef.h"
#include "Platform/Base/BugAlert.h"

#include <algorithm>

namespace Qv {
SaveContext::SaveContext(std::vector<Asset*> assets, const std::wstring& path)
    : m_assets(std::move(assets)), m_path(path) {}

SaveContext::SaveContext(const Document* document, const std::wstring& path)
    : SaveContext(document->impl()->collectAllAssets(), path) {}

SaveContext::~SaveContext() {
  m_blobLists.clear();
  delete m_pLinkMgr;
  for (const auto& [asset, refs] : m_assetToXRefs)
    for (const XAssetRef* const ref : refs) delete ref;
  // An asset may meanwhile be attached to another context, so only a pointer to this one is reset.
  for (Asset* const asset : m_assets)
    if (asset->impl()->saveContext() == this) asset->impl()->saveContext(nullptr);
  // The entities were recorded by segment and id, so each is looked up again here; one that no
  // longer resolves to a trigger is skipped.
  for (const auto& [entity, partName] : m_triggerValues)
    if (auto* const trigger = dynamic_cast<BlobSerializerTrigger*>(entity.getTarget())) trigger->partName(partName);
  for (const PassiveRef<Entity>& entity : m_imagesWithoutPart)
    if (auto* const image = dynamic_cast<ImageSerializer*>(entity.getTarget())) image->partName({});
}

bool SaveContext::bothAssetsSaved(const Asset* a, const Asset* b) const {
  const auto isSaved = [this](const Asset* asset) {
    return std::find(m_assets.begin(), m_assets.end(), asset) != m_assets.end();
  };
  return isSaved(a) && isSaved(b);
}

const boost::uuids::uuid& SaveContext::guid(const Asset* asset) { return asset->guid(); }
bool SaveContext::isCopyingAssetToDisk() const { return false; }
bool SaveContext::isCopyingAssetToDocument() const { return false; }
void SaveContext::addExternalLinks(const std::vector<std::shared_ptr<LinkInfo>>&) {}

const boost::uuids::uuid& SaveContext::guidForSave(const Asset* asset) {
  SaveContext* const context = asset->impl()->saveContext();
  return context ? context->guid(asset) : asset->guid();
}

std::vector<XAssetRef*>& SaveContext::xAssetRefs(Asset* asset) {
  // Checked first because operator[] would silently insert an empty list for an unknown asset.
  QV_CHECK(m_assetToXRefs.find(asset) != m_assetToXRefs.end());
  return m_assetToXRefs[asset];
}

const std::wstring& SaveContext::assetName(const Asset* asset) const { return asset->name(); }

void SaveContext::cacheBlobSerializerTrigger(BlobSerializerTrigger* trigger, const std::wstring& partName) {
  if (!QV_CHECK(trigger, "pTrigger")) return;
  ScopedLock lock(m_triggerLock, ScopedLock::eWriter, 0, 0);
  // A trigger counts once, since emplace keeps the first part name. After "a", a call with "b"
  // leaves "a" stored and makes isFirst false.
  const bool isFirst = m_triggerValues.emplace(PassiveRef<Entity>(trigger->segment(), trigger->id()), partName).second;
  // Released before the check, so that a report doesn't hold up other threads.
  lock.release();
  QV_CHECK(isFirst, "m_triggerValues.find(pTrigger) == m_triggerValues.end()");
}

void SaveContext::cacheImageSerializer(ImageSerializer* image) {
  const ScopedLock lock(m_triggerLock, ScopedLock::eWriter, 0, 0);
  m_imagesWithoutPart.emplace_back(image->segment(), image->id());
}
}
