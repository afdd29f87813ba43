// The blobs of an asset. While a save context is attached, blobs are made in that context, and looked up by name there.
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/BlobPartFolder.h"
#include "DataModel/Blob/Impl/BlobHistory.h"
#include "DataModel/Blob/Impl/BlobLists.h"
#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Streams/ZipFolder.h"

namespace Qv {
namespace {
// Folders of other kinds are skipped, and so are part folders without a zip folder. A step can
// therefore use zipFolder() without a null check, as copyExternalRecords() does.
template <class Step>
void forEachPartFolder(const BlobLists& lists, Step step) {
  for (IBlobFolder* const folder : lists.folders())
    if (BlobPartFolder* const parts = BlobPartFolder::from(folder); parts && parts->zipFolder()) step(*parts);
}
}

// Don't keep the returned reference while a save context is attached or detached, since the next
// call may return other lists.
BlobLists& AssetImpl::blobLists() const {
  SaveContext* const context = saveContext();
  return context ? context->blobLists() : *m_pBlobLists;
}

// The count and index methods read the asset's own lists even during a save, unlike the lookup by
// name. An index from here doesn't apply to blobLists().
unsigned AssetImpl::blobs() const { return m_pBlobLists->blobCount(); }
Blob* AssetImpl::blob(unsigned index) const { return m_pBlobLists->blob(index); }
unsigned AssetImpl::blobFolders() const { return static_cast<unsigned>(m_pBlobLists->folders().size()); }

IBlobFolder* AssetImpl::blobFolder(unsigned index) const {
  // The check and the access use the same local list. With three folders, index 3 fails the check
  // and gives null.
  const std::vector<IBlobFolder*> folders = m_pBlobLists->folders();
  return QV_CHECK(index < folders.size(), "nIndex < blobFolders()") ? folders[index] : nullptr;
}

// A folder found by name is returned whatever its kind, since isBlobFolder counts only when a
// folder is made.
IBlobFolder* AssetImpl::blobFolder(const std::wstring& name, bool isBlobFolder, bool create) {
  BlobLists& lists = blobLists();
  IBlobFolder* const folder = lists.find(m_pAsset, name);
  if (folder || !create) return folder;
  // This comes after the search, so that a mere lookup never creates the asset's folder.
  ZipFolder* const parent = assetFolder(/*create*/ true);
  return QV_CHECK(parent, "pAssetFolder") ? lists.findOrMake({m_pAsset}, *parent, name, isBlobFolder) : nullptr;
}

// The asset's own folder must exist even when create is false, or else the check fails. Without
// addSuffix, the name must already be the full folder name.
ZipFolder* AssetImpl::blobZipFolder(const std::wstring& name, bool addSuffix, bool isBlobFolder, bool create) {
  ZipFolder* const parent = assetFolder(create);
  if (!QV_CHECK(parent, "pAssetFolder")) return nullptr;
  const std::wstring folderName = addSuffix ? BlobLists::zipFolderName(name, isBlobFolder) : name;
  return create ? parent->createFolder(folderName) : parent->getFolder(folderName);
}

void AssetImpl::clearBlobFolderZipCaches() {
  for (IBlobFolder* const folder : m_pBlobLists->folders()) folder->clearZipCaches();
}

void AssetImpl::loadBlobFoldersAndParts() {
  // An asset without a stored folder has nothing to load, and its lists stay as they are.
  if (const ZipFolder* const folder = packageAssetFolder()) m_pBlobLists->load({m_pAsset}, *folder);
}

// The hooks of entities mark the blobs in use. When some entities are not loaded, their marks are missing, so nothing
// is swept.
void AssetImpl::sweepBlobs() {
  if (lacksSegments()) return;
  // The history must see the lists before the sweep, which would otherwise remove blobs that it
  // has yet to keep.
  m_pBlobHistory->keep(*m_pBlobLists);
  m_pBlobLists->sweep();
}

// ---- External files ----

void AssetImpl::moveExternalFiles(Status& status) {
  if (m_pBlobLists->folders().empty()) return;
  const std::wstring base = ExternalRecord::baseOf(m_pDocument);
  // An error in one folder doesn't end the loop. The others still get their turn and report into
  // the same status.
  forEachPartFolder(*m_pBlobLists, [&](BlobPartFolder& folder) { folder.moveExternalFiles(base, status); });
}

void AssetImpl::copyExternalRecords(const ZipFolder& copy, const std::wstring& path, ExternalCopies& toMake,
                                    Status& status) const {
  forEachPartFolder(*m_pBlobLists, [&](const BlobPartFolder& folder) {
    // Folders are matched by name, and one that the copy lacks is skipped without an error.
    if (ZipFolder* const copied = copy.getFolder(folder.zipFolder()->getName()))
      folder.copyExternalRecords(*copied, path, toMake, status);
  });
}

std::map<std::wstring, std::wstring> AssetImpl::externalFileBases() const {
  std::map<std::wstring, std::wstring> bases;
  forEachPartFolder(*m_pBlobLists, [&](const BlobPartFolder& folder) { folder.addExternalFileBases(bases); });
  return bases;
}

void AssetImpl::deleteExternalFilesAfterSave() const {
  forEachPartFolder(*m_pBlobLists, [&](const BlobPartFolder& folder) {
    // Nothing is filtered here: parts without an external file get the call too.
    for (const auto& [path, part] : folder.mapBlobParts()) part->deleteExternalFileAfterSave();
  });
}
}
