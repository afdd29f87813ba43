/*
 * Copies bytes that a sweep is about to drop, or that no save has stored, so that undo and redo
 * can bring them back. keep() reads the used marks, so it has to run between the marking and the
 * sweep. On the way back, partOfFile() turns a file name into a part name, and takeBack() makes
 * the part again from that name. One mutex guards the maps and is released before folders or parts
 * are made.
 */
#include "DataModel/Blob/Impl/BlobHistory.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Blob/Blob.h"
#include "DataModel/Blob/BlobFolder.h"
#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/BlobPartFolder.h"
#include "DataModel/Blob/ImageSerializer.h"
#include "DataModel/Blob/Impl/BlobLists.h"
#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TestFiles.h"
#include "Platform/Streams/ZipFolder.h"
#include "Platform/Streams/ZipPart.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
// Whether there is anything to undo or redo. canUndo() would also look into other documents, which may be in use by
// other threads of the save.
bool hasHistory(const Asset* asset) {
  const TransactionMgr* const mgr = asset->transactionMgr();
  const Transaction* const current = mgr ? mgr->currentTransaction() : nullptr;
  return current && (current->transactionToUndo() || current->transactionToRedo() || mgr->hasActiveTransaction());
}
}

BlobHistory::Key BlobHistory::keyOf(const std::wstring& folderName, const std::wstring& path) {
  // Just the text after the last slash counts: "Images/Image.1.PNG" gives "image.1.png". Without a
  // slash, npos + 1 wraps to 0 and the whole path is taken.
  return {foldedCase(folderName), foldedCase(path.substr(path.find_last_of(L"/\\") + 1))};
}

BlobHistory::BlobHistory(Asset* asset) : m_pAsset(asset) {}
BlobHistory::~BlobHistory() = default;

void BlobHistory::clear() {
  std::map<std::wstring, SweptFolder> folders;  // swapped out of the lock, since destroying blobs calls other code
  const std::lock_guard lock(m_mutex);
  folders.swap(m_folders);
  m_parts.clear();
  m_files.clear();
  m_filesNamedAnew.clear();
}

void BlobHistory::keep(const BlobLists& lists) {
  if (!hasHistory(m_pAsset)) return clear();
  for (IBlobFolder* const folder : lists.folders())
    if (const BlobPartFolder* const parts = BlobPartFolder::from(folder)) {
      // Locked per folder and not around the loop, because keepFolder() and keepNamedFiles() lock
      // the same mutex, which is not recursive.
      const std::lock_guard lock(m_mutex);
      // A stored part is passed over only if both it and its folder are marked as used.
      for (const auto& [path, part] : parts->mapBlobParts())
        if (part->isStored() && !(folder->isUsed() && part->isUsed())) keepPart(*part);
    } else if (!folder->isUsed()) {
      keepFolder(static_cast<const BlobFolder&>(*folder));
    }
  keepNamedFiles();
}

void BlobHistory::keepNamedFiles() {
  const std::lock_guard lock(m_mutex);
  // The list can hold a file twice, or one that fileStored() has dealt with since. Its flag is
  // then false, and it is skipped.
  for (const std::wstring& file : std::exchange(m_filesNamedAnew, {}))
    if (NamedFile& named = m_files[file]; named.isNamedAnew) keepFile(file, named);
}

// Copies the bytes of a part. If they were shared instead, each save would leave another replaced package on the disk.
void BlobHistory::keepPart(const BlobPart& part) {
  std::optional<ZipContent> content;
  if (!part.isExternal())
    content = part.m_pZipPart->content().detached();
  else if (const std::optional<ExternalRecord> record = part.externalRecord())
    content = ZipContent::ofFile(part.externalSource(*record).path);
  if (content) m_parts[keyOf(part.folder()->name(), part.name())] = {*content, part.isExternal(), part.isOwner()};
}

// Keeps the bytes of a file that an image was set to, but that no save has stored, because the image was removed or set
// to another file before.
void BlobHistory::keepFile(const std::wstring& file, NamedFile& named) {
  // Cleared before the read, so a file that can't be read is not tried again until an image is set
  // to it anew.
  named.isNamedAnew = false;
  const std::optional<ZipContent> content = ZipContent::ofFile(file);
  if (!content) return;
  named.path = ImageSerializer::newPartName(file);
  m_parts[keyOf(ImageSerializer::folderName(), named.path)] = {*content};
}

BlobPart* BlobHistory::takeBack(const std::wstring& folderName, const std::wstring& path) {
  std::unique_lock lock(m_mutex);
  const auto found = m_parts.find(keyOf(folderName, path));
  if (found == m_parts.end()) return nullptr;
  // A copy, since the calls below run without the lock. The entry stays in m_parts, so a later
  // undo or redo can take the part back again.
  const Kept kept = found->second;
  lock.unlock();
  BlobPartFolder* const folder =
      BlobPartFolder::from(m_pAsset->blobFolder(folderName, /*isBlobFolder*/ false, /*create*/ true));
  if (!folder || !folder->zipFolder()) return nullptr;
  BlobPart* const part = folder->makeBlobPart(kept.isExternal ? path + BlobPart::externalSuffix() : path, kept.isOwner);
  if (!part) return nullptr;
  if (kept.isExternal) {
    const TemporaryFile file(L"qvBlob");
    // The part has had a file beside this document before.
    part->m_recordBase = ExternalRecord::baseOf(m_pAsset->document());
    if (!kept.content.extractTo(file) || !part->createZipPartFromFile(file)) {
      // The part already exists at this point. If it stayed, the folder would hold a part without
      // content.
      part->destroy();
      throw std::runtime_error("An external file that an undo has brought back could not be written: " +
                               ToHString(path));
    }
  } else {
    part->m_pZipPart = folder->zipFolder()->createPart(part->zipPartName(), kept.content);
  }
  return part;
}

void BlobHistory::keepFolder(const BlobFolder& folder) {
  SweptFolder swept;
  if (const ZipPart* const file = folder.zipFolder() ? folder.zipFolder()->getPart(folder.name()) : nullptr)
    swept.file = file->content().detached();
  if (Blob* const blob = folder.blob({})) blob->moveTo(*(swept.blob = std::make_unique<BlobLists>()), nullptr);
  if (!swept.file && !swept.blob) return;
  const std::lock_guard lock(m_mutex);
  // The swap moves an older entry of this name into the local variable, which is destroyed after
  // the lock is released.
  std::swap(m_folders[folder.name()], swept);
}

void BlobHistory::takeBackFolders() {
  std::unique_lock lock(m_mutex);
  std::map<std::wstring, SweptFolder> folders = std::exchange(m_folders, {});
  lock.unlock();
  std::erase_if(folders, [this](const auto& one) { return takeBackFolder(one.first, one.second); });
  lock.lock();
  // Puts back what could not be restored. merge() doesn't overwrite, so an entry kept under the
  // same name meanwhile wins.
  m_folders.merge(folders);
}

bool BlobHistory::takeBackFolder(const std::wstring& name, const SweptFolder& swept) const {
  auto* const folder = dynamic_cast<BlobFolder*>(m_pAsset->blobFolder(name, /*isBlobFolder*/ true, /*create*/ true));
  if (!folder || !folder->zipFolder() || folder->zipFolder()->getPart(folder->name()) || folder->blob({})) return false;
  if (swept.file) folder->zipFolder()->createPart(folder->name(), *swept.file);
  // keepFolder() moves a single blob into this list, so index 0 is that blob. The count is 0 if it
  // was destroyed meanwhile.
  if (swept.blob && swept.blob->blobCount() != 0) swept.blob->blob(0)->moveTo(folder->lists(), folder);
  return true;
}

void BlobHistory::fileNamed(const std::wstring& file) {
  const std::lock_guard lock(m_mutex);
  // The old flag decides: setting an image to the same file twice between two saves adds it to the
  // list once.
  if (!std::exchange(m_files[file].isNamedAnew, true)) m_filesNamedAnew.push_back(file);
}

bool BlobHistory::isEmpty() const {
  const std::lock_guard lock(m_mutex);
  // Swept folders don't count here, since findImagesAgain() asks on behalf of images, which need
  // only parts and files.
  return m_parts.empty() && m_files.empty();
}

void BlobHistory::fileStored(const std::wstring& file, const std::wstring& path) {
  const std::lock_guard lock(m_mutex);
  m_files[file] = {path};
}

std::wstring BlobHistory::partOfFile(const std::wstring& file) const {
  const std::lock_guard lock(m_mutex);
  const auto found = m_files.find(file);
  boost::system::error_code error;
  // A file that was named anew and still exists may have newer bytes than the part, so no part is
  // offered. Once the file is gone, the last known path is returned, which may be empty.
  if (found == m_files.end() || (found->second.isNamedAnew && boost::filesystem::exists(file, error))) return {};
  return found->second.path;
}
}
