#include "DataModel/Document/Impl/Writing/DocumentSaveContext.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Package/ClosedFileEditor.h"
#include "DataModel/Links/LinkUtility.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Files.h"
#include "Platform/Streams/MadeFiles.h"

#include <boost/filesystem/operations.hpp>
#include <set>

namespace Qv {
namespace {
namespace bfs = boost::filesystem;

// The paths of the backup files of the running saves. Only the UI thread saves documents, so there is no lock.
std::set<std::wstring>& backupsInUse() {
  static std::set<std::wstring> paths;
  return paths;
}

// Deletes a backup of this document that was left when a save was killed. Returns whether the file was such a backup. A
// save deletes its backup before it replaces the document's file. So a backup that was left is a second name (hard
// link) of that file, and the save has noted it. Any other file belongs to somebody else and stays.
bool removeLeftOver(const std::wstring& backup, const Document* document) {
  boost::system::error_code error;
  return bfs::equivalent(backup, document->absolutePath(), error) && MadeFiles::remove(backup);
}

bool isOpenDocument(const std::wstring& path) { return DocumentMgr::get()->document(path) != nullptr; }

// If the name would be too long, this cuts the end of the stem. The limit leaves room for the longer names of the files
// that belong to a document.
std::wstring pathBeside(const bfs::path& file, std::wstring stem, const std::wstring& ending) {
  constexpr std::size_t mostBytes = 240;
  while (stem.size() > 1 && ToHString(stem + ending).size() > mostBytes) stem.pop_back();
  return (file.parent_path() / (stem + ending)).generic_wstring();
}

// Returns "Part.bak" for "Part.ovx". If that name is taken, it returns "Part.ovx.bak", then "Part.ovx.2.bak" and so on.
std::wstring backupPathFor(const Document* document) {
  const bfs::path file = document->absolutePath();
  for (unsigned number = 0;; ++number) {
    const std::wstring stem = (number == 0 ? file.stem() : file.filename()).wstring();
    const std::wstring backup = pathBeside(file, stem, number < 2 ? L".bak" : formatText(L".%1%.bak", number));
    if (backup == document->absolutePath() || backupsInUse().count(backup)) continue;
    if (!bfs::exists(bfs::symlink_status(backup))) return backup;
    if (!isOpenDocument(backup) && removeLeftOver(backup, document)) return backup;
  }
}

// Gives the file a second name (a hard link). That is as good as a copy, because a save replaces the file and never
// writes into it. A read-only file is copied instead, since the file under the new name must be writable. Returns false
// when the name is already taken.
bool keepAs(const std::wstring& path, const std::wstring& name) {
  const bool isReadOnly = OS::platformIsReadOnly(path);
  boost::system::error_code error;
  if (!isReadOnly) bfs::create_hard_link(fileBehindLink(path), name, error);
  if (!isReadOnly && !error) return true;
  if (error == boost::system::errc::file_exists) return false;
  if (copyFileToFreeName(path, name, error)) OS::platformRemoveReadOnly(name);
  if (error && error != boost::system::errc::file_exists) throw boost::system::system_error(error);
  return !error;
}

// Notes the backup's name before the backup is made. So if the process is killed, the backup can't be taken for a file
// of the user. If another program has taken the name first, the note is removed, unless it belongs to another process.
bool keepAsBackup(const std::wstring& path, const std::wstring& name) {
  const std::wstring file = fileBehindLink(path);
  const bool isOfOther = MadeFiles::isNoted(file, name);
  MadeFiles::note(file, name);
  const bool isKept = keepAs(path, name);
  if (isKept) MadeFiles::note(name);  // the backup may be a copy instead of a hard link, so it needs a note of its own
  if (!isKept && !isOfOther) MadeFiles::forget(file, name);
  return isKept;
}

void addFailure(Status& status, const char* key, const char* text, const std::exception& reason) {
  StatusCode code =
      StatusCode::makeError(StringTable::getLocalizedString("QvDataModel", std::string(key), std::string(text)));
  status.add(code.add(StatusCode::makeError(reason)));
  QV_ALERT("false");
}
}

DocumentSaveContext::DocumentSaveContext(Document* rootDocument)
    : m_pRootDocument(rootDocument),
      m_writing(rootDocument->impl()),
      m_bSparesWorkOfOthers(rootDocument->isRecoveredFile()) {}

DocumentSaveContext::~DocumentSaveContext() {
  if (!m_bFileReplaced) restoreAssets();
  if (m_bStarted) m_pRootDocument->impl()->documentSaving(false);
  backupsInUse().erase(m_backupPath);
}

std::wstring DocumentSaveContext::refusal() const {
  return m_pRootDocument->impl()->isPathNew()
             ? Occupation::refusalToWrite(Occupation::eSave, m_pRootDocument, m_pRootDocument->absolutePath())
             : Occupation::refusal(Occupation::eSave, m_pRootDocument);
}

void DocumentSaveContext::startSaving() {
  m_bStarted = true;
  m_pRootDocument->impl()->documentSaving(true);
  m_noAutoSave.emplace(m_pRootDocument);
}

void DocumentSaveContext::preSave(Status& status) {
  m_eDocumentChange = m_pRootDocument->changeType();
  m_bWasMigrated = m_pRootDocument->isMigrated();
  try {
    backupDocument();
  } catch (const std::exception& e) {
    addFailure(status, "backupFailedOnPreSave", "Save aborted! Failed to backup document before save.", e);
    m_eState = eBackupFailed;
  }
}

void DocumentSaveContext::backupDocument() {
  const std::wstring& path = m_pRootDocument->absolutePath();
  if (!m_pRootDocument->impl()->zipPackage()->readsFileAt(path)) m_pRootDocument->impl()->followPath();
  m_bWasPathFree = !bfs::exists(path);
  // If there is no file, another program may have moved it away.
  if (!m_pRootDocument->isOnDisk() || m_bWasPathFree) return;
  std::wstring backup;
  do backup = backupPathFor(m_pRootDocument);
  while (!keepAsBackup(path, backup));
  m_backupPath = backup;
  backupsInUse().insert(backup);
}

void DocumentSaveContext::beforeWrite() {
  for (Asset* const asset : m_pRootDocument->impl()->collectAllAssets())
    if (!asset->isAddInMissing()) m_assets.push_back({asset, asset->changeType(), asset->impl()->isMigrated()});
}

void DocumentSaveContext::beforeReplace(bool isOwnFile) {
  if (!isOwnFile) keepOtherVersion();
  if (m_backupPath.empty() || m_pRootDocument->isReadOnlyOnDisk()) return;
  m_bBackupRemoved = MadeFiles::remove(m_backupPath);  // if this fails, endBackup() tries again and reports the error
}

void DocumentSaveContext::keepOtherVersion() {
  const std::wstring& path = m_pRootDocument->absolutePath();
  const bool hasOtherVersion = m_pRootDocument->impl()->zipPackage()->fileChangedByOthers() ||
                               (m_bWasPathFree && bfs::exists(path)) ||
                               (m_bSparesWorkOfOthers && !m_bSaveAs && hasWorkOfOthers(path, m_pRootDocument));
  if (!hasOtherVersion) return;
  // An unchanged copy for a context contains no work that must be kept. Under another name it would also lose its
  // external files.
  if (!LinkUtility::getContextFolderFilePath(path).empty() && MadeFiles::areAsMade(path)) return;
  m_otherVersionPath = keepAsOtherVersion(path, path);
}

std::wstring DocumentSaveContext::keepAsOtherVersion(const std::wstring& file, const std::wstring& path) {
  for (;;)
    if (std::wstring other = pathForOtherVersion(path); keepAs(file, other)) return other;
}

bool DocumentSaveContext::hasWorkOfOthers(const std::wstring& file, const Document* document) {
  ClosedFileEditor present(file);
  const DocumentManifest* const manifest = present.anyManifest();
  return manifest ? !document->isDescendedFrom(manifest->lastVersion()) : !present.isOpen() && bfs::exists(file);
}

void DocumentSaveContext::endBackup(Status& status, const char* failureKey, const char* failureText) {
  if (!m_otherVersionPath.empty() && m_bFileReplaced)
    status.addWarning(formatText(
        StringTable::getLocalizedString("QvDataModel", "otherVersionKept",
                                        "Another program has changed %1% since it was opened. That version was kept "
                                        "as %2%."),
        m_pRootDocument->path(), m_otherVersionPath));
  if (!m_otherVersionPath.empty() && !m_bFileReplaced &&
      haveSameBytes(m_otherVersionPath, m_pRootDocument->absolutePath())) {
    // Until now this file had to be kept, since it may contain the work of others.
    MadeFiles::note(m_otherVersionPath);
    MadeFiles::remove(m_otherVersionPath);
  }
  if (m_backupPath.empty() || m_pRootDocument->isReadOnlyOnDisk()) return;
  try {
    // If another program has written into the file during the save, its work now exists only in the backup. So the
    // backup stays.
    if (!m_bBackupRemoved && !MadeFiles::remove(m_backupPath) && MadeFiles::areAsMade(m_backupPath))
      bfs::remove(m_backupPath);  // this fails again, and its exception has the reason
    backupsInUse().erase(m_backupPath);
    m_backupPath.clear();
  } catch (const std::exception& e) {
    addFailure(status, failureKey, failureText, e);
    m_eState = eRestoreFailed;
  }
}

void DocumentSaveContext::postSave(Status& status) {
  endBackup(status, "restoreFailedOnPostSave1", "Failed to remove backup document after sucessful save.");
  for (const AssetMarks& marks : m_assets)
    QV_CHECK(!marks.asset->impl()->isMigrated(), "!pAsset->impl()->isMigrated()");
}

// The document's file may have been replaced already, before the save of another document failed.
void DocumentSaveContext::cancelSave(Status& status) {
  endBackup(status, "restoreFailedOnCancelSave", "Save anorted! Failed to restore document.");
  restoreAssets();
  if (m_eDocumentChange != EChangeType::eClean) m_pRootDocument->markChange(m_eDocumentChange, /*newVersion*/ true);
  if (m_bWasMigrated) m_pRootDocument->impl()->markMigrated();
}

// An asset that has a mark now has not been written, or has changed since. Its mark stays.
void DocumentSaveContext::restoreAssets() {
  for (const AssetMarks& marks : std::exchange(m_assets, {})) {
    if (marks.asset->changeType() == EChangeType::eClean) marks.asset->impl()->restoreChange(marks.change);
    if (marks.migrated) marks.asset->impl()->markMigrated();
  }
}

std::wstring DocumentSaveContext::pathForOtherVersion(const std::wstring& path) {
  const bfs::path file(path);
  for (unsigned number = 1;; ++number) {
    const std::wstring ending = formatText(L" (other version %1%)%2%", number, file.extension().wstring());
    std::wstring other = pathBeside(file, file.stem().wstring(), ending);
    if (!bfs::exists(bfs::symlink_status(other)) && !isOpenDocument(other)) return other;
  }
}
}
