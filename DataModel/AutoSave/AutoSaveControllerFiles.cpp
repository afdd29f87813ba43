// How the controller deals with recovery copies and their lists. Impl/RecoveryFolder.h describes the folder.
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/AutoSave/AutoSaveWorkflowTracker.h"
#include "DataModel/AutoSave/Impl/AutoSaveTask.h"
#include "DataModel/AutoSave/Impl/AvailableCopies.h"
#include "DataModel/AutoSave/Impl/Backup.h"
#include "DataModel/AutoSave/Impl/OwnCopies.h"
#include "DataModel/AutoSave/Impl/RunningInstances.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/UnitTest.h"
#include "Platform/Objects/Operations.h"
#include "Platform/Streams/Files.h"

#include <boost/algorithm/string/predicate.hpp>
#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
namespace fs = boost::filesystem;

// Asks for a new backup of a document that has unsaved changes but has lost its copy.
void markIfUnsaved(Document* document) {
  // Either sign of a change is enough. A document with neither gets no mark, so losing its copy
  // causes no new backup.
  if (document->isDirty(/*askAdapters*/ false) || document->isSmudge()) document->impl()->markNeedsAutoSave();
}

// Compares the files on the disk, not the spelling of the paths, so two different paths to one
// file match. A failure, such as a missing file, counts as "not the same" and throws nothing.
bool isSameFile(const fs::path& a, const fs::path& b) {
  boost::system::error_code error;
  return fs::equivalent(a, b, error);
}

// The result points into `records`, so the caller must keep that map alive while using it. Null
// when neither a copy nor a source file has this path.
const AutoSavedFileInfo* findByCopyOrSource(const AutoSavedFiles& records, const std::wstring& path) {
  if (const auto found = records.find(path); found != records.end()) return &found->second;
  // The map is keyed by the copies' paths, so a source file needs a search through all records. If
  // several copies have the same source, the first in the map's order wins.
  for (const auto& [copy, record] : records)
    if (record.oriSourceFile() == path) return &record;
  return nullptr;
}

// Deletes the file before its entry. `record` is passed by value, since the list destroys its own record here.
bool deleteFromList(RecoveryList& list, AutoSavedFileInfo record, bool withCopy, OwnCopies& ownCopies) {
  // If the file can't be deleted, the entry stays, so that the copy is still listed and can be
  // deleted later.
  if (withCopy && !RecoveryFolder::deleteCopy(record.autoSavedFile())) return false;
  RecoveryFolder::withdrawAnnouncement(record.autoSavedFile());
  ownCopies.forget(record.autoSavedFile());
  list.remove(record.autoSavedFile());
  // This reference stays valid after the removal above because it belongs to the by-value
  // `record`, not to the list.
  const std::wstring& context = record.contextFolderName();
  const auto namesContext = [&](const auto& other) { return other.second.contextFolderName() == context; };
  // Several entries may name one context folder, so it goes only with the last of them. With two
  // entries for folder A, deleting the first keeps A and deleting the second removes it. The entry
  // must have left the list before this search, or it would find itself.
  if (!context.empty() && std::none_of(list.records().begin(), list.records().end(), namesContext))
    ContextFolder::deleteContextFolder(RecoveryFolder(), context);
  return true;
}

// Copies a file with its blobs. The original stays until the list names the new copy.
bool copyRoamingFiles(const fs::path& source, const fs::path& destination) {
  boost::system::error_code error;
  // Without an overwrite option this fails if the destination exists, so a file of that name in
  // the recovery folder is never replaced.
  fs::copy_file(source, destination, error);
  const fs::path blobs = RecoveryFolder::blobsFolderOf(source);
  // A copy without blobs is normal. The separate `absent` keeps a missing folder from being taken
  // for a failed copy. The link itself is examined, not its target, so a linked blobs folder isn't
  // copied.
  if (boost::system::error_code absent; !error && fs::is_directory(fs::symlink_status(blobs, absent))) {
    fs::copy(blobs, RecoveryFolder::blobsFolderOf(destination),
             fs::copy_options::recursive | fs::copy_options::skip_symlinks, error);
    // Removes the half-made copy. This happens only here: when copy_file itself has failed, the
    // destination may be an older file that must stay.
    if (error) RecoveryFolder::deleteCopy(destination.wstring());
  }
  if (error)
    AppLogMgr::appLog(AppLogMgr::eTrace,
                      formatText("Copy of recovery save from Roaming to Local failed: %1%.", error.value()));
  return !error;
}
}

// ---- The copies of this process's documents ----

bool AutoSaveController::addSavedFile(Document* document, const std::wstring& recoveryPath, bool listAlreadyHasEntry) {
  // Stays empty when the available copies don't have the path, or when making the entry fails. The
  // document gets its copy registered even then, with a null entry.
  std::optional<AutoSavedFileInfo> entry;
  if (listAlreadyHasEntry)
    entry = m_pAvailableCopies->find(recoveryPath);
  else
    runLogged("Making a recovery entry", [&] { entry = recoveryEntryOf(document, recoveryPath); });
  m_pOwnCopies->add(document, recoveryPath, entry ? &*entry : nullptr);
  if (!listAlreadyHasEntry)
    QV_CHECK(entry && m_pOwnEntries->write(),
             formatText(L"Failed to add entry in autosave xml file %1%", document->displayName()));
  savedFileAdded(document, recoveryPath);
  return true;
}

// When an open document has taken a copy, that copy is not offered to the user any more.
void AutoSaveController::savedFileAdded(Document* document, const std::wstring& recoveryPath) {
  // A document that has a copy again starts with no recorded failures.
  forgetFailures(document);
  // A fresh backup was never among the available copies, so it ends here. Only a copy that was on
  // offer, such as one that has just been recovered, is reported and fires the event.
  if (!m_pAvailableCopies->erase(recoveryPath)) return;
  AutoSaveWorkflowTracker::get()->recoveryFile(document, recoveryPath);
  AvailableCopies::fireDeleted(recoveryPath);
}

void AutoSaveController::documentGetsNewFile(const Document* document) {
  m_pOwnCopies->noteNewPath(document, document->impl()->absolutePath());
}

// A recovered document may have been saved under the path of its copy. Then that file belongs to the user and isn't
// deleted.
void AutoSaveController::documentHasBeenSaved(Document* document) {
  m_pOwnCopies->outdate(document);
  const std::wstring copy = m_pOwnCopies->path(document);
  // forget() gives up the copy without deleting the file. A document that has no copy takes the
  // other branch, which still clears its failures unless copies are being kept for tests.
  if (!copy.empty() && isSameFile(copy, document->impl()->absolutePath()))
    m_pOwnCopies->forget(document);
  else
    removeSavedFile(document);
  // A part that is edited in an assembly comes back only by a copy beside that of the assembly, and has lost it now. So
  // an assembly with a copy, or whose first one is being written, needs a new backup, even if it is unchanged itself.
  Document* const assembly = document->contextDocumentForRWOpen();
  if (assembly && (assembly->impl()->backupMarks().hasBackupBegun() || !m_pOwnCopies->path(assembly).empty()))
    assembly->impl()->backupMarks().demandBackup();
}

// Before the start this is false, whatever the option says. Only removeSavedFile() asks it;
// removeAllSavedFile() goes straight to dropSavedFile() and so deletes copies even while the
// option is on.
bool AutoSaveController::keepsSavedFiles() const {
  return m_bStarted && AutoSaveOptionsGroup::get()->crashRecoveryDuringTests();
}

// The result tells only whether a copy was dropped. An unsaved document is marked for a new backup
// in either case.
bool AutoSaveController::removeSavedFile(Document* document) {
  if (keepsSavedFiles()) return false;
  const bool removed = dropSavedFile(document);
  markIfUnsaved(document);
  return removed;
}

bool AutoSaveController::dropSavedFile(Document* document) {
  forgetFailures(document);
  // The path has to be read before remove(), which ends the link between the document and its
  // copy.
  const std::wstring path = m_pOwnCopies->path(document);
  if (!m_pOwnCopies->remove(document)) return false;
  if (path.empty()) return true;
  // The list is written here unless the task answers true to listChanged(). A failed write doesn't
  // change the result.
  if (!m_pTask->listChanged()) m_pOwnEntries->write();
  if (m_pAvailableCopies->erase(path)) AvailableCopies::fireDeleted(path);
  return true;
}

bool AutoSaveController::removeSavedFile(const std::wstring& recoveryPath) {
  // The copies are looked up by paths with forward slashes, so C:\Rec\a becomes C:/Rec/a before
  // the search.
  std::wstring generic = recoveryPath;
  std::replace(generic.begin(), generic.end(), L'\\', L'/');
  Document* const document = m_pOwnCopies->document(generic);
  return document && removeSavedFile(document);
}

void AutoSaveController::removeSavedFiles(const std::set<std::wstring>& recoveryPaths) {
  for (const std::wstring& path : recoveryPaths) removeSavedFile(path);
}

// Renews the time in this process's own entry and in the list's record, then announces the copy
// again. False when the list has no such record or another running instance owns it.
bool AutoSaveController::replaceSavedFile(const std::wstring& recoveryPath) {
  m_pOwnEntries->touch(recoveryPath);
  m_pOwnEntries->write();
  return RecoveryFolder().changeList(m_pOwnEntries->isOwn(), [&](RecoveryList& list) {
    const AutoSavedFileInfo* const record = list.find(recoveryPath);
    if (!record || OtherInstances().own(*record)) return false;
    list.touch(recoveryPath);
    // Looked up again after touch(), so that the copy is announced with its new time.
    RecoveryFolder::announceCopy(*list.find(recoveryPath));
    return true;
  });
}

void AutoSaveController::getAllSavedFiles(std::set<std::wstring>& recoveryPaths) const {
  // Replaces what the caller's set held before.
  recoveryPaths = m_pOwnCopies->paths();
}

std::wstring AutoSaveController::getAutoSavedFile(const Document* document) const {
  return m_pOwnCopies->path(document);
}

std::wstring AutoSaveController::getSavedUuidNameByDoc(const Document* document) const {
  std::wstring path = m_pOwnCopies->path(document);
  // Only a document with a file can be matched with an available copy by its source path.
  if (path.empty() && document->isOnDisk()) path = m_pAvailableCopies->pathBySource(document->impl()->absolutePath());
  return recoveryCopyStem(path);
}

// A null document gives false without an error in the status.
bool AutoSaveController::copyMetaFile(const Document* document, const std::wstring& recoveryPath, Status& status) {
  return document && Backup::copyMetaFile(document->impl()->absolutePath(), recoveryPath, status);
}

// ---- Recovery ----

// Also deletes the copies that hold nothing new. Most of them come from a save that was killed after it had replaced
// the documents' files, but before it had deleted the copies.
void AutoSaveController::readAutoSavedFile(bool notify) {
  // This process's entries are written first, so that the reading finds them up to date.
  m_pOwnEntries->write();
  // deleteEntry() looks at the owner again in the list, so a copy that another running instance
  // has taken since the reading stays.
  for (const std::wstring& copy : m_pAvailableCopies->readAutoSavedFile(m_pOwnEntries->isOwn(), notify))
    deleteEntry(copy, /*withCopy*/ true);
}

void AutoSaveController::initAutoSavedFileForTest() {
  if (Test::TestMgr::inTestingContext() && AutoSaveOptionsGroup::get()->crashRecoveryDuringTests())
    readAutoSavedFile(/*notify*/ false);
}

void AutoSaveController::getAllRecoverFiles(std::vector<AutoSavedFileInfo>& records, bool excludeOwn, bool reread) {
  if (reread) readAutoSavedFile(/*notify*/ false);
  records = m_pAvailableCopies->all(excludeOwn);
}

AutoSavedFiles AutoSaveController::getAutoSavedFiles(const std::wstring& subFolder) const {
  m_pOwnEntries->write();
  return RecoveryFolder().readList(subFolder, m_pOwnEntries->isOwn());
}

std::vector<AutoSavedFileInfo> AutoSaveController::dependentsOf(const AutoSavedFileInfo& record) {
  return ContextFolder::readCopies(RecoveryFolder(), record.contextFolderName());
}

bool AutoSaveController::claimAutoSave(const std::wstring& recoveryPath) {
  Status reason;
  return claim(recoveryPath, reason);
}

// Tries the copy's announcement first. If that is neither claimed nor taken, the main list
// decides. In both cases the available copies get the claimed record only after success, so a
// failed claim leaves them as they were.
bool AutoSaveController::claim(const std::wstring& recoveryPath, Status& status) {
  const auto isTaken = [&] {
    status.addError(L"Another program has taken this copy");
    return false;
  };
  AutoSavedFileInfo claimed;
  claimed.autoSavedFile(recoveryPath);
  const RecoveryFolder::EClaim claim = RecoveryFolder().claimAnnounced(claimed);
  if (claim == RecoveryFolder::eTaken) return isTaken();
  if (claim == RecoveryFolder::eClaimed) {
    m_pAvailableCopies->put(claimed);
    return true;
  }
  const auto edit = [&](RecoveryList& list) {
    const AutoSavedFileInfo* const record = list.find(recoveryPath);
    // The owner is checked on the list being edited, not on this process's earlier reading, which
    // may be out of date. A record that is gone is reported like one that is taken.
    if (!record || OtherInstances().own(*record)) return isTaken();
    list.claim(recoveryPath);
    // Copied after claim(), so that the announcement and the available copies show the new owner.
    claimed = *list.find(recoveryPath);
    RecoveryFolder::announceCopy(claimed);
    return true;
  };
  if (!RecoveryFolder().changeList(m_pOwnEntries->isOwn(), edit, status)) return false;
  m_pAvailableCopies->put(claimed);
  return true;
}

// The document's next save deletes the copy, so the copy is claimed here unless the application has claimed it. A copy
// in a context folder needs no claim, since it belongs to the copy that the list names.
bool AutoSaveController::autoSavedFileOpened(Document* document, const std::wstring& recoveryPath) {
  std::optional<AutoSavedFileInfo> record = m_pAvailableCopies->find(recoveryPath);
  if (!record || !ThisInstance::owns(*record)) {
    // Only a copy directly in the recovery folder, and named by its list, has to be claimed. For a
    // copy in a context folder the first comparison fails, and the list isn't read at all.
    if (isSameFile(fs::path(recoveryPath).parent_path(), RecoveryFolder().path()) &&
        getAutoSavedFiles({}).contains(recoveryPath) && !claimAutoSave(recoveryPath))
      return false;
    // Claiming has put a new record among the available copies, so the old result can't be used.
    record = m_pAvailableCopies->find(recoveryPath);
  }
  if (record) {
    // The document must have its context folder before restoreContext() brings its dependents
    // back.
    QV_CHECK(m_pOwnCopies->loadContextFolder(document, record->contextFolderName()),
             "Don't expect to have context folder entry for this newly created document");
    if (record->contextFolderName().empty())
      AppLogMgr::appLog(AppLogMgr::eTrace, formatText(L"Document %1% doesn't have a context folder", recoveryPath));
    Status status;
    DocumentMgr::get()->impl()->restoreContext(document, status);
    QV_CHECK(!status.isError(), L"Failed to recover inplace XRef doc:" + status.toString());
  }
  // Must come last: it takes the entry from the available copies and then removes it from them, so
  // that the copy is no longer offered.
  return addSavedFile(document, recoveryPath, /*listAlreadyHasEntry*/ true);
}

bool AutoSaveController::deleteEntry(const std::wstring& recoveryPath, bool withCopy) {
  m_pOwnEntries->write();
  const bool deleted = RecoveryFolder().changeList(m_pOwnEntries->isOwn(), [&](RecoveryList& list) {
    const AutoSavedFileInfo* const record = list.find(recoveryPath);
    // The list no longer knows the copy, so it must not be offered any more. The result is still
    // false, since nothing was deleted.
    if (!record) m_pAvailableCopies->erase(recoveryPath);
    return record && !OtherInstances().own(*record) && deleteFromList(list, *record, withCopy, *m_pOwnCopies);
  });
  if (deleted) m_pAvailableCopies->erase(recoveryPath);
  return deleted;
}

bool AutoSaveController::deleteAutoSaveMetaData(const std::wstring& recoveryPath) {
  return deleteEntry(recoveryPath, /*withCopy*/ false);
}

bool AutoSaveController::deleteARecoveryFile(const std::wstring& recoveryPath) {
  // deleteEntry() fires no event, so callers that should announce the deletion do it themselves,
  // and only after success.
  if (!deleteEntry(recoveryPath, /*withCopy*/ true)) return false;
  AvailableCopies::fireDeleted(recoveryPath);
  return true;
}

bool AutoSaveController::delARecoveryFileByOriFile(const std::wstring& sourceFile) {
  // Source files with this ending are refused in upper or lower case, so Part.BACKUP is refused
  // too.
  if (boost::iends_with(sourceFile, L".backup")) return false;
  const std::wstring path = m_pAvailableCopies->pathBySource(sourceFile);
  return !path.empty() && deleteARecoveryFile(path);
}

// Deletes what no other running instance owns. One failure doesn't stop the loop; it only makes
// the result false.
bool AutoSaveController::deleteAllEntries(bool withUnlisted) {
  m_pOwnEntries->write();
  const RecoveryFolder folder;
  bool deleted = true, isListGone = false;
  const bool changed = folder.changeList(m_pOwnEntries->isOwn(), [&](RecoveryList& list) {
    OtherInstances others;
    // Goes through a copy of the records, because deleteFromList() removes entries from the list
    // during the loop.
    for (const auto& [path, record] : AutoSavedFiles(list.records())) {
      if (others.own(record)) continue;
      if (deleteFromList(list, record, /*withCopy*/ true, *m_pOwnCopies))
        m_pAvailableCopies->erase(path);
      else
        deleted = false;
    }
    if (!withUnlisted) return true;
    deleted &= folder.removeUnlisted(list);
    isListGone = list.records().empty();
    // An empty list returns false here, so `changed` is false although nothing went wrong.
    // isListGone tells this case from a real failure: with all entries deleted, the result is
    // (false || true) && true.
    return !isListGone;
  });
  return (changed || isListGone) && deleted;
}

void AutoSaveController::clearAutoSavedFileList() { deleteAllEntries(/*withUnlisted*/ false); }

bool AutoSaveController::removeAllSavedFile() {
  // Held to the end, so that no backup puts a new copy into the folder while it is being emptied.
  // The documents marked below get theirs afterwards.
  const AutoSaveDisabler noAutoSave(nullptr);
  bool removed = true;
  for (Document* const document : m_pOwnCopies->documents()) {
    removed &= dropSavedFile(document);
    markIfUnsaved(document);
  }
  // deleteAllEntries() stands first so that it runs even if a document's copy could not be
  // dropped.
  return deleteAllEntries(/*withUnlisted*/ true) && removed;
}

bool AutoSaveController::saveRecoveryFileAs(const std::wstring& recoveryPath, const std::wstring& target) const {
  // Accepts only copies that are currently available, and refuses to copy a file onto itself.
  if (!m_pAvailableCopies->find(recoveryPath) || isSameFile(recoveryPath, target)) return false;
  boost::system::error_code error;
  if (!copyFileAside(recoveryPath, target, error))
    AppLogMgr::appLogEx(AppLogMgr::eFailure, error.message(), "Qv::AutoSaveController::saveRecoveryFileAs");
  return !error;
}

std::wstring AutoSaveController::getAutoSavedCustomKeyValue(const std::wstring& key, const std::wstring& fileId) const {
  const AutoSavedFiles records = getAutoSavedFiles({});
  const AutoSavedFileInfo* const record = findByCopyOrSource(records, fileId);
  // An absent key, an absent record and an empty value all give the same empty result.
  return record && record->customAutoSaveDataKeyExists(key) ? record->customAutoSaveDataByKey(key) : std::wstring();
}

std::wstring AutoSaveController::getLineageIdFromAutoSavedFile(const std::wstring& path) const {
  if (const auto known = m_pAvailableCopies->find(path)) return ToIString(known->lineageID());
  const fs::path parent = fs::path(path).parent_path();
  // Picks the list to read. For <folder>/ctx/a the grandparent is the recovery folder, so the list
  // in ctx is read. For <folder>/a, or a source file elsewhere, it is the main list.
  const bool isInSubFolder = PathInfo::twoPathsEqual(parent.parent_path(), RecoveryFolder().path());
  const AutoSavedFiles records = getAutoSavedFiles(isInSubFolder ? parent.filename().wstring() : std::wstring());
  const AutoSavedFileInfo* const record = findByCopyOrSource(records, path);
  return record ? ToIString(record->lineageID()) : std::wstring();
}

void AutoSaveController::clearRecoverySaveAvailableNotifications() { AvailableCopies::withdrawNotification(); }

// ---- The folder ----

void AutoSaveController::switchUserRecoveryFolder() {
  const AutoSaveDisabler noAutoSave(nullptr);
  // The location must change before the list is read, so that the copies of the new user are
  // found.
  AutoSaveOptionsGroup::get()->switchUserRecoveryLocation();
  readAutoSavedFile(/*notify*/ false);
  const std::wstring roaming = AutoSaveOptionsGroup::legacyUserRecoveryLocation();
  if (roaming.empty()) return;
  const auto report = [](const char* text, const boost::system::error_code& error) {
    for (const std::string& line : {std::string(text), error.message()})
      AppLogMgr::appLogEx(AppLogMgr::eFailure, line, "Qv::AutoSaveController::switchUserRecoveryFolder");
  };
  const fs::path list = RecoveryFolder(roaming).crashRecoveryListPath();
  boost::system::error_code error;
  const fs::file_status status = fs::status(list, error);
  // A list that doesn't exist is the normal case and isn't logged; only a failed check is.
  if (status.type() == fs::status_error) report("Failed to check if AutoSavedFileList exists in Local.", error);
  // If both paths lead to one folder, going on would merge the list with itself and then delete
  // it.
  if (!fs::exists(status) || isSameFile(roaming, RecoveryFolder().path())) return;
  migrateRoamingRecoveryEntries(list.wstring());
  if (!fs::remove(list, error)) report("Failed to remove the Roaming manifest after merging with Local.", error);
}

int AutoSaveController::migrateRoamingRecoveryEntries(const std::wstring& roamingListPath) {
  RecoveryList roaming(roamingListPath);
  roaming.load(fs::path(roamingListPath).parent_path());
  const RecoveryFolder folder;
  AutoSavedFiles moved;  // the keys are the former paths
  const bool isListed = folder.changeList(m_pOwnEntries->isOwn(), [&](RecoveryList& list) {
    // Asks about the instances of the roaming folder, since the records come from there.
    OtherInstances others(fs::path(roamingListPath).parent_path());
    // `record` is a copy, so it can get its new path while `path` keeps the old one for the
    // clean-up below.
    for (auto [path, record] : roaming.records()) {
      const fs::path destination = folder.path() / fs::path(path).filename();
      // The copying comes last, so no file is written for an entry that another instance owns or
      // whose name the list already has.
      if (others.own(record) || list.hasEntryName(path) || !copyRoamingFiles(path, destination)) continue;
      record.autoSavedFile(destination.generic_wstring());
      list.putRecord(record);
      moved.emplace(path, record);
    }
    return !moved.empty();
  });
  for (const auto& [path, record] : moved) {
    if (isListed) m_pAvailableCopies->put(record);
    // One set of files is left over and goes. If the list was changed, it is the originals; if
    // not, the new copies, so that the originals remain the only ones.
    if (!RecoveryFolder::deleteCopy(isListed ? path : record.autoSavedFile()))
      AppLogMgr::appLog(
          AppLogMgr::eTrace,
          formatText(L"Failed to remove recovery save from Roaming during migration to Local %1%.", path));
  }
  if (!isListed) return 0;
  AppLogMgr::appLog(AppLogMgr::eTrace,
                    formatText("Ingested %1% entries from roaming recovery save file.", moved.size()));
  return static_cast<int>(moved.size());
}

bool AutoSaveController::copyCrashRecoveryFolder(const std::wstring& destination) {
  return RecoveryFolder().copyDiagnosticFiles(destination);
}
}
