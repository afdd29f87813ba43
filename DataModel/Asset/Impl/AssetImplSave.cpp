// Locks, package folders and the name of an asset.
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Blob/Impl/BlobLists.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/ZipPackage.h"

#include <algorithm>

namespace Qv {
void AssetImpl::releaseLock() {
  if (QV_CHECK(m_nLockCount > 0)) --m_nLockCount;
}

LockWord& AssetImpl::lockWord() const { return m_pSaveContext ? m_pSaveContext->lockWord() : m_lock; }

void AssetImpl::saveContext(SaveContext* context) {
  AutoSaveGate::pass(m_pDocument);
  QV_CHECK(!m_pSaveContext || context == nullptr);
  m_pSaveContext = context;
  noteCopying();
}

void AssetImpl::isLoadingCopiedAsset(bool loading) {
  m_bLoadingCopiedAsset = loading;
  noteCopying();
}

// The document counts its assets that are being copied. So the steps of its history needn't look at all assets.
void AssetImpl::noteCopying() {
  const bool isCopied = m_bLoadingCopiedAsset || (m_pSaveContext && !isAutoSaving());
  if (isCopied == m_bBeingCopied) return;
  m_bBeingCopied = isCopied;
  m_pDocument->impl()->countCopied(isCopied ? 1 : -1);
}

bool AssetImpl::isAutoSaving() const { return m_pSaveContext && m_pSaveContext->isAutoSaving(); }

std::wstring AssetImpl::folderName() const {
  return m_pDocument->activeAsset() == m_pAsset ? m_name + Asset::activeSuffix() + Asset::folderExtension()
                                                : m_name + Asset::folderExtension();
}

ZipFolder* AssetImpl::assetFolder(bool create) {
  AutoSaveGate::pass(m_pDocument);
  if (m_pSaveContext) return m_pSaveContext->assetFolder(m_pAsset);
  if (ZipFolder* const stored = packageAssetFolder()) return stored;
  return create ? m_pDocument->impl()->assetZipFolder(folderName(), /*create*/ true) : nullptr;
}

// A deleted asset can still be loaded, since others may refer to it. Its folder has been taken out of the package,
// where another asset may have the same folder name now.
ZipFolder* AssetImpl::packageAssetFolder() const {
  if (m_pDetachedFolder || !belongsToDocument()) return m_pDetachedFolder;
  return m_pDocument->impl()->assetZipFolder(folderName(), /*create*/ false);
}

void AssetImpl::preSave() {
  m_pBlobLists->markUnused();
  fireSaving();
}

void AssetImpl::fireSaving() {
  if (m_bSilent) return;
  AssetEvent event(m_pAsset, Event::eBefore);
  event.immediateFiringOnNonUIThread(true);
  AssetEventSource::get()->fireAssetSaving(&event);
}

void AssetImpl::removeUnusedBlobsAfterSave(Status&) {
  sweepBlobs();
  clearChange();
}

void AssetImpl::restoreChange(EChangeType type) {
  if (type == m_changeType) return;
  m_changeType = type;
  markNeedsAutoSave();
}

void AssetImpl::noteOverwrittenFile(bool isOverwritten) {
  const bool canBeWritten = m_bSegmentsLoaded && !m_bAddInMissing;
  if (isOverwritten && canBeWritten) m_bPendingSave = true;
  if (!isOverwritten && !m_bLost) return;
  const ZipFolder* const folder = canBeWritten ? nullptr : packageAssetFolder();
  m_bLost = folder && DocumentStreamer::isLost(*folder);
}

std::wstring AssetImpl::lostText(const std::wstring& name, const Document* document) {
  return formatText(
      L"The asset %1% of %2% is not written: only the file held its data, which can no longer be read from it.", name,
      document->displayName());
}

bool AssetImpl::rename(Status& status, const std::wstring& name) {
  AutoSaveGate::pass(m_pDocument);
  // The manifest can't be written anew while the add-in is missing or the asset closes.
  if (!Asset::isValidName(name) || m_bAddInMissing || m_bClosing) {
    status.addError(formatText(L"The asset %1% cannot be renamed to \"%2%\".", m_name, name));
    return false;
  }
  if (const std::wstring refusal = Occupation::refusal(Occupation::eRename, m_pAsset); !refusal.empty()) {
    status.addError(refusal);
    return false;
  }
  if (m_pDocument->impl()->hasAssetNamed(name)) {
    status.addError(formatText(StringTable::getLocalizedString("QvDataModel", "nameAlreadyExists",
                                                               "The name %1% already exists in the document."),
                               name));
    return false;
  }
  ZipFolder* const folder = packageAssetFolder();
  if (belongsToDocument()) {
    m_pDocument->impl()->assetNames().remove(m_name);
    m_pDocument->impl()->assetNames().add(name);
  }
  m_name = name;
  noteUnmarkedChange();  // in the last backup, the folder of this name may belong to another asset
  noteLastingChange();
  if (folder) QV_CHECK(folder->setName(folderName()));
  return true;
}
}
