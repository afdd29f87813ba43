/*
 * Gives each asset to be copied a name and a guid in the target document, and answers the
 * questions that come up while the asset is written there. The constructor records the guids found
 * in the target and settles the names. After that, initialize must run: it draws the new guids,
 * attaches the context, copies links and only then announces the save. Folder, identifier and
 * external files come from the target, so the copies become part of that document.
 */
#include "DataModel/Document/Impl/Writing/WriteToDocumentSaveContext.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/ClosedAssets.h"
#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Utility/DataModelUuidGenerator.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"

namespace Qv {
WriteToDocumentSaveContext::WriteToDocumentSaveContext(std::vector<Asset*> assets, Document* target,
                                                       std::unique_ptr<AssetUuidGenerator> generator)
    : SaveContext(std::move(assets), target->absolutePath()),
      m_pTargetDocument(target),
      m_pUuidGenerator(std::move(generator)) {
  // This is a snapshot: assets that the target gets later aren't in it.
  for (const Asset* const asset : target->impl()->collectAllAssets()) m_guidsInTarget.insert(asset->guid());
  _assignUniqueAssetNames();
}

WriteToDocumentSaveContext::~WriteToDocumentSaveContext() = default;

void WriteToDocumentSaveContext::initialize(Status& status) {
  _assignAssetGuids(status);
  // After a failed step, no link is copied and no receiver is told of a save.
  if (status.isError() || !attach(status)) return;
  // The copied streams name links, so each link must have the same name in the target.
  if (const LinkMgr* const links = LinkMgr::find(m_pTargetDocument))
    for (const auto& [name, link] : links->allLinkInfos())
      LinkMgrImpl::get(this)->impl()->copyLink(*link, /*addUse*/ false);
  _adjustXAssetRefsAndExternalLinks();
  fireAssetSaving();
}

void WriteToDocumentSaveContext::_assignAssetGuids(Status& status) {
  // Works on a copy, because isInTarget needs the set without the guids drawn here.
  std::set<boost::uuids::uuid> taken = m_guidsInTarget;
  for (Asset* const asset : m_assets) {
    m_assetGuids[asset] = m_pUuidGenerator ? m_pUuidGenerator->getUuid(asset) : UuidGenerator::generateRandomUuid();
    // The insertion fails for a guid of the target and also for one drawn earlier in this loop.
    // The first clash ends the loop, so later assets have no entry, and guid returns their old
    // one.
    if (!taken.insert(m_assetGuids[asset]).second ||
        m_pTargetDocument->impl()->closedAssets().contains(m_assetGuids[asset]))
      return status.addError(formatText(L"The identifier for the copy of asset %1% is in use.", asset->name()));
  }
}

// Each further attempt appends its number to the name tried before: Part, Part_2, Part_2_3.
void WriteToDocumentSaveContext::_assignUniqueAssetNames() {
  std::set<std::wstring> given;
  for (const Asset* const asset : m_assets) {
    std::wstring name = asset->name();
    // The insertion also reserves the name. Case is ignored among the copies: if Part and then
    // PART are copied to a target with neither name, the second becomes PART_2.
    for (unsigned number = 2; m_pTargetDocument->impl()->hasAssetNamed(name) || !given.insert(foldedCase(name)).second;
         ++number)
      name = formatText(L"%1%_%2%", name, number);
    m_uniqueAssetNames[asset] = name;
  }
}

const std::wstring& WriteToDocumentSaveContext::uniqueAssetName(const Asset* asset) const {
  const auto found = m_uniqueAssetNames.find(asset);
  return QV_CHECK(found != m_uniqueAssetNames.end(), "m_uniqueAssetNames.find(pAsset) != m_uniqueAssetNames.end()")
             ? found->second
             : asset->name();
}

ZipFolder* WriteToDocumentSaveContext::assetFolder(Asset* asset) {
  // The unique name keeps a copy of Part out of the folder of a Part that the target already has.
  return m_pTargetDocument->impl()->assetZipFolder(uniqueAssetName(asset) + Asset::folderExtension(), /*create*/ true);
}

const boost::uuids::uuid& WriteToDocumentSaveContext::documentIdentifier() const {
  return m_pTargetDocument->identifier();
}

// Whether the target document contains the asset. The asset may come from a copy of the target's file that was opened
// for reference. If the user has copied the file, the copy has the same identifiers, but it is another document.
bool WriteToDocumentSaveContext::isInTarget(const Asset* asset) const {
  const Document* const document = asset->document();
  return m_guidsInTarget.contains(asset->guid()) &&
         (document == m_pTargetDocument || LinkUtility::isSameFile(LinkUtility::originalPathOf(document),
                                                                   LinkUtility::originalPathOf(m_pTargetDocument)));
}

bool WriteToDocumentSaveContext::bothAssetsSaved(const Asset* a, const Asset* b) const {
  // A null asset counts as not there, so the result is then false.
  const auto isThere = [this](const Asset* asset) { return asset && (isCopiedAsset(asset) || isInTarget(asset)); };
  return isThere(a) && isThere(b);
}

const boost::uuids::uuid& WriteToDocumentSaveContext::guid(const Asset* asset) {
  const auto found = m_assetGuids.find(asset);
  // An asset that isn't copied keeps its guid, so a reference to one that is already in the target
  // still fits.
  return found == m_assetGuids.end() ? asset->guid() : found->second;
}

std::wstring WriteToDocumentSaveContext::externalBlobsBase() const { return ExternalRecord::baseOf(m_pTargetDocument); }
ExternalFiles& WriteToDocumentSaveContext::externalFiles() const { return m_pTargetDocument->impl()->externalFiles(); }
}
