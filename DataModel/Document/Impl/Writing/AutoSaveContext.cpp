#include "DataModel/Document/Impl/Writing/AutoSaveContext.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/MultiThread/SegmentSaver.h"
#include "DataModel/Utility/DocumentReferences.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Commands/TestFiles.h"
#include "Platform/Commands/UnitTest.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
std::wstring pathOfBackup(std::wstring name, const std::wstring& subFolder, Status& status) {
  if (name.empty()) {
    name = fromUuid(UuidGenerator::generateRandomUuid());
    std::erase(name, L'-');
  }
  name += L".backup";
  if (UnitTestMgr::get()->runningTests()) return TestScratchFile(name, /*startClean*/ false, false);
  const auto folder = boost::filesystem::path(AutoSaveOptionsGroup::get()->crashRecoveryLocation()) / subFolder;
  boost::system::error_code error;
  boost::filesystem::create_directories(folder, error);
  if (error) status.addError(formatText(L"The folder \"%1%\" cannot be made. %2%", folder.wstring(), error.message()));
  return (folder / name).generic_wstring();
}

// A backup contains copied folders of the stored package. So it must have the same form, even if the next save will
// choose the other one.
bool hasBinaryForm(const Document* document) {
  const ZipPackage* const package = document->impl()->zipPackage();
  if (package && DocumentStreamer::packageHasBinaryManifest(package)) return true;
  if (package && DocumentStreamer::hasManifest(package->getRoot(), /*binary*/ false)) return false;
  return document->isBinary();
}
}

AutoSaveContext::AutoSaveContext(Document* document, const std::wstring& backupName, const std::wstring& subFolder,
                                 Status& status)
    : WriteToDiskSaveContext(document, pathOfBackup(backupName, subFolder, status)),
      m_bBinary(hasBinaryForm(document)) {
  m_bAutoSaving = true;
  document->impl()->noteOverwrittenFile();
}

void AutoSaveContext::initialize() {
  WriteToDiskSaveContext::initialize();
  if (const LinkMgr* const links = LinkMgr::find(document()))
    for (const StoredLink& stored : links->impl()->linksToStore())
      LinkMgrImpl::get(this)->impl()->copyLink(*stored.link, /*addUse*/ false);
  if (document()->isConfigMember()) addLinkToFactory();
}

// A member of a configured design is recovered together with the design, if both are edited in the same context. This
// link tells the recovery which design that is. The recovery removes the link again, so the document never keeps it.
void AutoSaveContext::addLinkToFactory() {
  const Document* const factory = Utility::editedFactoryDocForSave(document());
  if (!factory || factory->contextDocumentForRWOpen() != document()->contextDocumentForRWOpen()) return;
  const std::shared_ptr<LinkInfo> link = LinkMgrImpl::get(this)->createLink(
      fromUuid(UuidGenerator::generateRandomUuid()), factory, LinkMgmtType::ELinkType::eRequired,
      LinkMgmtType::EPathType::eCloudFileItem, /*addUse*/ false, /*persistent*/ true);
  if (!link) return;
  link->addAttribute(LinkUtility::PersistCloudLinkAttribute, L"false");
  link->addAttribute(LinkUtility::RecoverCDLinkAttribute, L"true");
}

const ZipFolder* AutoSaveContext::previousBackupAssetFolder(const std::wstring& assetName) const {
  if (!m_pPreviousBackup) return nullptr;
  const ZipFolder* const root = m_pPreviousBackup->getRoot();
  const ZipFolder* const folder = root->getFolder(assetName + Asset::folderExtension());
  return folder ? folder : root->getFolder(assetName + Asset::activeSuffix() + Asset::folderExtension());
}

// Chooses the folder to copy for an asset, or null if the asset must be written:
// - If the last backup contains the asset and nothing has changed since, the backup's folder is copied. But records of
//   external files are valid only beside the backup that wrote them, so a folder with such records isn't copied.
// - Without a backup, the folder in the document's package is copied, if a save would not write the asset either.
// - If another program has overwritten the asset's data, the last backup may be the only place that still has it.
// - An asset is written if a receiver of assetSaving has made parts for it. These parts get new names each time, so
//   they would accumulate in a copied folder.
const ZipFolder* AutoSaveContext::folderToCopy(const Asset* asset) const {
  if (!canBeWritten(asset)) {
    const bool isUseful = asset->impl()->isLost() && !asset->needsAutoSave();
    const ZipFolder* const previous = isUseful ? previousBackupAssetFolder(asset->name()) : nullptr;
    return previous && ExternalRecord::allIn(*previous).empty() ? previous
                                                                : WriteToDiskSaveContext::folderToCopy(asset);
  }
  if (m_bForced || asset->needsAutoSave() || asset->impl()->isPendingSave() || m_blobLists.hasPartFolder(asset))
    return nullptr;
  if (const ZipFolder* const previous = previousBackupAssetFolder(asset->name()))
    return ExternalRecord::allIn(*previous).empty() ? previous : nullptr;
  const ZipFolder* const own = asset->impl()->packageAssetFolder();
  return own && DocumentStreamer::hasManifest(own, m_bBinary) && !SegmentSaver::isToBeSaved(asset) ? own : nullptr;
}
}
