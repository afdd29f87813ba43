#include "DataModel/Asset/Impl/ClosedAssets.h"

#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/Impl/ExternalFiles.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "Platform/Base/BugAlert.h"

#include <algorithm>
#include <ranges>

namespace Qv {
void ClosedAssets::add(Asset* asset) {
  const AssetImpl* const impl = asset->impl();
  std::optional<AssetManifest> manifest = AssetManifest::storedIn(*impl->packageAssetFolder());
  if (!QV_CHECK(manifest)) return;
  // The asset's folder stays in the package, so its name stays taken.
  m_pDocument->impl()->assetNames().add(manifest->name);
  if (manifest->baseServerTypeId.empty()) manifest->baseServerTypeId = asset->assetType()->baseServerIdentifier();
  if (const LinkMgr* const links = LinkMgr::find(m_pDocument)) links->impl()->addUsesOf(*manifest);
  const std::vector<Asset*>& listed =
      impl->isHidden() ? m_pDocument->impl()->hiddenAssets() : m_pDocument->impl()->assets();
  const auto place = static_cast<std::size_t>(std::ranges::find(listed, asset) - listed.begin());
  m_assets.push_back({std::move(*manifest), place, impl->externalFileBases()});
  noteActive(asset);
}

// Remembers which asset was active before the assets were closed. When the active asset closes, the first remaining one
// becomes active. Since nobody has chosen that asset, it isn't remembered when it closes too.
void ClosedAssets::noteActive(const Asset* asset) {
  const DocumentImpl* const document = m_pDocument->impl();
  if (asset != document->activeAsset()) return;
  const std::vector<Asset*>& assets = document->assets();
  const bool isSuccessor = !m_activeGuid.is_nil() && !assets.empty() && asset == assets.front();
  const Asset* const active = isSuccessor ? nullptr : document->toBeSavedActiveAsset();
  if (active) m_activeGuid = active->guid();
}

bool ClosedAssets::contains(const boost::uuids::uuid& guid) const {
  return std::ranges::any_of(m_assets, [&](const One& one) { return one.manifest.guid == guid; });
}

boost::uuids::uuid ClosedAssets::active() const {
  const One* found = nullptr;
  for (const One& one : m_assets)
    if (!one.manifest.isHidden && !isLost(one) && (!found || one.manifest.guid == m_activeGuid)) found = &one;
  return found ? found->manifest.guid : boost::uuids::uuid();
}

bool ClosedAssets::usesLink(const std::wstring& name) const {
  return std::ranges::any_of(m_assets, [&](const One& one) {
    return std::ranges::find(one.manifest.references, name, &AssetManifest::Reference::linkName) !=
           one.manifest.references.end();
  });
}

std::wstring ClosedAssets::nameOfUser(const Asset* asset) const {
  for (const One& one : m_assets)
    for (const AssetManifest::Reference& reference : one.manifest.references)
      if (reference.linkName.empty() && reference.targetAsset == asset->guid()) return one.manifest.name;
  return {};
}

// Each place was counted when the asset closed. So the asset that closed last is inserted first.
void ClosedAssets::addNames(std::vector<std::wstring>& names, bool hidden) const {
  for (const One& one : std::views::reverse(m_assets))
    if (one.manifest.isHidden == hidden)
      names.insert(names.begin() + static_cast<std::ptrdiff_t>(std::min(one.place, names.size())), one.manifest.name);
}

ZipFolder* ClosedAssets::folder(const One& one) const {
  return m_pDocument->impl()->assetZipFolder(one.manifest.name, /*create*/ false);
}

bool ClosedAssets::isLost(const One& one) const { return DocumentStreamer::isLost(*folder(one)); }

std::wstring ClosedAssets::lostText(const One& one) const {
  return AssetImpl::lostText(one.manifest.name, m_pDocument);
}

std::vector<ClosedAssets::MovedFile> ClosedAssets::filesToMove(const One& one, ZipFolder& folder,
                                                               const std::wstring& path, ExternalFiles& files) const {
  std::vector<MovedFile> moved;
  for (unsigned i = 0; i < folder.folders(); ++i)
    for (const ZipPart* const part : folder.folder(i)->partsThatEndWith(BlobPart::externalSuffix())) {
      const std::optional<ExternalRecord> record = ExternalRecord::read(part);
      const auto base = record ? one.fileBases.find(record->relativePlace()) : one.fileBases.end();
      if (base == one.fileBases.end()) continue;
      ExternalSource source = m_pDocument->impl()->externalFiles().sourceOf(*record, base->second);
      if (source.path.empty() || (base->second == path && !source.held)) continue;
      const std::wstring name = part->getName();
      const ExternalRecord wanted(path, one.manifest.name,
                                  name.substr(0, name.size() - BlobPart::externalSuffix().size()),
                                  record->sourcePath());
      moved.push_back({folder.folder(i), name, {std::move(source), files.reserve(wanted.renamed(), path), path}});
    }
  return moved;
}

void ClosedAssets::moveExternalFiles(Status& status) {
  ExternalFiles& files = m_pDocument->impl()->externalFiles();
  const std::wstring path = m_assets.empty() ? std::wstring() : ExternalRecord::baseOf(m_pDocument);
  for (One& one : m_assets)
    for (const MovedFile& file : filesToMove(one, *folder(one), path, files)) {
      if (!files.store(file.copy, status)) return;
      file.copy.record.write(*file.folder, file.part);
      one.fileBases[file.copy.record.relativePlace()] = path;
    }
}
}
