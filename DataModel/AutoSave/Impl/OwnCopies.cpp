#include "DataModel/AutoSave/Impl/OwnCopies.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"

#include <utility>

namespace Qv {
namespace {
namespace fs = boost::filesystem;

std::wstring copyFileName(const std::wstring& path) { return fs::path(path).filename().wstring(); }
}

// Backups

// A dependent that is offered on its own keeps that place. No backup writes onto its document's own file, which a
// recovered document has until it gets another path.
OwnCopies::Place OwnCopies::beginBackup(Document* document, const Document* topLevel,
                                        const std::vector<Document*>& sortedBelow) {
  Place place;
  std::unique_lock lock(m_mutex);
  m_pBackedUp = document;
  m_backedUpFile = document->impl()->absolutePath();
  const auto copy = m_autoSavedFiles.find(document);
  place.isFirst = copy == m_autoSavedFiles.end();
  if (!place.isFirst) {
    const fs::path path(copy->second.path);
    if (path.extension() == ".backup" && path != m_backedUpFile) place.name = path.stem().wstring();
    if (copy->second.isBase) place.previous = copy->second.path;
  }
  const bool isDependent = document != topLevel && (place.isFirst || !m_entries.contains(copy->second.path));
  m_pBackedUpContext = isDependent ? topLevel : nullptr;
  const auto context = m_contextFolders.find(isDependent ? topLevel : document);
  if (context != m_contextFolders.end()) place.context = context->second;
  if (!isDependent) {
    for (const Document* const below : sortedBelow)
      if (const auto found = m_autoSavedFiles.find(below); found != m_autoSavedFiles.end())
        place.dependents.push_back(copyFileName(found->second.path));
    return place;
  }
  if (!place.context) {
    lock.unlock();
    place.context = ContextFolder::createNew(RecoveryFolder());
    lock.lock();
    m_contextFolders[topLevel] = place.context;
  }
  place.subFolder = place.context->name() + L"_";
  return place;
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
  const std::wstring former = takeCopy(document);
  record(document, {path, /*isBase*/ true});
  if (isDependent) {
    const auto [first, last] = m_contextsByFileName.equal_range(copyFileName(path));
    if (std::none_of(first, last, [&](const auto& known) { return known.second == place.context; }))
      m_contextsByFileName.emplace(copyFileName(path), place.context);
    return true;
  }
  putEntry(std::move(entry));
  if (former.empty() || former == path || former == m_backedUpFile) return isPlaced;
  lock.unlock();
  if (writeList()) deleteFiles(former);  // only once the new copy can be found
  return isPlaced;
}

// Recording and removing

void OwnCopies::record(Document* document, Copy copy) {
  m_documentsByPath[copy.path] = document;
  m_autoSavedFiles[document] = std::move(copy);
}

std::wstring OwnCopies::takeCopy(const Document* document) {
  const auto copy = m_autoSavedFiles.extract(document);
  if (!copy) return {};
  const auto byPath = m_documentsByPath.find(copy.mapped().path);
  if (byPath != m_documentsByPath.end() && byPath->second == document) m_documentsByPath.erase(byPath);
  return copy.mapped().path;
}

void OwnCopies::putEntry(AutoSavedFileInfo record) {
  const fs::path folder = RecoveryFolder().path();
  const std::wstring path = record.autoSavedFile();
  m_removals[folder].erase(path);
  m_entries[path] = {std::make_shared<const AutoSavedFileInfo>(std::move(record)), folder};
}

void OwnCopies::dropEntry(const std::wstring& recoveryPath) {
  if (const auto entry = m_entries.extract(recoveryPath)) m_removals[entry.mapped().folder].insert(recoveryPath);
}

OwnCopies::Contexts OwnCopies::takeContextsHolding(const std::wstring& recoveryPath) {
  Contexts contexts;
  while (const auto known = m_contextsByFileName.extract(copyFileName(recoveryPath)))
    contexts.push_back(known.mapped());
  return contexts;
}

// Dependents that stay open lose their copies with the folder. Those with unsaved changes need new ones.
std::shared_ptr<ContextFolder> OwnCopies::takeContextOf(const Document* document) {
  const auto context = m_contextFolders.extract(document);
  if (!context) return nullptr;
  const std::shared_ptr<ContextFolder>& folder = context.mapped();
  std::erase_if(m_contextsByFileName, [&](const auto& known) {
    if (known.second != folder) return false;
    for (const fs::path& place : {folder->stagingPath(), folder->folderPath()}) {
      const auto dependent = m_documentsByPath.find((place / known.first).generic_wstring());
      if (dependent == m_documentsByPath.end()) continue;
      if (dependent->second->isDirty(/*askAdapters*/ false) || dependent->second->isSmudge())
        dependent->second->impl()->markNeedsAutoSave();
      takeCopy(dependent->second);
    }
    return true;
  });
  return folder;
}

void OwnCopies::add(Document* document, const std::wstring& recoveryPath, const AutoSavedFileInfo* entry) {
  const std::lock_guard lock(m_mutex);
  const std::wstring former = takeCopy(document);
  if (!m_documentsByPath.contains(former)) dropEntry(former);
  record(document, {recoveryPath});
  if (!entry) return;
  AutoSavedFileInfo withContext = *entry;
  const auto context = m_contextFolders.find(document);
  if (context != m_contextFolders.end()) withContext.contextFolderName(context->second->name());
  putEntry(std::move(withContext));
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

// A context folder deletes its copy itself, under its own lock: it may be in the midst of promoting that file.
bool OwnCopies::deleteFiles(const std::wstring& recoveryPath) {
  std::unique_lock lock(m_mutex);
  const Contexts contexts = takeContextsHolding(recoveryPath);
  lock.unlock();
  for (const auto& context : contexts) context->removeCopy(copyFileName(recoveryPath));
  if (!RecoveryFolder::deleteCopy(recoveryPath)) return false;
  lock.lock();
  dropEntry(recoveryPath);
  return true;
}

bool OwnCopies::remove(const Document* document) {
  std::unique_lock lock(m_mutex);
  if (m_pBackedUp == document || m_pBackedUpContext == document) m_pBackedUp = nullptr;
  const std::wstring path = takeCopy(document);
  const std::shared_ptr<ContextFolder> context = takeContextOf(document);
  lock.unlock();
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

void OwnCopies::forgetEntry(const std::wstring& recoveryPath) {
  const std::lock_guard lock(m_mutex);
  m_entries.erase(recoveryPath);
  const auto found = m_documentsByPath.find(recoveryPath);
  if (found == m_documentsByPath.end()) return;
  const Document* const document = found->second;
  takeCopy(document);
  takeContextOf(document);
}

void OwnCopies::touch(const std::wstring& recoveryPath) {
  const std::lock_guard lock(m_mutex);
  const auto entry = m_entries.find(recoveryPath);
  if (entry == m_entries.end()) return;
  const auto record = std::make_shared<AutoSavedFileInfo>(*entry->second.record);
  record->fileSavedTime(savedTimeNow());
  entry->second.record = record;
}

// Questions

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

RecoveryList::IsOwn OwnCopies::isOwn() const {
  return [this](const std::wstring& recoveryPath) {
    const std::lock_guard lock(m_mutex);
    return m_entries.contains(recoveryPath);
  };
}

// The main list

bool OwnCopies::hasListChanges() const {
  const std::lock_guard lock(m_mutex);
  return !m_removals.empty();
}

bool OwnCopies::writeList() {
  const std::lock_guard writing(m_writing);
  std::vector<fs::path> folders;
  {
    const std::lock_guard lock(m_mutex);
    for (const auto& [folder, removals] : m_removals) folders.push_back(folder);
  }
  bool written = true;
  for (const fs::path& folder : folders) written &= writeListOf(folder);
  return written;
}

// The changes are taken under the list's lock, so that none of them is older than what another thread did to the list.
bool OwnCopies::writeListOf(const fs::path& folder) {
  std::set<std::wstring> removals;
  std::vector<Entry> entries;
  const bool written = RecoveryFolder(folder).changeList(isOwn(), [&](RecoveryList& list) {
    {
      const std::lock_guard lock(m_mutex);
      removals = std::move(m_removals.extract(folder).mapped());
      for (auto& [path, entry] : m_entries) {
        if (entry.folder != folder) continue;
        entries.push_back(entry);
        entry.isPending = false;
      }
    }
    for (const std::wstring& path : removals) list.remove(path);
    for (const Entry& entry : entries)
      if (entry.isPending || !list.find(entry.record->autoSavedFile())) list.putDocumentEntry(*entry.record);
    return true;
  });
  if (written) {
    for (const Entry& entry : entries)
      if (entry.isPending) RecoveryFolder::withdrawAnnouncement(entry.record->autoSavedFile());
    return true;
  }
  const std::lock_guard lock(m_mutex);
  m_removals[folder].merge(removals);
  for (auto& [path, entry] : m_entries) entry.isPending = true;
  return false;
}
}
