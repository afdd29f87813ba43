/*
 * Keeps the lists of blobs and blob folders, and finds a folder by its asset and its name in
 * folded case. load() makes folders and parts from the zip folders, collectAutoloaded() then picks
 * those that still lack a blob, and ToLoad::load() reads them one by one. For a sweep,
 * markUnused() clears the marks, the users of blobs set them again, and sweep() destroys the rest.
 * Loops that may destroy something run over copies of the lists, since destroying changes the
 * lists themselves.
 */
#include "DataModel/Blob/Impl/BlobLists.h"

#include "DataModel/Blob/Blob.h"
#include "DataModel/Blob/BlobFolder.h"
#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/BlobPartFolder.h"
#include "DataModel/Blob/BlobSerializer.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Streams/ZipFolder.h"

#include <optional>

namespace Qv {
namespace {
struct FolderName {
  std::wstring name;
  bool isBlobFolder;
};

// Splits a zip folder's name into the plain name and the kind of folder, or returns nothing if it
// has neither suffix. The position is found in the folded text but used on the original, so
// folding must keep the length.
std::optional<FolderName> parse(std::wstring name) {
  for (const bool isBlobFolder : {false, true}) {
    const std::wstring suffix = foldedCase(BlobLists::zipFolderName({}, isBlobFolder));
    const std::size_t at = foldedCase(name).find(suffix);
    if (at != std::wstring::npos) return FolderName{name.erase(at, suffix.size()), isBlobFolder};
  }
  return std::nullopt;
}

IBlobFolder* makeFolder(BlobLists::Owner owner, ZipFolder* zipFolder, const FolderName& of, bool lock) {
  const auto makeIn = [&](auto* in) -> IBlobFolder* {
    if (of.isBlobFolder) return BlobFolder::make(in, zipFolder, of.name, lock);
    return BlobPartFolder::make(in, zipFolder, of.name, lock);
  };
  // A stream takes precedence over the asset when the owner has both.
  return owner.stream ? makeIn(owner.stream) : makeIn(owner.asset);
}

bool autoloads(const BlobSerializer* serializer) { return serializer && serializer->shouldAutoload(); }
}

std::wstring BlobLists::zipFolderName(const std::wstring& name, bool isBlobFolder) {
  return name + (isBlobFolder ? BlobFolder::folderSuffix() : BlobPartFolder::partSuffix());
}

bool BlobLists::isStoredFolder(const ZipFolder& folder) { return parse(folder.getName()).has_value(); }

// Each destroy() has to take its folder out of m_folders, or the loop would not end. Going from
// the back suits _remove(), which searches from there.
void BlobLists::clear() {
  while (!m_folders.empty()) m_folders.back()->destroy();
  // The remaining blobs have lost their folder or part to another blob.
  for (Blob* const blob : blobs()) blob->destroy();
}

// ---- Membership ----

void BlobLists::_add(Blob* blob) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  blob->m_place = m_blobs.size();
  m_blobs.push_back(blob);
}

void BlobLists::_remove(Blob* blob) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  // Erasing here would shift the blobs behind and make their m_place wrong. With a, b and c at 0,
  // 1 and 2, removing b leaves a null at 1 and a count of 2. A new d gets place 3, and closeGaps()
  // later renumbers a, c and d to 0, 1 and 2.
  m_blobs[blob->m_place] = nullptr;
  ++m_gaps;
}

void BlobLists::_add(IBlobFolder* folder) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  _addNL(folder);
}

void BlobLists::_addNL(IBlobFolder* folder) {
  m_folders.push_back(folder);
  m_foldersByName.emplace(std::pair(folder->asset(), foldedCase(folder->name())), folder);
}

void BlobLists::_remove(IBlobFolder* folder) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  const auto found = std::find(m_folders.rbegin(), m_folders.rend(), folder);
  if (found == m_folders.rend()) return;
  // base() of a reverse iterator points one element further on, so the iterator is advanced first
  // to hit the folder itself.
  m_folders.erase(std::next(found).base());
  // Folders with an equal key lie side by side, and the loop steps to the right one. So a folder's
  // asset and name must not change while it is listed.
  auto named = m_foldersByName.lower_bound({folder->asset(), foldedCase(folder->name())});
  while (named->second != folder) ++named;
  m_foldersByName.erase(named);
}

// ---- Lookups ----

void BlobLists::closeGaps() const {
  if (std::exchange(m_gaps, 0) == 0) return;
  std::erase(m_blobs, nullptr);
  for (std::size_t i = 0; i < m_blobs.size(); ++i) m_blobs[i]->m_place = i;
}

unsigned BlobLists::blobCount() const {
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  return static_cast<unsigned>(m_blobs.size() - m_gaps);
}

Blob* BlobLists::blob(unsigned index) const {
  if (!QV_CHECK(index < blobCount(), "nIndex < m_blobs.size()")) return nullptr;
  // A writer lock although this only looks up, because closeGaps() changes m_blobs. The same holds
  // for blobs().
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  closeGaps();
  return m_blobs[index];
}

std::vector<Blob*> BlobLists::blobs() const {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  closeGaps();
  return m_blobs;
}

std::vector<IBlobFolder*> BlobLists::folders() const {
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  return m_folders;
}

IBlobFolder* BlobLists::find(const Asset* asset, const std::wstring& name) const {
  const std::pair key(asset, foldedCase(name));
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  const auto found = m_foldersByName.lower_bound(key);
  return found == m_foldersByName.end() || found->first != key ? nullptr : found->second;
}

bool BlobLists::hasPartFolder(const Asset* asset) const {
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  // The map is sorted by asset first, so the walk covers this asset's folders and stops at the
  // next asset.
  auto folder = m_foldersByName.lower_bound({asset, {}});
  while (folder != m_foldersByName.end() && folder->first.first == asset && folder->second->multiLevelFolder())
    ++folder;
  return folder != m_foldersByName.end() && folder->first.first == asset;
}

IBlobFolder* BlobLists::findOrMake(Owner owner, ZipFolder& parent, const std::wstring& name, bool isBlobFolder) {
  // Held from the search until the folder is made, so two threads can't both make it. An existing
  // folder is returned whichever kind it is, so callers have to check the kind.
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  const auto found = m_foldersByName.find({owner.asset, foldedCase(name)});
  if (found != m_foldersByName.end()) return found->second;
  return makeFolder(owner, parent.createFolder(zipFolderName(name, isBlobFolder)), {name, isBlobFolder},
                    /*lock*/ false);
}

// ---- Loading and saving ----

void BlobLists::load(Owner owner, const ZipFolder& parent) {
  const std::vector<IBlobFolder*> known = folders();
  for (unsigned i = 0; i < parent.folders(); ++i) {
    ZipFolder* const zipFolder = parent.folder(i);
    const std::optional<FolderName> name = parse(zipFolder->getName());
    const auto isIt = [&](const IBlobFolder* folder) { return folder->zipFolder() == zipFolder; };
    // Skipping the known zip folders lets load() run again without making a second folder for the
    // same one.
    if (!name || std::any_of(known.begin(), known.end(), isIt)) continue;
    BlobPartFolder* const folder = BlobPartFolder::from(makeFolder(owner, zipFolder, *name, /*lock*/ true));
    for (unsigned j = 0; folder && j < zipFolder->parts(); ++j) BlobPart::make(folder, zipFolder->part(j));
  }
}

void BlobLists::collectAutoloaded(ToLoad& toLoad) const {
  for (IBlobFolder* const folder : folders()) {
    if (const BlobPartFolder* const parts = BlobPartFolder::from(folder)) {
      for (const auto& [path, part] : parts->mapBlobParts())
        if (!part->blob() && part->isStored() && autoloads(part->blobSerializer())) toLoad.parts.push_back(part);
    } else if (auto* const whole = static_cast<BlobFolder*>(folder);
               !whole->blob({}) && autoloads(whole->blobSerializer())) {
      toLoad.folders.push_back(whole);
    }
  }
}

void BlobLists::ToLoad::load(std::size_t index, Status& status) const {
  // One index runs through the parts and then the folders. With 3 parts and 2 folders, index 2 is
  // the last part and index 3 is folders[0].
  if (index < parts.size())
    parts[index]->loadData(status);
  else
    folders[index - parts.size()]->loadData(status);
}

void BlobLists::markUnused() {
  for (IBlobFolder* const folder : folders()) folder->markUnused();
  for (Blob* const blob : blobs()) blob->markUnused();
}

void BlobLists::sweep() {
  for (IBlobFolder* const folder : folders())
    if (folder->deleteFromDisk()) folder->destroy();
  // The blobs are listed after the folders are destroyed, so blobs that went with a folder are not
  // touched again.
  for (Blob* const blob : blobs())
    if (!blob->isUsed()) blob->destroy();
}
}
