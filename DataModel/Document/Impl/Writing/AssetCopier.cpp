/*
 * Copies in phases that copy() runs in a fixed order: write the sources into the target's package,
 * load them from there, add references, carry over links, initialize. The phases communicate
 * through members: write() fills the folder names, the descriptions of what was written and the
 * links of the save context, load() builds the map from source to copy, and the later phases read
 * these. An error stops the remaining phases, and takeBack() then compares with what the
 * constructor recorded to undo the changes.
 */
#include "DataModel/Document/Impl/Writing/AssetCopier.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Package/ManifestLoaders.h"
#include "DataModel/Document/Impl/Package/ManifestSavers.h"
#include "DataModel/Document/Impl/Package/ManifestStreamCreators.h"
#include "DataModel/Document/Impl/Writing/WriteToDocumentSaveContext.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/MultiThread/AssetDataLoader.h"
#include "DataModel/MultiThread/SegmentSaver.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Utility/DataModelUuidGenerator.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
LinkMgr::Links persistentLinks(const LinkMgr* links) { return links ? links->allLinkInfos() : LinkMgr::Links(); }

// The loader will read these parts from the same package, so they must stand at their start again.
// Only parts in direct sub-folders are rewound.
void rewindSegments(const ZipFolder& assetFolder) {
  for (unsigned i = 0; i < assetFolder.folders(); ++i)
    for (unsigned j = 0; j < assetFolder.folder(i)->parts(); ++j) assetFolder.folder(i)->part(j)->seek(0);
}
}

AssetCopier::AssetCopier(std::vector<Asset*> sources, Document* target)
    : m_sources(std::move(sources)),
      m_pTarget(target),
      m_changeBefore(target->changeType()),
      m_linksBefore(persistentLinks(LinkMgr::find(target))) {}

bool AssetCopier::copy(bool dropXAssetRefsOutsideCopy, bool copyBackReferenceLinks,
                       std::unique_ptr<AssetUuidGenerator> generator, Status& status) {
  const SaveContext::AssetLocks locks(m_sources);
  ScopedStatusMerger copying(status);
  catchInto(copying, L"Got an unknown exception when copying assets.", [&] {
    {
      // The inner block destroys the context before load() starts. Its references are deleted
      // then, so write() has already put what is needed later into m_written and m_linksOfContext.
      WriteToDocumentSaveContext context(m_sources, m_pTarget, std::move(generator));
      context.setDropXAssetRefsOutsideSave(dropXAssetRefsOutsideCopy);
      write(context, copying);
    }
    if (!copying.isError()) load(copying);
    if (copying.isError()) return;
    copyBackAndIndirectLinks(copyBackReferenceLinks);
    initializeCopies(copying);
  });
  // Runs after a failure too. load() enters a copy into m_copies before it looks at the status, so
  // a copy whose load reported an error is also unlocked before takeBack() erases it.
  for (const auto& [source, copy] : m_copies) {
    copy->impl()->isLoadingCopiedAsset(false);
    copy->impl()->sourceAsset(nullptr);
    copy->impl()->releaseLock();
  }
  if (copying.isError()) takeBack();
  return !copying.isError();
}

// ---- Writing ----

void AssetCopier::write(WriteToDocumentSaveContext& context, Status& status) {
  // The names are recorded before anything is written, so takeBack() can find the folders of a
  // write that stopped halfway.
  for (const Asset* const source : m_sources) m_folderNames.push_back(context.uniqueAssetName(source));
  context.initialize(status);
  if (!status.isError()) SegmentSaver(&context).save(status);
  if (status.isError()) return;
  m_linksOfContext = persistentLinks(context.linkMgr());
  for (Asset* const source : m_sources) {
    m_written.push_back(describe(context, source));
    ZipFolder* const folder = context.assetFolder(source);
    rewindSegments(*folder);
    m_written.back().manifest.write(AssetManifestStreamCreator(folder).createManifestStream());
  }
}

AssetCopier::Written AssetCopier::describe(WriteToDocumentSaveContext& context, Asset* source) const {
  Written written{source, AssetManifestSaver::manifest(source, &context), {}};
  AssetManifest& manifest = written.manifest;
  manifest.name = context.uniqueAssetName(source);
  // A copy stays hidden only if its parent is copied too. A hidden asset copied without its parent
  // becomes visible.
  manifest.isHidden = manifest.isHidden && context.bothAssetsSaved(source, source->parentAsset());
  const std::vector<XAssetRef*>& refs = context.xAssetRefs(source);
  // The manifest's references and the context's list must have the same order, since index i pairs
  // them. The target is taken out as a plain pointer because the XAssetRef dies with the context.
  for (std::size_t i = 0; i < manifest.references.size(); ++i) {
    const AssetManifest::Reference& stored = manifest.references[i];
    const auto link = m_linksOfContext.find(stored.linkName);
    written.references.push_back({stored, refs[i]->target(), link == m_linksOfContext.end() ? nullptr : link->second});
  }
  return written;
}

// ---- Loading ----

void AssetCopier::load(Status& status) {
  for (const Written& written : m_written) {
    AssetManifest manifest = written.manifest;
    // References wait until all copies exist. If A references B and is loaded first, B's copy
    // isn't in m_copies yet, and the reference could not be led to it.
    manifest.references.clear();
    Asset* const copy = AssetManifestLoader::load(m_pTarget, std::move(manifest), /*newGuids*/ false, status);
    copy->addLock(L"AssetCopier");
    // This must be set early, since receivers of events may use the copy before the load has ended.
    copy->impl()->isLoadingCopiedAsset(true);
    copy->impl()->sourceAsset(written.source);
    m_copies[written.source] = copy;
    if (status.isError()) return;
    copy->impl()->loadBlobFoldersAndParts();
  }
  for (const Written& written : m_written)
    for (const Reference& reference : written.references)
      if (!status.isError()) addReference(copyOf(written.source), reference, status);
}

void AssetCopier::addReference(Asset* copy, const Reference& reference, Status& status) const {
  const AssetManifest::Reference& stored = reference.stored;
  const LinkInfo* const link = reference.link.get();
  const auto linkType =
      std::max(LinkMgmtType::ELinkType(stored.linkType), link ? link->linkType() : LinkMgmtType::ELinkType());
  LinkMgrImpl* const links = link ? LinkMgr::get(m_pTarget)->impl() : nullptr;
  if (!reference.target) {
    // The target document references its own asset here, but has lost it.
    if (!link || LinkMgrImpl::leadsTo(*link, m_pTarget)) return;
    const std::wstring name = links->copyLink(*link, /*addUse*/ true)->name();
    copy->impl()->addAssetRef(nullptr, name, stored.targetAsset, stored.targetRevision, stored.useCount, linkType,
                              stored.physicalChange);
    return;
  }
  // The target is deleted or undone, but the reference still exists.
  if (!reference.target->impl()->belongsToDocument()) return;
  Asset* target = reference.target;
  // A target that was copied along is replaced by its copy. A target in another document without a
  // link stands for an asset of the target document, which is looked up by the stored guid.
  // Otherwise the reference keeps pointing to the original.
  if (const auto copied = m_copies.find(target); copied != m_copies.end())
    target = copied->second;
  else if (!link && target->document() != m_pTarget)
    target = m_pTarget->findInAllAsset(stored.targetAsset);
  // Must be asked before addAssetRef(), which can create the link. Only a link that is new here
  // takes the source's attributes; one the document already had keeps its own.
  const bool hadLink = links && links->linkInfo(target->document());
  XAssetRef* const ref =
      copy->addAssetRef(target, linkType, link ? link->pathType() : LinkMgmtType::EPathType::eAbsolute);
  if (!ref)
    return status.addError(formatText(L"The copy of asset %1% cannot reference %2%.", copy->name(), target->name()));
  ref->useCount(stored.useCount);
  if (link && !hadLink) ref->link()->takeAttributes(*link);
}

// The context has the indirect links that the written streams use. The other links come from the documents of the
// sources.
void AssetCopier::copyBackAndIndirectLinks(bool copyBackReferenceLinks) const {
  const auto carry = [&](const LinkMgr::Links& links) {
    for (const auto& [name, link] : links)
      if (link->toDocument() != m_pTarget &&
          (LinkUtility::isIndirectLink(link) || (copyBackReferenceLinks && LinkUtility::isEIPBackReferenceLink(link))))
        LinkMgr::get(m_pTarget)->impl()->copyLink(*link, /*addUse*/ false);
  };
  carry(m_linksOfContext);
  // Starting with the target skips its own links, and insert() lets each source document through
  // once: three sources from two other documents give two calls.
  std::set<const Document*> documents{m_pTarget};
  for (const Asset* const source : m_sources)
    if (documents.insert(source->document()).second) carry(persistentLinks(LinkMgr::find(source->document())));
}

void AssetCopier::initializeCopies(Status& status) const {
  for (const Asset* const source : m_sources) copyOf(source)->notifyOfHalfOpen();
  for (const Asset* const source : m_sources) {
    Asset* const copy = copyOf(source);
    if (copy->impl()->isSilent())
      AssetDataLoader(copy).load(status);
    else
      copy->fullyInitializeIfNeeded(status);
    if (status.isError()) return;
  }
  m_pTarget->markDirty(/*newVersion*/ true);
  for (const Asset* const source : m_sources) {
    copyOf(source)->markDirty(/*newRevision*/ true);
    copyOf(source)->impl()->clearMigrated();
  }
}

// Removes the copies after a failure. If one of their folders stayed in the package, the next open would load it as an
// asset.
void AssetCopier::takeBack() const {
  const std::set<std::wstring> names(m_folderNames.begin(), m_folderNames.end());
  // Goes by name rather than by m_copies, since an asset may already be in the document when its
  // load throws before the entry is made.
  std::vector<Asset*> copies = m_pTarget->impl()->collectAllAssets();
  std::erase_if(copies, [&](const Asset* asset) { return !names.contains(asset->name()); });
  // This is a separate pass, so that no copy still references another when the first is erased.
  for (Asset* const copy : copies) copy->clearAssetRefs();
  for (Asset* const copy : copies) {
    Status ignored;
    if (m_pTarget->activeAsset() == copy) m_pTarget->activeAsset(nullptr);
    copy->erase(ignored);
  }
  for (const std::wstring& name : names)
    if (m_pTarget->impl()->zipPackage()) m_pTarget->impl()->zipPackage()->getRoot()->deleteFolder(name);
  // persistentLinks() returns its own map, so links can be removed during the loop. Those present
  // before the copy stay.
  for (const auto& [name, link] : persistentLinks(LinkMgr::find(m_pTarget)))
    if (!m_linksBefore.contains(name)) LinkMgr::get(m_pTarget)->removeLink(name, /*removeAll*/ true);
  if (m_changeBefore == m_pTarget->changeType()) return;
  // Clearing comes first, then the former type is marked again. A document that was clean just
  // stays cleared.
  m_pTarget->clearChange(/*newVersion*/ false);
  if (m_changeBefore != EChangeType::eClean) m_pTarget->markChange(m_changeBefore, /*newVersion*/ false);
}
}
