/*
 * Holds what a write of assets to another place needs, and undoes its traces in the documents
 * afterwards. A derived context first calls attach(), which claims the assets.
 * _adjustXAssetRefsAndExternalLinks() then copies their references and links, and
 * fireAssetSaving() lets receivers make late changes. The code that writes an asset finds the
 * context through the asset and takes guids and references from it, and writeLinks() stores the
 * collected links. The destructor detaches the assets, gives back old part names and sets the
 * noted change marks.
 */
#include "DataModel/Document/Impl/Writing/SaveContext.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Blob/BlobSerializerTrigger.h"
#include "DataModel/Blob/ImageSerializer.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Refs/XAssetRef.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"

#include <algorithm>

namespace Qv {
// The list is copied, so the destructor releases exactly the assets that were locked here, even if
// the context's own list shrinks later.
SaveContext::AssetLocks::AssetLocks(const std::vector<Asset*>& assets) : m_assets(assets) {
  for (Asset* const asset : m_assets) asset->impl()->addLock();
}

SaveContext::AssetLocks::~AssetLocks() {
  for (Asset* const asset : m_assets) asset->impl()->releaseLock();
}

// The set holds the same assets as the list, for quick lookups. Code that removes an asset from
// one must remove it from the other too.
SaveContext::SaveContext(std::vector<Asset*> assets, const std::wstring& path)
    : m_assets(std::move(assets)), m_assetSet(m_assets.begin(), m_assets.end()), m_path(path) {}

SaveContext::SaveContext(const Document* document, const std::wstring& path)
    : SaveContext(document->impl()->collectAllAssets(), path) {}

std::wstring SaveContext::linkBase() const { return LinkUtility::realPath(LinkUtility::absolutePath(m_path)); }

std::wstring SaveContext::externalBlobsBase() const { return fileBehindLink(m_path); }

// The asset locks are a member, so they last until this body has ended, unless unlockAssets() was
// called before.
SaveContext::~SaveContext() {
  m_blobLists.clear();
  delete m_pLinkMgr;
  for (const auto& [asset, refs] : m_assetToXRefs)
    for (const XAssetRef* const ref : refs) delete ref;
  // If attach() was refused, an asset may belong to another context, whose pointer must stay.
  for (Asset* const asset : m_assets)
    if (asset->impl()->saveContext() == this) asset->impl()->saveContext(nullptr);
  // The entity is looked up again here. If the lookup gives null or an object of another type, the
  // cast gives null and the entry is skipped.
  for (const auto& [entity, partName] : m_triggerValues)
    if (auto* const trigger = dynamic_cast<BlobSerializerTrigger*>(entity.getTarget())) trigger->partName(partName);
  for (const PassiveRef<Entity>& entity : m_imagesWithoutPart)
    if (auto* const image = dynamic_cast<ImageSerializer*>(entity.getTarget())) image->partName({});
  // This comes last, when the assets are detached. An exception that left a destructor would end
  // the program, so each call is wrapped on its own.
  for (const auto& [asset, newRevision] : m_marks) catchAndAlert([&] { asset->markDirty(newRevision); });
}

bool SaveContext::attach(Status& status) {
  // Every asset is checked before the first one is changed. If A is free and B is being written,
  // the call fails and A stays untouched.
  for (const Asset* const asset : m_assets) {
    if (!asset->impl()->saveContext()) continue;
    status.addError(formatText(L"The asset %1% is being written already.", asset->name()));
    return false;
  }
  m_assetLocks.emplace(m_assets);
  for (Asset* const asset : m_assets) asset->impl()->saveContext(this);
  return true;
}

// noteMark() records changes only while the flag is set. In a backup, a cancel request is checked
// before each asset, so the remaining receivers are skipped.
void SaveContext::fireAssetSaving() {
  m_bTellingReceivers = true;
  for (const Asset* const asset : m_assets)
    if (!asset->isAddInMissing() && !(m_bAutoSaving && AutoSaveGate::isCancelling())) asset->impl()->fireSaving();
  m_bTellingReceivers = false;
}

// The target is deleted or undone. The copy has no history, so no undo could restore the target there.
bool SaveContext::leadsNowhere(const XAssetRef* ref) {
  // A null target gives false, and so does a target in another document. Such references are not
  // treated as dead here.
  const Asset* const target = ref->target();
  return target && target->document() == ref->source()->document() && !target->impl()->belongsToDocument();
}

// Copies the references of the assets. If a reference leads out of the written assets, its copy adds a link to the
// context's link manager.
void SaveContext::_adjustXAssetRefsAndExternalLinks() {
  // The list is created even for an asset without references, because xAssetRefs() expects an
  // entry for each asset.
  for (Asset* const asset : m_assets) {
    std::vector<XAssetRef*>& copies = m_assetToXRefs[asset];
    for (unsigned i = 0; i < asset->refdAssets(); ++i) {
      const XAssetRef* const ref = asset->xAssetRef(i);
      if (leadsNowhere(ref) || (dropXAssetRefsOutsideSave() && !bothAssetsSaved(asset, ref->target()))) continue;
      // A reference inside the document has no link and must then have an empty link name. Its
      // copy keeps the reference's own link type and gets an absolute path type.
      const std::shared_ptr<LinkInfo> link = ref->link();
      QV_CHECK(link || ref->linkName().empty(), "pLinkInfo");
      copies.push_back(new XAssetRef(*ref, {}, link ? link->linkType() : ref->linkType(),
                                     link ? link->pathType() : LinkMgmtType::EPathType::eAbsolute));
      copies.back()->useCount(ref->useCount());
    }
  }
  // front() needs at least one asset. The indirect links are taken from the document of the first
  // asset alone.
  if (m_assets.empty()) return;
  copyIndirectLinks(m_assets.front()->document(), std::any_of(m_assets.begin(), m_assets.end(), [](const Asset* asset) {
                      return asset->impl()->hasUnreadXml();
                    }));
}

// The XML form stores no attributes of links. So an indirect link counts as an auxiliary link, until a segment that
// uses it is loaded.
void SaveContext::copyIndirectLinks(const Document* source, bool hasUnreadXml) {
  // A document without a link manager has nothing to copy. If references out of the save are
  // dropped, their links must not come back this way.
  const LinkMgr* const own = LinkMgr::find(source);
  if (!own || dropXAssetRefsOutsideSave()) return;
  for (const auto& [name, link] : own->allLinkInfos())
    if (LinkUtility::isEIPBackReferenceLink(link) || LinkUtility::isIndirectLink(link) ||
        (hasUnreadXml && link->linkType() == LinkMgmtType::ELinkType::eAuxiliary) ||
        (LinkUtility::isECADLink(link) && link->linkType() == LinkMgmtType::ELinkType::eAssociative))
      LinkMgrImpl::get(this)->impl()->copyLink(*link, /*addUse*/ false);
}

bool SaveContext::writeLinks(IBinaryWriteStream* stream, unsigned version) const {
  // The flag is written in any case, so a reader knows whether links follow. Omitted links and a
  // missing link manager both give false.
  const bool hasLinks = !m_bOmitLinks && m_pLinkMgr && m_pLinkMgr->hasLinks();
  stream->write(hasLinks);
  if (hasLinks) m_pLinkMgr->impl()->save(stream, version);
  return true;
}

// A null pointer is not in the set, so an asset without a parent or a reference without a target
// gives false.
bool SaveContext::bothAssetsSaved(const Asset* a, const Asset* b) const {
  return m_assetSet.contains(a) && m_assetSet.contains(b);
}

const boost::uuids::uuid& SaveContext::guid(const Asset* asset) { return asset->guid(); }
bool SaveContext::isCopyingAssetToDisk() const { return false; }
bool SaveContext::isCopyingAssetToDocument() const { return false; }

const boost::uuids::uuid& SaveContext::guidForSave(const Asset* asset) {
  SaveContext* const context = asset->impl()->saveContext();
  return context ? context->guid(asset) : asset->guid();
}

// Call this after the references have been copied. For an asset without an entry, operator[] would
// add an empty list.
std::vector<XAssetRef*>& SaveContext::xAssetRefs(Asset* asset) {
  QV_CHECK(m_assetToXRefs.find(asset) != m_assetToXRefs.end(), "m_assetToXRefs.find(pAsset) != m_assetToXRefs.end()");
  return m_assetToXRefs[asset];
}

const std::wstring& SaveContext::assetName(const Asset* asset) const { return asset->name(); }

void SaveContext::cacheBlobSerializerTrigger(BlobSerializerTrigger* trigger, const std::wstring& partName) {
  if (!QV_CHECK(trigger, "pTrigger")) return;
  ScopedLock lock(m_triggerLock, ScopedLock::eWriter);
  // emplace() keeps the first name. If a trigger is noted with "a" and then with "b", the
  // destructor restores "a". The lock is released before the check, so a report doesn't run under
  // it.
  const bool isFirst = m_triggerValues.emplace(PassiveRef<Entity>(trigger->segment(), trigger->id()), partName).second;
  lock.release();
  QV_CHECK(isFirst, "m_triggerValues.find(pTrigger) == m_triggerValues.end()");
}

void SaveContext::cacheImageSerializer(ImageSerializer* image) {
  const ScopedLock lock(m_triggerLock, ScopedLock::eWriter);
  m_imagesWithoutPart.emplace_back(image->segment(), image->id());
}
}
