#include "DataModel/AutoSave/Impl/OwnCopies.h"

#include "DataModel/AutoSave/Impl/RunningInstances.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"

#include <utility>

namespace Qv {
namespace {
namespace fs = boost::filesystem;

std::wstring copyFileName(const std::wstring& path) { return fs::path(path).filename().wstring(); }

bool hasUnsavedWork(const Document* document) {
  return document->isDirty(/*askAdapters*/ false) || document->isSmudge();
}

bool isIn(const ContextFolder* context, const fs::path& copy) {
  return context && (copy.parent_path() == context->stagingPath() || copy.parent_path() == context->folderPath());
}
}

// ---- Backups ----

// A dependent that is offered on its own keeps its place. But if it is edited in the context of the top-level document,
// it moves to that document's folder, since it can be recovered only together with it. A recovered document without a
// new path has its copy as its own file, and no backup overwrites that.
OwnCopies::Place OwnCopies::beginBackup(Document* document, const Document* topLevel,
                                        const std::vector<Document*>& sortedBelow) {
  Place place;
  std::unique_lock lock(m_mutex);
  m_pBackedUp = document;
  m_backedUpFile = document->impl()->absolutePath();
  const auto copy = m_autoSavedFiles.find(document);
  place.isFirst = copy == m_autoSavedFiles.end();
  const std::wstring former = place.isFirst ? std::wstring() : copy->second.path;
  if (!place.isFirst) {
    const fs::path path(copy->second.path);
    if (path.extension() == ".backup" && path != m_backedUpFile) place.name = path.stem().wstring();
    if (copy->second.isBase) place.previous = copy->second.path;
    // A copy that has stayed in the context folder of a closed document gets a new name, since names are listed only
    // once.
    if (m_entries.contains(former) && path.parent_path() != RecoveryFolder().path()) place.name.clear();
  }
  const bool isDependent =
      document != topLevel && (!m_entries.contains(former) || document->contextDocumentForRWOpen() == topLevel);
  m_pBackedUpContext = isDependent ? topLevel : nullptr;
  const auto context = m_contextFolders.find(isDependent ? topLevel : document);
  if (context != m_contextFolders.end()) place.context = context->second;
  if (!isDependent) {
    for (const Document* const below : sortedBelow)
      if (const auto found = m_autoSavedFiles.find(below); found != m_autoSavedFiles.end())
        place.dependents.push_back(copyFileName(found->second.path));
    if (place.context) place.moved = movedInto(*place.context);
    return place;
  }
  if (!place.context) {
    lock.unlock();
    place.context = ContextFolder::createNew(RecoveryFolder());
    lock.lock();
    m_contextFolders[topLevel] = place.context;
  }
  place.subFolder = place.context->name() + L"_";
  if (!place.isFirst && !isIn(place.context.get(), former)) place.name.clear();
  return place;
}

void OwnCopies::backupGoesTo(const std::wstring& recoveryPath) {
  const std::lock_guard lock(m_mutex);
  m_backup = recoveryPath;
}

bool OwnCopies::isBackupWithdrawn() const {
  const std::lock_guard lock(m_mutex);
  return !m_pBackedUp;
}

bool OwnCopies::finishBackup(const Place& place, AutoSavedFileInfo entry) {
  const std::wstring path = entry.autoSavedFile();
  const bool isDependent = !place.subFolder.empty();
  bool isPlaced = true;
  if (isDependent) {
    isPlaced = place.context->addCopy(entry);
  } else if (place.context) {
    isPlaced = place.context->finishedTopLevelDocumentAutoSave(place.dependents);
    entry.contextFolderName(place.context->name());
  }

  std::unique_lock lock(m_mutex);
  Document* const document = std::exchange(m_pBackedUp, nullptr);
  if (!document) {
    lock.unlock();
    if (isDependent) place.context->removeCopy(copyFileName(path));
    RecoveryFolder::deleteCopy(path);
    return false;
  }
  if (isDependent && !isPlaced) return false;
  const std::vector<std::wstring> obsolete =
      isDependent ? recordInContext(document, path, place.context) : recordInList(document, std::move(entry));
  lock.unlock();
  // The former copies are deleted only when the list names the new ones.
  if (!isDependent && (!obsolete.empty() || !place.moved.empty()) && !m_entries.write()) return isPlaced;
  for (const std::wstring& one : obsolete) deleteFiles(one);
  if (isPlaced) deleteMoved(place);
  return isPlaced;
}

// A former copy in another place stays until the context folder is complete. If the document's copy moves again before
// that, the oldest copy stays, and the one in between is deleted.
std::vector<std::wstring> OwnCopies::recordInContext(Document* document, const std::wstring& path,
                                                     const std::shared_ptr<ContextFolder>& context) {
  const auto [first, last] = m_contextsByFileName.equal_range(copyFileName(path));
  if (std::none_of(first, last, [&](const auto& known) { return known.second == context; }))
    m_contextsByFileName.emplace(copyFileName(path), context);
  const Copy before = takeCopy(document);
  const bool isMoved =
      !before.path.empty() && before.path != m_backedUpFile && copyFileName(before.path) != copyFileName(path);
  const bool isFirstMove = isMoved && before.former.empty();
  record(document, {path, /*isBase*/ true, isFirstMove ? before.path : before.former});
  return isMoved && !isFirstMove ? std::vector{before.path} : std::vector<std::wstring>();
}

std::vector<std::wstring> OwnCopies::recordInList(Document* document, AutoSavedFileInfo entry) {
  const std::wstring path = entry.autoSavedFile();
  const Copy before = takeCopy(document);
  record(document, {path, /*isBase*/ true});
  m_entries.put(std::move(entry));
  std::vector<std::wstring> obsolete{before.path, before.former};
  std::erase_if(obsolete, [&](const auto& one) { return one.empty() || one == path || one == m_backedUpFile; });
  return obsolete;
}

// These include documents that the top-level document doesn't reference, such as the design from which a configuration
// is generated.
std::vector<std::pair<const Document*, std::wstring>> OwnCopies::movedInto(const ContextFolder& context) const {
  std::vector<std::pair<const Document*, std::wstring>> moved;
  const std::wstring folder = context.stagingPath().generic_wstring() + L"/";
  for (auto copy = m_documentsByPath.lower_bound(folder);
       copy != m_documentsByPath.end() && copy->first.starts_with(folder); ++copy)
    if (const std::wstring& former = m_autoSavedFiles.at(copy->second).former; !former.empty())
      moved.emplace_back(copy->second, former);
  return moved;
}

void OwnCopies::deleteMoved(const Place& place) {
  for (const auto& [dependent, former] : place.moved) {
    if (!deleteFiles(former)) continue;
    const std::lock_guard lock(m_mutex);
    const auto copy = m_autoSavedFiles.find(dependent);
    if (copy != m_autoSavedFiles.end() && copy->second.former == former) copy->second.former.clear();
  }
}

// ---- Recording and removing ----

void OwnCopies::record(Document* document, Copy copy) {
  m_documentsByPath[copy.path] = document;
  m_autoSavedFiles[document] = std::move(copy);
}

OwnCopies::Copy OwnCopies::takeCopy(const Document* document) {
  const auto copy = m_autoSavedFiles.extract(document);
  if (!copy) return {};
  const auto byPath = m_documentsByPath.find(copy.mapped().path);
  if (byPath != m_documentsByPath.end() && byPath->second == document) m_documentsByPath.erase(byPath);
  return std::move(copy.mapped());
}

OwnCopies::Contexts OwnCopies::takeContextsHolding(const std::wstring& recoveryPath) {
  Contexts contexts;
  while (const auto known = m_contextsByFileName.extract(copyFileName(recoveryPath)))
    contexts.push_back(known.mapped());
  return contexts;
}

// Dependents that stay open lose their copies together with the folder, except for kept copies. Dependents with unsaved
// changes then need new copies.
std::shared_ptr<ContextFolder> OwnCopies::takeContextOf(const Document* document) {
  const auto context = m_contextFolders.extract(document);
  if (!context) return nullptr;
  const std::shared_ptr<ContextFolder>& folder = context.mapped();
  std::erase_if(m_contextsByFileName, [&](const auto& known) {
    if (known.second != folder) return false;
    for (const fs::path& place : {folder->stagingPath(), folder->folderPath()}) {
      const auto dependent = m_documentsByPath.find((place / known.first).generic_wstring());
      if (dependent == m_documentsByPath.end()) continue;
      Document* const document = dependent->second;
      if (hasUnsavedWork(document)) document->impl()->markNeedsAutoSave();
      if (m_entries.contains(dependent->first)) return false;
      if (const Copy copy = takeCopy(document); !copy.former.empty()) record(document, {copy.former});
    }
    return true;
  });
  return folder;
}

void OwnCopies::add(Document* document, const std::wstring& recoveryPath, const AutoSavedFileInfo* entry) {
  std::unique_lock lock(m_mutex);
  const std::wstring former = takeCopy(document).path;
  record(document, {recoveryPath});
  const bool isGivenUp = !former.empty() && !m_documentsByPath.contains(former);
  if (isGivenUp) m_entries.drop(former);
  if (entry) {
    AutoSavedFileInfo withContext = *entry;
    const auto context = m_contextFolders.find(document);
    if (context != m_contextFolders.end()) withContext.contextFolderName(context->second->name());
    m_entries.put(std::move(withContext));
  }
  lock.unlock();
  if (isGivenUp) RecoveryFolder::withdrawAnnouncement(former);
}

bool OwnCopies::loadContextFolder(const Document* document, const std::wstring& name) {
  std::unique_lock lock(m_mutex);
  if (m_contextFolders.contains(document)) return false;
  if (name.empty()) return true;
  lock.unlock();
  const std::shared_ptr<ContextFolder> context = ContextFolder::loadFromDisk(RecoveryFolder(), name);
  const std::vector<std::wstring> copies = context->copies();
  lock.lock();
  m_contextFolders[document] = context;
  for (const std::wstring& copy : copies) m_contextsByFileName.emplace(copy, context);
  return true;
}

// A context folder deletes its copy itself, under its own lock, since it may be promoting that file at this moment.
bool OwnCopies::deleteFiles(const std::wstring& recoveryPath) {
  std::unique_lock lock(m_mutex);
  const Contexts contexts = takeContextsHolding(recoveryPath);
  lock.unlock();
  for (const auto& context : contexts) context->removeCopy(copyFileName(recoveryPath));
  if (!RecoveryFolder::deleteCopy(recoveryPath)) return false;
  lock.lock();
  m_entries.drop(recoveryPath);
  return true;
}

// A part may have unsaved changes and stay open when the assembly closes. Until it has a new backup, its copy is
// offered on its own. So is the copy of a part that could not be recovered with the assembly. The copy stays where it
// is, since its relative links would lead elsewhere from another folder.
void OwnCopies::keepCopiesOfDependents(const Document* topLevel) {
  std::unique_lock lock(m_mutex);
  const auto found = m_contextFolders.find(topLevel);
  if (found == m_contextFolders.end()) return;
  const std::shared_ptr<ContextFolder> folder = found->second;
  lock.unlock();
  for (const std::wstring& name : folder->copies()) {
    const std::wstring kept = (folder->folderPath() / name).generic_wstring();
    lock.lock();
    auto dependent = m_documentsByPath.find((folder->stagingPath() / name).generic_wstring());
    if (dependent == m_documentsByPath.end()) dependent = m_documentsByPath.find(kept);
    Document* const document = dependent == m_documentsByPath.end() ? nullptr : dependent->second;
    const bool isNeeded = document ? document != topLevel && hasUnsavedWork(document) : m_unopened.contains(name);
    lock.unlock();
    std::optional<AutoSavedFileInfo> entry = isNeeded ? folder->keepCopy(name) : std::nullopt;
    if (!entry) continue;
    // A recovered copy still names the killed process. No other process may take it from the open document.
    if (document) entry->orvidaPID(ThisInstance::id());
    RecoveryFolder::announceCopy(*entry);
    m_entries.put(*entry);
    if (!document) continue;
    lock.lock();
    const Copy before = takeCopy(document);
    const bool isStillOpen = isIn(folder.get(), before.path);
    if (isStillOpen) record(document, {kept});
    lock.unlock();
    const std::wstring& obsolete = isStillOpen ? before.former : kept;
    if (!obsolete.empty()) deleteFiles(obsolete);
  }
}

void OwnCopies::keepUnopened(const std::wstring& recoveryPath) {
  const std::lock_guard lock(m_mutex);
  m_unopened.insert(copyFileName(recoveryPath));
}

bool OwnCopies::remove(const Document* document) {
  keepCopiesOfDependents(document);
  std::unique_lock lock(m_mutex);
  if (m_pBackedUp == document || m_pBackedUpContext == document) m_pBackedUp = nullptr;
  const Copy copy = takeCopy(document);
  const std::shared_ptr<ContextFolder> context = takeContextOf(document);
  lock.unlock();
  for (const std::wstring& path : {copy.path, copy.former})
    if (!path.empty() && !deleteFiles(path)) return false;
  if (context) context->deleteFolders();
  return true;
}

void OwnCopies::forget(const Document* document) {
  const std::lock_guard lock(m_mutex);
  if (m_pBackedUp == document) m_pBackedUp = nullptr;
  takeCopy(document);
  const auto context = m_contextFolders.extract(document);
  if (context) std::erase_if(m_contextsByFileName, [&](const auto& known) { return known.second == context.mapped(); });
}

void OwnCopies::outdate(const Document* document) {
  const std::lock_guard lock(m_mutex);
  if (m_pBackedUp == document) m_pBackedUp = nullptr;
  if (const auto copy = m_autoSavedFiles.find(document); copy != m_autoSavedFiles.end()) copy->second.isBase = false;
}

// The new path is noted because the save may be killed before it has deleted the copies. A copy that is being written
// at this moment gets the note too.
void OwnCopies::noteNewPath(const Document* document, const std::wstring& path) {
  std::unique_lock lock(m_mutex);
  std::set<std::wstring> copies;
  if (m_pBackedUp == document) copies.insert(m_backup);
  if (const auto copy = m_autoSavedFiles.find(document); copy != m_autoSavedFiles.end())
    copies.insert({copy->second.path, copy->second.former});
  lock.unlock();
  copies.erase(L"");
  for (const std::wstring& copy : copies) RecoveryFolder::noteNewPath(ContextFolder::committedPath(copy), path);
}

void OwnCopies::forget(const std::wstring& recoveryPath) {
  m_entries.forget(recoveryPath);
  const std::lock_guard lock(m_mutex);
  const auto found = m_documentsByPath.find(recoveryPath);
  if (found == m_documentsByPath.end()) return;
  Document* const document = found->second;
  takeCopy(document);
  takeContextOf(document);
  if (hasUnsavedWork(document)) document->impl()->markNeedsAutoSave();
}

// ---- Questions ----

std::wstring OwnCopies::path(const Document* document) const {
  const std::lock_guard lock(m_mutex);
  const auto copy = m_autoSavedFiles.find(document);
  return copy == m_autoSavedFiles.end() ? std::wstring() : copy->second.path;
}

Document* OwnCopies::document(const std::wstring& recoveryPath) const {
  const std::lock_guard lock(m_mutex);
  const auto found = m_documentsByPath.find(recoveryPath);
  return found == m_documentsByPath.end() ? nullptr : found->second;
}

std::vector<Document*> OwnCopies::documents() const {
  const std::lock_guard lock(m_mutex);
  std::vector<Document*> documents;
  for (const auto& [path, document] : m_documentsByPath) documents.push_back(document);
  if (m_pBackedUp && !m_autoSavedFiles.contains(m_pBackedUp)) documents.push_back(m_pBackedUp);
  return documents;
}

std::set<std::wstring> OwnCopies::paths() const {
  const std::lock_guard lock(m_mutex);
  std::set<std::wstring> paths;
  for (const auto& [document, copy] : m_autoSavedFiles) paths.insert(copy.path);
  return paths;
}
}
