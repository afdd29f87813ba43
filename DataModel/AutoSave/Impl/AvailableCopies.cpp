#include "DataModel/AutoSave/Impl/AvailableCopies.h"

#include "DataModel/AutoSave/AutoSaveEvents.h"
#include "DataModel/AutoSave/Impl/RecoveryPlan.h"
#include "DataModel/AutoSave/Impl/RunningInstances.h"
#include "DataModel/Links/LinkUtility.h"
#include "Platform/Base/Notifications.h"
#include "Platform/Base/Strings.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
constexpr const char* notificationId = "RecoverySaveAvailable";

// An instance that ends in order deletes its copies first, perhaps just after the list was read.
bool copyExists(const AutoSavedFileInfo& record) {
  boost::system::error_code error;
  return boost::filesystem::exists(record.autoSavedFile(), error);
}

void fireRecoverySaves(bool changed) {
  const Irrevocable irrevocable;
  RecoverySaveEvent event(Event::eNone);
  event.immediateFiringOnNonUIThread(true);
  AutoSaveEventSource::get()->fireRecoverySavesAvailable(&event);
  if (changed) AutoSaveEventSource::get()->fireRecoverySavesChanged(&event);
}
}

void AvailableCopies::fireDeleted(const std::wstring& recoveryPath) {
  const Irrevocable irrevocable;
  AutoSaveEvent event(recoveryPath, nullptr, /*uploadToCloud*/ true, Event::eAfter);
  AutoSaveEventSource::get()->fireRecoveryFileDeleted(&event);
}

std::vector<std::wstring> AvailableCopies::takeSuperseded(AutoSavedFiles& listed) {
  // A file may have been open as two documents, one of them only for an undo. The copy of an unchanged document is of
  // no use when there is a copy of a changed one.
  std::set<std::wstring> changedFiles;
  for (const auto& [path, record] : listed)
    if (record.hasUnsavedChanges()) changedFiles.insert(record.oriSourceFile());
  const auto isBesideChangedOne = [&](const AutoSavedFileInfo& record) {
    return RecoveryPlan::isAsItsFile(record) && changedFiles.contains(record.oriSourceFile());
  };
  std::set<std::wstring> compared;
  std::vector<std::wstring> superseded;
  std::erase_if(listed, [&](const auto& entry) {
    if (ThisInstance::owns(entry.second)) return false;
    if (isBesideChangedOne(entry.second) ||
        (!m_compared.contains(entry.first) && RecoveryPlan::isWholeSuperseded(entry.second))) {
      superseded.push_back(entry.first);
      return true;
    }
    compared.insert(entry.first);
    return false;
  });
  m_compared.swap(compared);
  return superseded;
}

std::vector<std::wstring> AvailableCopies::readAutoSavedFile(const RecoveryList::IsOwn& isOwn, bool notify) {
  std::unique_lock reading(m_reading);
  AutoSavedFiles listed = RecoveryFolder().readMainList(isOwn), running;
  OtherInstances others;
  std::erase_if(listed, [&](const auto& entry) {
    if (!others.own(entry.second)) return !ThisInstance::owns(entry.second) && !copyExists(entry.second);
    running.insert(entry);
    return true;
  });
  std::vector<std::wstring> superseded = takeSuperseded(listed);

  std::unique_lock lock(m_mutex);
  const AutoSavedFiles before = std::exchange(m_recoverFiles, {});
  m_otherInstancesRecoverFiles.swap(running);
  m_pathsBySource.clear();
  const bool isFirst = m_nReadings++ == 0;
  bool hasEnded = false;
  for (const auto& [path, record] : listed) {
    enter(record);
    const auto known = before.find(path);
    if (ThisInstance::owns(record) || (known != before.end() && known->second.orvidaPID() == record.orvidaPID()))
      continue;
    hasEnded = true;
    if (!isFirst) m_leftLater.insert(path);
  }
  lock.unlock();
  reading.unlock();

  const bool changed = listed.size() != before.size();
  if (hasEnded || changed) fireRecoverySaves(changed);
  if (hasEnded && notify) postRecoverySaveAvailableNotification();
  if (!hasEnded && m_bRecoveryNotificationShown.exchange(false)) withdrawNotification();
  return superseded;
}

bool AvailableCopies::hasEndedWriters() const {
  std::unique_lock lock(m_mutex);
  const AutoSavedFiles running = m_otherInstancesRecoverFiles;
  lock.unlock();
  OtherInstances others;
  return std::ranges::any_of(running,
                             [&](const auto& entry) { return !others.own(entry.second) && copyExists(entry.second); });
}

void AvailableCopies::postRecoverySaveAvailableNotification() {
  m_bRecoveryNotificationShown = true;
  NotificationInfo info;
  info.id = notificationId;
  info.title = StringTable::getLocalizedString("QvDataModel", "RecoverySaveAvailableTitle", "Recovered Document Found");
  info.message = StringTable::getLocalizedString(
      "QvDataModel", "RecoverySaveAvailableText",
      "Another instance of Orvida closed unexpectedly. An unsaved document is available.");
  info.actionLabel = StringTable::getLocalizedString("QvDataModel", "RecoverySaveOpenText", "View Document");
  info.actionCommand = "executeCommand/NotifyAutoSaveFilesCommand";
  info.timeStamp = std::chrono::system_clock::now();
  info.secondSetting = 1;
  NotificationCenterServerController::get()->createNotification(std::move(info));
}

void AvailableCopies::withdrawNotification() {
  NotificationCenterServerController::get()->deleteToastNotification(notificationId);
}

std::vector<AutoSavedFileInfo> AvailableCopies::all(bool excludeOwn) const {
  std::vector<AutoSavedFileInfo> records;
  const std::lock_guard lock(m_mutex);
  for (const auto& [path, record] : m_recoverFiles)
    if (!excludeOwn || !ThisInstance::owns(record)) records.push_back(record);
  std::stable_sort(records.begin(), records.end(),
                   [](const auto& a, const auto& b) { return a.fileSavedTime() > b.fileSavedTime(); });
  return records;
}

std::optional<AutoSavedFileInfo> AvailableCopies::find(const std::wstring& recoveryPath) const {
  const std::lock_guard lock(m_mutex);
  const auto found = m_recoverFiles.find(recoveryPath);
  return found == m_recoverFiles.end() ? std::nullopt : std::optional(found->second);
}

std::vector<AutoSavedFileInfo> AvailableCopies::copiesOf(const std::wstring& sourceFile) const {
  std::vector<AutoSavedFileInfo> copies;
  const std::lock_guard lock(m_mutex);
  const auto paths = m_pathsBySource.find(sourceFile);
  if (paths == m_pathsBySource.end()) return copies;
  for (const std::wstring& path : paths->second)
    if (const auto record = m_recoverFiles.find(path); record != m_recoverFiles.end()) copies.push_back(record->second);
  return copies;
}

std::wstring AvailableCopies::pathBySource(const std::wstring& sourceFile) const {
  const std::vector<AutoSavedFileInfo> copies = copiesOf(sourceFile);
  return copies.empty() ? std::wstring() : copies.front().autoSavedFile();
}

std::wstring AvailableCopies::replaceableBy(const AutoSavedFileInfo& backup) const {
  // Each process gives the same paths to what it edits in its contexts, so such a path doesn't tell the document.
  if (!LinkUtility::getContextFolderFilePath(backup.oriSourceFile()).empty()) return {};
  std::vector<AutoSavedFileInfo> copies = copiesOf(backup.oriSourceFile());
  std::unique_lock lock(m_mutex);
  std::erase_if(copies, [this](const auto& copy) { return m_leftLater.contains(copy.autoSavedFile()); });
  lock.unlock();
  const auto found = std::ranges::find_if(copies, [&](const AutoSavedFileInfo& copy) {
    return !ThisInstance::owns(copy) && (backup.hasUnsavedChanges() || !copy.hasUnsavedChanges()) &&
           !RecoveryPlan::holdsOtherWork(copy);
  });
  return found == copies.end() ? std::wstring() : found->autoSavedFile();
}

void AvailableCopies::enter(const AutoSavedFileInfo& record) {
  m_recoverFiles.insert_or_assign(record.autoSavedFile(), record);
  if (!record.oriSourceFile().empty()) m_pathsBySource[record.oriSourceFile()].insert(record.autoSavedFile());
}

void AvailableCopies::put(const AutoSavedFileInfo& record) {
  const std::lock_guard lock(m_mutex);
  enter(record);
}

bool AvailableCopies::erase(const std::wstring& recoveryPath) {
  const std::lock_guard lock(m_mutex);
  return m_recoverFiles.erase(recoveryPath) != 0;
}
}
