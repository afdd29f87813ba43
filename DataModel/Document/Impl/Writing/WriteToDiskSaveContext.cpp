/*
 * Writes a set of assets, or a whole document, as a package file in three stages. prepare() checks
 * and attaches the assets, creates the package and gives each asset a folder, which is copied from
 * the stored package or filled by the segment saver. read() then stores external files, segments,
 * previews and at last the document manifest. writePackage(), or the function from
 * takePackageWriter(), replaces the file. The stages must run in this order. They share
 * m_saveState: after a failed step, the later ones do nothing.
 */
#include "DataModel/Document/Impl/Writing/WriteToDiskSaveContext.h"

#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/Package/AssetManifest.h"
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"
#include "DataModel/Document/Impl/Package/ManifestSavers.h"
#include "DataModel/Document/Impl/Package/ManifestStreamCreators.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/MultiThread/SegmentSaver.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Stream/JsonDocReferenceUrnsStream.h"
#include "DataModel/Stream/XmlManifestStream.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/OptionGroups.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
// Fills the copy of a folder. The copy shares the stored bytes. Parts that the copy already has were made by receivers
// of assetSaving, and stay.
void fillFrom(const ZipFolder& stored, ZipFolder& copy, bool withBlobs = true) {
  // A folder that exists on both sides is merged, and a missing one is copied whole. If the copy
  // has A and the store has A and B, A is merged and B is copied. Leaving out blob folders applies
  // to the top level alone, since the recursion uses the default.
  for (unsigned i = 0; i < stored.folders(); ++i) {
    const ZipFolder& folder = *stored.folder(i);
    if (!withBlobs && BlobLists::isStoredFolder(folder)) continue;
    if (ZipFolder* const present = copy.getFolder(folder.getName()))
      fillFrom(folder, *present);
    else
      folder.copyTo(&copy);
  }
  for (unsigned i = 0; i < stored.parts(); ++i)
    if (const ZipPart& part = *stored.part(i); !copy.getPart(part.getName()))
      copy.createPart(part.getName(), part.content());
}

// When a folder is copied, its streams still have the version and the types of the stored manifest. So the new manifest
// must contain these values.
void keepWhatDescribesStreams(AssetManifest& manifest, ZipFolder& folder) {
  // A folder without a manifest, or with that of another asset, can't describe the copied streams.
  // The exception is turned into an error by runStep(), so no file is written.
  std::optional<AssetManifest> stored = AssetManifest::storedIn(folder);
  if (!stored || stored->guid != manifest.guid)
    throw Exception(formatText(L"The stored data of asset %1% is missing.", manifest.name));
  manifest.persistedVersion = stored->persistedVersion;
  manifest.typeId = stored->typeId;
  // An empty stored value doesn't replace the one that the new manifest already has.
  if (!stored->baseServerTypeId.empty()) manifest.baseServerTypeId = stored->baseServerTypeId;
  manifest.maxMigratorNumbers = std::move(stored->maxMigratorNumbers);
  manifest.segments = std::move(stored->segments);
}
}

// The file gets a random identifier, so it counts as a document of its own. Neither m_pDocument
// nor m_pWhole is set here, so closed assets and the root parts of the source are not copied.
WriteToDiskSaveContext::WriteToDiskSaveContext(std::vector<Asset*> assets, DocumentType* type, const std::wstring& path)
    : SaveContext(std::move(assets), path),
      m_pDocumentType(type),
      m_documentIdentifier(UuidGenerator::generateRandomUuid()) {}

// The file keeps the document's identifier and represents that document. With m_pWhole set, its
// closed assets are written too.
WriteToDiskSaveContext::WriteToDiskSaveContext(Document* document, const std::wstring& path)
    : SaveContext(document, path),
      m_pDocumentType(document->documentType()),
      m_pDocument(document),
      m_pWhole(document),
      m_documentIdentifier(document->identifier()) {}

WriteToDiskSaveContext::~WriteToDiskSaveContext() = default;

// The step reports into its own status, which is merged into the caller's. So an older error in
// the caller's status doesn't make this step fail. The classic locale keeps numbers independent of
// the user's settings: 1.5 is not written as 1,5.
void WriteToDiskSaveContext::runStep(Status& status, const std::function<void(Status&)>& step) {
  if (m_saveState != eWritePending) return;
  const Utility::LocaleSwitchToClassic classicLocale;
  ScopedStatusMerger own(status);
  catchInto(own, L"Got an unknown exception when saving document.", [&] { step(own); });
  if (own.isError()) setSaveState(eStepFailed);
}

// The failure is logged when the state first leaves eWritePending. Setting a failed state again
// adds no second entry, and backups are not logged.
void WriteToDiskSaveContext::setSaveState(ESaveState state) {
  const bool wasPending = std::exchange(m_saveState, state) == eWritePending;
  if (wasPending && state != eWritePending && !m_bAutoSaving)
    AppLogMgr::appLog(AppLogMgr::eFailure, formatText(L"Failed to write a document to disk as file %1%", m_path));
}

// ---- Preparing ----

void WriteToDiskSaveContext::prepare(Status& status) {
  // The order matters. Assets are left out before the checks, so these see what will be written.
  // Receivers run before the folders are placed, because they may rename assets or add parts. The
  // manifests follow the placing, since they need the folders and final names.
  runStep(status, [this](Status& own) {
    leaveOutLost(own);
    chooseClosedAssets(own);
    checkAssets(own);
    if (own.isError() || !attach(own)) return;
    m_pPackage = ZipPackage::create(m_path, own);
    initialize();
    fireAssetSaving();
    for (Asset* const asset : m_assets) placeAsset(asset, own);
    for (const ClosedAssets::One* const asset : m_closedAssets) placeClosedAsset(*asset);
    // Placing goes on after an error, so one attempt can report several assets whose data is not
    // loaded.
    if (own.isError()) return;
    m_pSegmentSaver = std::make_unique<SegmentSaver>(this);
    m_pSegmentSaver->prepare(own);
    if (own.isError()) return;
    for (Asset* const asset : m_assets) saveAssetManifest(asset, own);
    saveRootParts(own);
    // This is built now but written at the end of read(), together with the links.
    m_manifest = documentManifest();
  });
  if (m_bAutoSaving) unlockAssets();  // from now on, a close of an asset ends the backup first
}

void WriteToDiskSaveContext::leaveOutLost(Status& status) {
  std::erase_if(m_assets, [&](const Asset* asset) {
    // A lost asset is left out if its own package folder would have to be copied. If it can be
    // written from memory, folderToCopy() returns null, and the asset stays as long as it has a
    // package folder.
    const bool isLost = asset->impl()->isLost() && folderToCopy(asset) == asset->impl()->packageAssetFolder();
    if (isLost) status.addWarning(asset->impl()->lostText());
    // Without this, bothAssetsSaved() would take a reference to the lost asset for one inside the
    // copy.
    if (isLost) m_assetSet.erase(asset);
    return isLost;
  });
}

// Closed assets are copied as they are stored. So none of their references can be dropped.
void WriteToDiskSaveContext::chooseClosedAssets(Status& status) {
  if (!m_pWhole) return;
  const ClosedAssets& closed = m_pWhole->impl()->closedAssets();
  // m_closedAssets keeps pointers into this list, so the list must not change until the closed
  // assets have been placed.
  for (const ClosedAssets::One& one : closed.all()) {
    // A link name marks a reference to another document. A reference inside the document has none
    // and doesn't keep the asset out of the copy.
    const bool leadsOut = std::ranges::any_of(
        one.manifest.references, [](const AssetManifest::Reference& reference) { return !reference.linkName.empty(); });
    if (closed.isLost(one))
      status.addWarning(closed.lostText(one));
    else if (leadsOut && dropXAssetRefsOutsideSave())
      status.addWarning(formatText(L"The asset %1% is not in the copy: it is closed, and references other documents.",
                                   one.manifest.name));
    else
      m_closedAssets.push_back(&one);
  }
}

void WriteToDiskSaveContext::copyLinksOfClosedAssets() {
  // The closed assets have no reference objects that _adjustXAssetRefsAndExternalLinks() could
  // copy. So their links are found through the link names in the stored manifests, and each such
  // reference is counted as a use.
  if (m_closedAssets.empty()) return;
  copyIndirectLinks(m_pWhole, !DocumentStreamer::packageHasBinaryManifest(m_pWhole->impl()->zipPackage()));
  const LinkMgr* const own = LinkMgr::find(m_pWhole);
  for (const ClosedAssets::One* const one : m_closedAssets)
    for (const AssetManifest::Reference& reference : one->manifest.references)
      if (const std::shared_ptr<LinkInfo> link = own ? own->linkInfo(reference.linkName) : nullptr)
        LinkMgrImpl::get(this)->impl()->copyLink(*link, /*addUse*/ true);
}

void WriteToDiskSaveContext::placeClosedAsset(const ClosedAssets::One& one) {
  const ClosedAssets& closed = m_pWhole->impl()->closedAssets();
  ZipFolder& folder = *m_pPackage->getRoot()->createFolder(one.manifest.name);
  fillFrom(*closed.folder(one), folder);
  // An asset stored in the XML form has no binary manifest. A binary package needs one, so it is
  // written from the values that were read before.
  if (isBinary() && !DocumentStreamer::hasManifest(&folder, /*binary*/ true))
    AssetManifest(one.manifest).write(AssetManifestStreamCreator(&folder).createManifestStream());
  // External files are stored beside the document file, so the copy needs its own. The new record
  // goes into the copied folder at once, and the file itself is queued for read().
  for (ClosedAssets::MovedFile& file : closed.filesToMove(one, folder, externalBlobsBase(), *m_pExternalFiles)) {
    file.copy.record.write(*file.folder, file.part);
    m_externalCopies.push_back(std::move(file.copy));
  }
}

// Reports errors that would prevent the next open.
void WriteToDiskSaveContext::checkAssets(Status& status) const {
  // Closed assets count too. A document whose assets are all closed can still be written.
  if (m_assets.empty() && m_closedAssets.empty())
    return status.addError(L"The document has no assets: its file could not be opened again");
  // A backup needs m_pDocument, both here and for the version in documentManifest().
  if (m_bAutoSaving && m_pDocument->impl()->migrators().failure().isError())
    return status.addError(formatText(L"%1% can't be backed up: its migration failed.", m_pDocument->displayName()));
  std::set<std::wstring> names;
  std::set<boost::uuids::uuid> guids;
  std::set<const Document*> parts;
  for (const Asset* const asset : m_assets) {
    // Names that differ only in case count as equal, so "Part" and "part" are refused. The assets'
    // folders in the package are named after them.
    if (!names.insert(foldedCase(asset->name())).second || !guids.insert(asset->guid()).second)
      return status.addError(formatText(L"Two of the assets have the name or the identifier of %1%.", asset->name()));
    // The targets are not checked for a backup, nor when references out of the save are dropped.
    for (unsigned i = 0; !m_bAutoSaving && !dropXAssetRefsOutsideSave() && i < asset->refdAssets(); ++i) {
      const Asset* const target = asset->refdAsset(i);
      if (!target || leadsNowhere(asset->xAssetRef(i)) || bothAssetsSaved(asset, target)) continue;
      const Document* const part = target->document();
      // A link needs a path to lead to, so a target document without one is an error. A path whose
      // file doesn't exist yet gives just a warning.
      if (part->path().empty())
        return status.addError(formatText(L"The asset %1% references %2% in the document %3%, which has no file.",
                                          asset->name(), target->name(), part->displayName()));
      // The set limits this to one warning for each document. If three references lead to the same
      // unsaved document, the first one reports it.
      if (!part->isCloud() && parts.insert(part).second && !LinkUtility::fileExists(part->absolutePath()))
        status.addWarning(formatText(L"The copy needs %1%, which has no file before it is saved.", part->path()));
    }
  }
}

void WriteToDiskSaveContext::initialize() {
  _adjustXAssetRefsAndExternalLinks();
  copyLinksOfClosedAssets();
  // Without open assets m_pActiveAsset is not set, and activeAssetGuid() asks the closed assets.
  if (m_assets.empty()) return;
  const auto isActive = [](const Asset* asset) { return asset == asset->document()->impl()->toBeSavedActiveAsset(); };
  auto active = std::find_if(m_assets.begin(), m_assets.end(), isActive);
  // If the active asset is not in the copy, the first asset that will be visible takes its place.
  // There is one, as long as parents form no circle: if A and its parent B are both invisible and
  // B's parent is not in the copy, B doesn't stay hidden and is chosen.
  if (active == m_assets.end())
    active = std::find_if(m_assets.begin(), m_assets.end(), [this](const Asset* asset) { return !staysHidden(asset); });
  m_pActiveAsset = *active;
}

boost::uuids::uuid WriteToDiskSaveContext::activeAssetGuid() const {
  // If there is neither an active asset nor a whole document, the result is the nil guid.
  if (m_pActiveAsset) return m_pActiveAsset->guid();
  return m_pWhole ? m_pWhole->impl()->closedAssets().active() : boost::uuids::uuid();
}

bool WriteToDiskSaveContext::staysHidden(const Asset* asset) const {
  // An invisible asset stays hidden only together with its parent. If it is copied without the
  // parent, it becomes visible in the copy.
  return !asset->isVisible() && bothAssetsSaved(asset, asset->parentAsset());
}

std::wstring WriteToDiskSaveContext::folderName(const Asset* asset) const {
  // The name also marks the active asset, so initialize() must have chosen it before the folders
  // are named.
  return asset->name() + (asset == m_pActiveAsset ? Asset::activeSuffix() : L"") + Asset::folderExtension();
}

// Receivers of assetSaving may still rename the asset. So the folder gets its final name in placeAsset().
ZipFolder* WriteToDiskSaveContext::assetFolder(Asset* asset) {
  // The folder is made on the first request, under the guid, and is found by the asset from then
  // on. So the later renaming doesn't matter to callers. Before the package exists, the result is
  // null.
  const auto found = m_folders.find(asset);
  if (found != m_folders.end()) return found->second;
  if (!m_pPackage) return nullptr;
  return m_folders[asset] = m_pPackage->getRoot()->createFolder(fromUuid(asset->guid()));
}

bool WriteToDiskSaveContext::canBeWritten(const Asset* asset) {
  return asset->segmentsLoaded() && !asset->isAddInMissing();
}

bool WriteToDiskSaveContext::needsLoading(const Asset* asset) const {
  // These assets are not to be loaded: the first two kinds can't be, and the last one has its
  // segments already.
  if (asset->isAddInMissing() || asset->impl()->isLost() || !asset->impl()->lacksSegments()) return false;
  // The stored folder doesn't contain unsaved changes, so copying it would lose them.
  if (asset->isDirty(/*askAdapter*/ true) || asset->isSmudge()) return true;
  // Stored streams can't drop a reference. The asset must be loaded and written anew.
  if (dropXAssetRefsOutsideSave() && asset->refdAssets() != 0) return true;
  // The streams store references inside a document in another way than references to other documents.
  for (unsigned i = 0; i < asset->refdAssets(); ++i)
    if (!leadsNowhere(asset->xAssetRef(i)) &&
        asset->xAssetRef(i)->linkName().empty() != bothAssetsSaved(asset, asset->refdAsset(i)))
      return true;
  // Each reference keeps its form, so the stored folder can be copied. A reference without a link
  // name whose target stays outside the copy would have returned true above, as would one with a
  // link name whose target is in the copy.
  return false;
}

const ZipFolder* WriteToDiskSaveContext::folderToCopy(const Asset* asset) const {
  // Null means that there is no folder to copy. placeAsset() then writes the asset from memory, or
  // reports an error if it isn't loaded.
  return canBeWritten(asset) || asset->isLoadingCopiedAsset() ? nullptr : asset->impl()->packageAssetFolder();
}

// Copies the asset's stored folder, or prepares the asset for being written. Even then the stored folder is copied
// first, if some segments aren't loaded. A backup always copies it, to get the previews.
void WriteToDiskSaveContext::placeAsset(Asset* asset, Status& status) {
  AssetImpl* const impl = asset->impl();
  const ZipFolder* stored = folderToCopy(asset);
  if (!stored && !canBeWritten(asset))
    return status.addError(formatText(L"The data of asset %1% is not loaded", asset->name()));
  const bool isWritten = !stored;
  // From here on, a stored folder no longer means that the asset is merely copied. isWritten keeps
  // that decision.
  if (isWritten && (m_bAutoSaving || impl->lacksSegments())) stored = impl->packageAssetFolder();
  // Blobs are written anew only if no segment is missing. So a backup of a fully loaded asset
  // copies the stored folder without its blob folders, while an asset that lacks segments gets
  // them as well.
  const bool writesBlobs = isWritten && !impl->lacksSegments();
  ZipFolder* const folder = assetFolder(asset);
  folder->setName(folderName(asset));
  if (stored) fillFrom(*stored, *folder, !writesBlobs);
  if (isWritten) {
    m_written.insert(asset);
    impl->renumberSegmentFolders();
  }
  // Copied blobs may have external files, whose records must fit the new place. Newly written
  // blobs don't need this.
  if (!writesBlobs && stored == impl->packageAssetFolder())
    impl->copyExternalRecords(*folder, externalBlobsBase(), m_externalCopies, status);
}

void WriteToDiskSaveContext::saveAssetManifest(Asset* asset, Status& status) {
  // at() throws if the asset has no folder, so placeAsset() must have run before.
  ZipFolder* const folder = m_folders.at(asset);
  AssetManifest manifest = AssetManifestSaver::manifest(asset, this);
  manifest.isHidden = staysHidden(asset);
  // The other values, such as the name and the hidden state, stay those of the new manifest.
  if (!isWritten(asset)) keepWhatDescribesStreams(manifest, *folder);
  if (isBinary()) return manifest.write(AssetManifestStreamCreator(folder).createManifestStream());
  // A save would give the asset this guid if it has none. But a copy must not change the asset.
  manifest.properties.try_emplace("physicalChangeGuid", fromUuid({}));
  XmlAssetManifestStream stream(asset);
  manifest.write(stream.document());
  stream.terminate(status);
}

// If the file represents a document, it gets all root parts of that document's package.
void WriteToDiskSaveContext::saveRootParts(Status& status) {
  ZipFolder* const root = m_pPackage->getRoot();
  DocumentImpl* const document = m_pDocument ? m_pDocument->impl() : nullptr;
  // Without a document or a package there are no parts to copy, and the loop below ends at once.
  const ZipFolder* const own = document && document->zipPackage() ? document->zipPackage()->getRoot() : nullptr;
  for (unsigned i = 0; own && i < own->parts(); ++i) root->createPart(own->part(i)->getName(), own->part(i)->content());
  // The loop has also copied the old document manifest, in whichever form it was stored. It must
  // not remain beside the new one.
  root->deleteParts({IManifestStreamCreator::manifestFileName(), XmlManifestStream::manifestFileName()});
  // If the stored properties could not be read and the document still has none, the part copied
  // above stays. Writing here would replace it with empty properties. Properties that were set
  // since then are written.
  if (!document || !document->flags().propertiesUnreadable || *document->properties() != JSONNode())
    PropertyStreamSaver(DocManifestStreamCreator(root).createPropertyStream(), m_pDocument).save(status);
  if (document && (!document->flags().referenceDataUnreadable || *document->componentReferenceData() != JSONNode()))
    JsonDocReferenceUrnsStream(root).save(status, *document->componentReferenceData());
}

// Some values come from the document of the assets. It knows which migrators the stored data has seen, and the names of
// types that aren't registered.
DocumentManifest WriteToDiskSaveContext::documentManifest() const {
  // front() is valid here, because checkAssets() refuses an empty list, and without m_pWhole no
  // closed assets are chosen.
  const Document* const source = m_pWhole ? m_pWhole : m_assets.front()->document();
  DocumentManifest manifest = DocumentManifestSaver::manifest(source);
  QV_CHECK(m_pDocumentType || m_pDocument, "pDocumentType");
  if (m_pDocumentType != source->documentType()) DocumentManifestSaver::setType(manifest, m_pDocumentType);
  manifest.m_docIdentifier = m_documentIdentifier;
  manifest.m_softwareVersion = SoftwareVersion::versionInfo(SoftwareVersion::currentSoftwareVersion()).versionNumber();
  manifest.m_activeAssetGuid = activeAssetGuid();
  // A backup carries the version that the document keeps for its backups. Any other copy is a new
  // version with its own guid.
  manifest.m_versionGuid = m_bAutoSaving ? m_pDocument->impl()->backupVersion() : UuidGenerator::generateRandomUuid();
  if (m_pDocument) return manifest;
  // From here on, the file is an export that doesn't stand for the document, so it doesn't take
  // over the earlier versions.
  manifest.m_previousVersions.clear();
  // A selection of assets needs its own name lists. Those of the source would also name assets
  // that are not in the file.
  if (!m_pWhole) {
    manifest.m_visibleAssetNames.clear();
    manifest.m_hiddenAssetNames.clear();
    for (const Asset* const asset : m_assets)
      (staysHidden(asset) ? manifest.m_hiddenAssetNames : manifest.m_visibleAssetNames).push_back(asset->name());
  }
  manifest.m_bNameFollowsFile = true;
  manifest.m_lineageSnapshot = L"NA_EXPORT";
  return manifest;
}

// ---- Reading ----

void WriteToDiskSaveContext::read(Status& status) {
  runStep(status, [this](Status& own) {
    if (!QV_CHECK(m_pSegmentSaver)) return own.addError(L"The save was not prepared.");
    // The saver is moved out of the member, so it is destroyed at the end of this step even after
    // an error, and a second read() is refused.
    const std::unique_ptr<SegmentSaver> saver = std::move(m_pSegmentSaver);
    // The files queued during prepare() are stored first. If one fails, the segments are not
    // written. A cancelled backup skips the files that remain.
    for (const ExternalCopy& copy : m_externalCopies)
      if (!(m_bAutoSaving && AutoSaveGate::isCancelling())) m_pExternalFiles->store(copy, own);
    if (!own.isError()) saver->write(own);
    if (own.isError()) return;
    if (!m_bAutoSaving && !m_bSkipPreviews) savePreviews();
    saveDocumentManifest(own);  // this comes last, since the segments may have added links
  });
}

void WriteToDiskSaveContext::savePreviews() const {
  // A folder that was merely copied is skipped. For cloud documents, previews also depend on the
  // user's option.
  for (const Asset* const asset : m_assets)
    if (isWritten(asset) && asset->adapter() &&
        (!asset->document()->isCloud() || GeneralOptionGroup::savePreviewEnabled()))
      asset->adapter()->savePreview();
}

void WriteToDiskSaveContext::saveDocumentManifest(Status& status) {
  ZipFolder* const root = m_pPackage->getRoot();
  if (isBinary()) {
    // The manifest calls back at the place where the links belong in its stream. They are written
    // in the manifest's own version.
    IBinaryWriteStream* const stream = DocManifestStreamCreator(root).createManifestStream();
    m_manifest.write(stream, [&] { return writeLinks(stream, m_manifest.m_nPersistedVersion); });
    return;
  }
  XmlDocManifestStream stream(root, /*isReading*/ false);
  const XMLNode links = m_manifest.write(stream.document());
  if (m_pLinkMgr) m_pLinkMgr->impl()->save(links);
  stream.terminate(status);
}

// ---- Writing ----

namespace {
void replaceFile(ZipPackage& package, ExternalFiles& files, const std::wstring& path, Status& status) {
  // If the path is a symbolic link, the external files belong beside the real file, so its path is
  // used for them.
  const std::wstring base = fileBehindLink(path);
  files.releaseAllOf(base);
  // After a failed save nothing is committed. The external files must not take effect without the
  // package that refers to them.
  if (!package.save(status, {}, DocumentStreamer::mayLack)) return;
  files.commit(base, package);
  files.waitForCleanUp();  // This may take a while. But only copies and backups are written here, and no saves.
}
}

// The function holds the package, the external files and the path itself and doesn't use the
// context, so it may run after the context is gone. Afterwards m_pPackage is empty, so this
// replaces a call of writePackage(). If a step has failed before, the function does nothing.
std::function<void(Status&)> WriteToDiskSaveContext::takePackageWriter() {
  return [package = std::move(m_pPackage), files = m_pExternalFiles, path = m_path,
          isWhole = m_saveState == eWritePending](Status& status) {
    if (isWhole && package) replaceFile(*package, *files, path, status);
  };
}

void WriteToDiskSaveContext::writePackage(Status& status) {
  runStep(status, [this](Status& own) {
    boost::system::error_code error;  // if this fails, the save reports what is wrong with the path
    boost::filesystem::create_directories(boost::filesystem::path(m_path).parent_path(), error);
    if (QV_CHECK(m_pPackage)) replaceFile(*m_pPackage, *m_pExternalFiles, m_path, own);
  });
}
}
