/*
 * Gathers changes to this process's list entries in memory and carries them to the list files in
 * batches. put() and drop() change the entries and mark the folder concerned, and write() has
 * writeListOf() apply each marked folder's removals and entries in one changeList() call. A folder
 * whose write fails stays marked for the next write().
 */
#include "DataModel/AutoSave/Impl/OwnEntries.h"

#include <utility>

namespace Qv {
namespace fs = boost::filesystem;

void OwnEntries::put(AutoSavedFileInfo record) {
  const fs::path folder = RecoveryFolder().path();
  const std::wstring path = record.autoSavedFile();
  const std::lock_guard lock(m_mutex);
  // The lookup creates the folder's set even when there is nothing to erase, which marks its list
  // as due for writing.
  m_removals[folder].erase(path);
  m_entries[path] = {std::make_shared<const AutoSavedFileInfo>(std::move(record)), folder};
}

void OwnEntries::drop(const std::wstring& recoveryPath) {
  const std::lock_guard lock(m_mutex);
  if (const auto entry = m_entries.extract(recoveryPath)) m_removals[entry.mapped().folder].insert(recoveryPath);
}

void OwnEntries::forget(const std::wstring& recoveryPath) {
  const std::lock_guard lock(m_mutex);
  m_entries.erase(recoveryPath);
}

void OwnEntries::touch(const std::wstring& recoveryPath) {
  const std::lock_guard lock(m_mutex);
  const auto entry = m_entries.find(recoveryPath);
  if (entry == m_entries.end()) return;
  // Changes a copy, because writeListOf() may be reading the old record without m_mutex.
  const auto record = std::make_shared<AutoSavedFileInfo>(*entry->second.record);
  record->fileSavedTime(savedTimeNow());
  entry->second.record = record;
}

bool OwnEntries::contains(const std::wstring& recoveryPath) const {
  const std::lock_guard lock(m_mutex);
  return m_entries.contains(recoveryPath);
}

RecoveryList::IsOwn OwnEntries::isOwn() const {
  return [this](const std::wstring& recoveryPath) { return contains(recoveryPath); };
}

bool OwnEntries::hasChanges() const {
  const std::lock_guard lock(m_mutex);
  return !m_removals.empty();
}

bool OwnEntries::areMany() const {
  constexpr std::size_t many = 100;
  const std::lock_guard lock(m_mutex);
  return m_entries.size() > many;
}

bool OwnEntries::write() {
  const std::lock_guard writing(m_writing);
  std::vector<fs::path> folders;
  {
    const std::lock_guard lock(m_mutex);
    for (const auto& [folder, removals] : m_removals) folders.push_back(folder);
  }
  bool written = true;
  // With &=, a failure in one folder doesn't keep the others from being written.
  for (const fs::path& folder : folders) written &= writeListOf(folder);
  return written;
}

// The changes are taken under the list's lock. So none of them is older than a change that another thread has made to
// the list.
bool OwnEntries::writeListOf(const fs::path& folder) {
  std::set<std::wstring> removals;
  std::vector<Entry> entries;
  const bool written = RecoveryFolder(folder).changeList(isOwn(), [&](RecoveryList& list) {
    {
      const std::lock_guard lock(m_mutex);
      // The folder is still present, since only this method extracts folders and write() holds
      // m_writing meanwhile.
      removals = std::move(m_removals.extract(folder).mapped());
      for (auto& [path, entry] : m_entries) {
        if (entry.folder != folder) continue;
        // The copy keeps the old flag, which is tested below.
        entries.push_back(entry);
        entry.isPending = false;
      }
    }
    // Removals go first: a path that was dropped, then put again during a failing write, is in
    // both sets and must end up listed.
    for (const std::wstring& path : removals) list.remove(path);
    for (const Entry& entry : entries)
      if (entry.isPending || !list.find(entry.record->autoSavedFile())) list.putDocumentEntry(*entry.record);
    return true;
  });
  if (written) return true;
  const std::lock_guard lock(m_mutex);
  m_removals[folder].merge(removals);
  for (auto& [path, entry] : m_entries) entry.isPending = true;
  return false;
}
}
