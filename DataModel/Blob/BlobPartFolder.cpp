/*
 * Keeps the parts of one folder in two maps that hold the same pointers: m_blobParts by whole
 * path, and m_partsByName by the last path element in folded case. _addNL enters a part in both
 * and _remove takes it out of both, under the writer lock, so the maps stay in step. The functions
 * for saving walk m_blobParts without a lock, so no other thread may make or remove parts
 * meanwhile. markUnused has to run before the entities mark their parts again, and deleteFromDisk
 * after that, since it sweeps what is still unmarked.
 */
#include "DataModel/Blob/BlobPartFolder.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/Impl/BlobLists.h"
#include "DataModel/Blob/Impl/ExternalFiles.h"
#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/ZipFolder.h"

namespace Qv {
// Paths that differ only in letter case are the same key. The end of a path decides first: "z.png"
// sorts before "a.txt", because 'g' is less than 't'.
bool BlobPartFolder::LessCaseInsensCompare::operator()(const std::wstring& a, const std::wstring& b) const {
  return std::lexicographical_compare(a.rbegin(), a.rend(), b.rbegin(), b.rend(),
                                      [](wchar_t x, wchar_t y) { return foldCase(x) < foldCase(y); });
}

BlobPartFolder* BlobPartFolder::make(Asset* asset, const std::wstring& name) {
  return make(asset, nullptr, name, /*lock*/ true);
}

BlobPartFolder* BlobPartFolder::make(Asset* asset, ZipFolder* zipFolder, const std::wstring& name, bool lock) {
  return BlobLists::listed(new BlobPartFolder(asset, zipFolder, name), lock);
}

BlobPartFolder* BlobPartFolder::make(CloningStream* stream, ZipFolder* zipFolder, const std::wstring& name, bool lock) {
  return BlobLists::listed(new BlobPartFolder(stream, zipFolder, name), lock);
}

// Both maps are empty before the first part is destroyed. A part that calls _remove meanwhile
// finds no entry, and can't disturb the loop, which walks the map that was moved out.
BlobPartFolder::~BlobPartFolder() {
  m_partsByName.clear();
  for (const auto& [path, part] : std::exchange(m_blobParts, {})) part->destroy();
}

const std::wstring& BlobPartFolder::partSuffix() {
  static const std::wstring suffix = L".BlobParts";
  return suffix;
}

BlobPartFolder* BlobPartFolder::from(IBlobFolder* folder) {
  // The cast relies on multiLevelFolder() being false for this class alone among the kinds of
  // folder.
  return folder && !folder->multiLevelFolder() ? static_cast<BlobPartFolder*>(folder) : nullptr;
}

std::wstring BlobPartFolder::lastElement(const std::wstring& path) {
  // Without a separator, find_last_of returns npos, and npos + 1 is 0, so the whole path is the
  // name. "a/b.png" gives "b.png", and "a/" gives ".", so that just an empty path has an empty
  // name.
  const std::wstring name = path.substr(path.find_last_of(L"/\\") + 1);
  return name.empty() && !path.empty() ? L"." : name;
}

// ---- Making parts ----

BlobPart* BlobPartFolder::makeBlobPart(const std::wstring& baseName, const std::wstring& extension, bool external,
                                       bool owner, bool exactName) {
  QV_CHECK(!extension.empty(), "!ext.empty()");
  // The UUID keeps parts with the same base name apart. Base "img" with extension "png" or ".png"
  // gives "img.UUID.png", or "img.png" with the exact name.
  std::wstring path = exactName ? baseName : baseName + L"." + fromUuid(UuidGenerator::generateRandomUuid());
  path += extension.starts_with(L'.') ? extension : L"." + extension;
  if (external && !path.ends_with(BlobPart::externalSuffix())) path += BlobPart::externalSuffix();
  return makeBlobPart(path, owner);
}

BlobPart* BlobPartFolder::makeBlobPart(const std::wstring& path, bool owner) {
  BlobPart* const part = _add(path, owner);
  QV_CHECK(part, "_blobPartByPath(uniquePath) == NULL");
  return part;
}

BlobPart* BlobPartFolder::blobPartByPath(const std::wstring& path, bool create, bool owner) {
  // Creating takes the writer lock from the start, so that the lookup and the insertion are one
  // step. Two threads that ask for the same new path then get the same part.
  ScopedLock lock(mutex(), create ? ScopedLock::eWriter : ScopedLock::eReader);
  BlobPart* part = _blobPartByPath(path);
  if (part || !create) return part;
  // Still null when the path is new but its last element is taken: with "a/x.png" in the folder,
  // "b/x.png" can't be made.
  part = _addNL(path, owner);
  // The alert below runs without the lock.
  lock.release();
  QV_CHECK(part, "_blobPartByPath(uniquePath) == NULL");
  return part;
}

BlobPart* BlobPartFolder::_add(const std::wstring& path, bool owner) {
  const ScopedLock lock(mutex(), ScopedLock::eWriter);
  return _addNL(path, owner);
}

// Makes a part. Null when another part has the same last path element, since both would use the same file in the
// package.
BlobPart* BlobPartFolder::_addNL(const std::wstring& path, bool owner) {
  // The external suffix is cut off before the name is taken, so an external and an ordinary part
  // can't share a name. "a/x.png" plus the suffix collides with "b/X.PNG".
  const bool isExternal = path.ends_with(BlobPart::externalSuffix());
  const std::wstring name =
      lastElement(path.substr(0, path.size() - (isExternal ? BlobPart::externalSuffix().size() : 0)));
  // One step both tests the name and reserves it. The new entry holds null until the part exists,
  // which no reader sees, because the caller holds the writer lock.
  const auto [place, isNew] = m_partsByName.try_emplace(foldedCase(name));
  if (!isNew) return nullptr;
  place->second = new BlobPart(this, path, owner);
  // _remove finds the entries again through partPath() and name(), so neither may change while the
  // part is listed, and name() has to match the key above.
  m_blobParts.emplace(place->second->partPath(), place->second);
  return place->second;
}

void BlobPartFolder::_remove(BlobPart* part) {
  const ScopedLock lock(mutex(), ScopedLock::eWriter);
  // The part may be gone from the maps already, or its path may belong to another part. In both
  // cases the entries stay as they are. The part itself isn't destroyed here.
  if (_blobPartByPath(part->partPath()) != part) return;
  m_blobParts.erase(part->partPath());
  m_partsByName.erase(foldedCase(part->name()));
}

// ---- Lookups ----

BlobPart* BlobPartFolder::_blobPartByPath(const std::wstring& path) const {
  // Takes no lock itself; the caller must hold one. Compares whole paths, unlike blobPart.
  const auto found = m_blobParts.find(path);
  return found == m_blobParts.end() ? nullptr : found->second;
}

BlobPart* BlobPartFolder::blobPart(const std::wstring& name) const {
  const std::wstring last = lastElement(name);
  const ScopedLock lock(mutex(), ScopedLock::eReader);
  const auto found = m_partsByName.find(foldedCase(last));
  if (found == m_partsByName.end()) return nullptr;
  BlobPart* const part = found->second;
  // Folders are compared only if both sides have them, since a part from a package may know just
  // its last element. A part "a/x.png" is found as "x.png" or "A/X.PNG", but not as "b/x.png". A
  // part "x.png" is found as "b/x.png" too.
  const bool bothHaveFolders = name != last && part->partPath() != part->name();
  return bothHaveFolders && !equalIgnoreCase(name, part->partPath()) ? nullptr : part;
}

Blob* BlobPartFolder::blob(const std::wstring& name) const {
  const BlobPart* const part = blobPart(name);
  return part ? part->blob() : nullptr;
}

unsigned BlobPartFolder::blobParts() const {
  const ScopedLock lock(mutex(), ScopedLock::eReader);
  return static_cast<unsigned>(m_blobParts.size());
}

BlobPartFolder::Parts BlobPartFolder::mapBlobParts() const {
  const ScopedLock lock(mutex(), ScopedLock::eReader);
  // Returns a copy, so the caller can walk it without the lock. The parts still belong to the
  // folder, and the pointers don't outlive them.
  return m_blobParts;
}

std::wstring BlobPartFolder::toString() const {
  return formatText(L"BlobPartFolder Name: %1%, Contains Parts: %2%", name(), blobParts());
}

// ---- Saving ----

void BlobPartFolder::clearZipCaches() {
  // Comes first, so that a part that asks for zipFolder() gets the one in the new package.
  findZipFolderAgain();
  for (const auto& [path, part] : m_blobParts) part->clearZipCache();
}

void BlobPartFolder::markUnused() {
  IBlobFolder::markUnused();
  for (const auto& [path, part] : m_blobParts) part->markUnused();
}

bool BlobPartFolder::deleteFromDisk() {
  std::vector<BlobPart*> unused;
  std::vector<std::wstring> names;
  for (const auto& [path, part] : m_blobParts) {
    // In an unused folder all parts go, even those that are still marked as used.
    if (isUsed() && part->isUsed()) continue;
    unused.push_back(part);
    if (part->isStored()) names.push_back(part->zipPartName());
    part->releaseStorage();
  }
  if (!isUsed()) {
    // The parts stay alive here: the caller destroys the folder, and its destructor destroys them.
    deleteZipFolder();
    return true;
  }
  if (!names.empty()) zipFolder()->deleteParts(names);
  // Parts are destroyed after the loop over m_blobParts, because a part that removes itself from
  // the map would invalidate the loop's iterator.
  for (BlobPart* const part : unused) part->destroy();
  return false;
}

namespace {
// Gives one warning for the whole folder instead of one per file: the count and the first place
// stand for the rest.
void reportMissing(const std::vector<std::wstring>& places, Status& status) {
  if (places.empty()) return;
  status.addWarning(formatText(L"External files that the document needs are missing: %1%, among them \"%2%\".",
                               places.size(), places.front()));
}
}

void BlobPartFolder::moveExternalFiles(const std::wstring& documentPath, Status& status) {
  ExternalFiles& files = asset()->document()->impl()->externalFiles();
  std::vector<std::wstring> missing;
  for (const auto& [path, part] : m_blobParts) {
    const std::optional<ExternalCopy> copy = part->externalCopyFor(documentPath, files, missing);
    // A lost part without a file to copy gets its present record written again, with its base
    // unchanged.
    if (const std::optional<ExternalRecord> record = part->externalRecord(); !copy && record && part->isLost())
      part->writeRecord(*record, part->m_recordBase);
    if (!copy) continue;
    // The file is stored before the record changes, so after a failure this part's record still
    // names the old place.
    if (!files.store(*copy, status)) return;
    // Needs the old record and base, so it comes before the new record is written.
    files.releaseUnsaved(*part->externalRecord(), part->m_recordBase);
    part->writeRecord(copy->record, documentPath);
  }
  reportMissing(missing, status);
}

void BlobPartFolder::addExternalRecords(const std::wstring& base, std::vector<ExternalRecord>& records) const {
  for (const auto& [path, part] : m_blobParts)
    if (const std::optional<ExternalRecord> record = part->externalRecord(); record && part->m_recordBase == base)
      records.push_back(*record);
}

void BlobPartFolder::addExternalFileBases(std::map<std::wstring, std::wstring>& bases) const {
  for (const auto& [path, part] : m_blobParts)
    if (const std::optional<ExternalRecord> record = part->externalRecord())
      bases.emplace(record->relativePlace(), part->m_recordBase);
}

void BlobPartFolder::copyExternalRecords(ZipFolder& copy, const std::wstring& documentPath, ExternalCopies& toMake,
                                         Status& status) const {
  // Needs a save context, so this works only while the asset has one.
  ExternalFiles& files = asset()->impl()->saveContext()->externalFiles();
  std::vector<std::wstring> missing;
  for (const auto& [path, part] : m_blobParts) {
    if (std::optional<ExternalCopy> one = part->externalCopyFor(documentPath, files, missing)) {
      // The record is written before the copy is moved into the list, as it may be empty after
      // that. This folder's own records aren't rewritten.
      one->record.write(copy, part->zipPartName());
      toMake.push_back(std::move(*one));
    }
  }
  reportMissing(missing, status);
}
}
