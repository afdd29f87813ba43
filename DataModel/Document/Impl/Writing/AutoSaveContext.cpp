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

// A backup copies folders of the stored package, so it has the form of that, whatever the next save will choose.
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

// A member of a configured design is recovered together with the design that is edited in the same context. The
// recovery removes this link again, so it is never one of the document's own.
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

// An asset without a mark is as the last backup has it. When there was no backup, it is as its package has it, provided
// that a save would leave it out, too. Records of external files hold only beside the backup that wrote them, so a
// folder with such records isn't copied from there. The last backup may also be the only place that still holds an
// asset whose data others have written over. An asset for which a receiver of assetSaving has made parts is written:
// with new names each time, these would pile up in a copy.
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
