#include "DataModel/Document/Impl/DocumentSaveContext.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Files.h"

#include <boost/filesystem/operations.hpp>
#include <set>

namespace Qv {
namespace {
namespace bfs = boost::filesystem;

// Of the saves that are running; they all belong to the UI thread.
std::set<std::wstring>& backupsInUse() {
  static std::set<std::wstring> paths;
  return paths;
}

// "Part.bak" for "Part.ovx", or "Part.ovx.bak" when that is the place of something else. Other programs name their
// backups so too; ours are packages.
std::wstring backupPathFor(const std::wstring& path) {
  const std::wstring usual = bfs::path(path).replace_extension(".bak").generic_wstring();
  const bool isTaken = usual == path || backupsInUse().count(usual) || DocumentMgr::get()->document(usual) ||
                       (bfs::exists(usual) && !ZipPackage::IsZipPackage(usual));
  return isTaken ? path + L".bak" : usual;
}

// What another program has made of the file stays when it is replaced, under a name that nothing has yet.
std::wstring pathForOtherVersion(const std::wstring& path) {
  const bfs::path file(path);
  for (unsigned number = 1;; ++number) {
    const bfs::path other = file.parent_path() / formatText(L"%1% (other version %2%)%3%", file.stem().wstring(),
                                                            number, file.extension().wstring());
    if (!bfs::exists(other)) return other.generic_wstring();
  }
}

void addFailure(Status& status, const char* key, const char* text, const std::exception& reason) {
  StatusCode code =
      StatusCode::makeError(StringTable::getLocalizedString("QvDataModel", std::string(key), std::string(text)));
  status.add(code.add(StatusCode::makeError(reason)));
  QV_ALERT("false");
}
}

DocumentSaveContext::DocumentSaveContext(Document* rootDocument) : m_pRootDocument(rootDocument) {
  QV_CHECK(m_pRootDocument);
}

DocumentSaveContext::~DocumentSaveContext() { backupsInUse().erase(m_backupPath); }

void DocumentSaveContext::preSave(Status& status) {
  m_eDocumentChange = m_pRootDocument->changeType();
  m_bWasMigrated = m_pRootDocument->isMigrated();
  for (Asset* const asset : m_pRootDocument->impl()->collectAllAssets())
    if (!asset->isAddInMissing()) m_assets.push_back({asset, asset->changeType(), asset->impl()->isMigrated()});
  try {
    backupDocument();
  } catch (const std::exception& e) {
    addFailure(status, "backupFailedOnPreSave", "Save aborted! Failed to backup document before save.", e);
    m_eState = eBackupFailed;
  }
}

// The save replaces the file and never writes into it, so that a second name of it is a backup. It must be writable.
void DocumentSaveContext::backupDocument() {
  const std::wstring& path = m_pRootDocument->path();
  if (!m_pRootDocument->isOnDisk() || !bfs::exists(path)) return;  // somebody may have moved it away
  m_bIsOthersWork = m_pRootDocument->impl()->zipPackage()->fileChangedByOthers();
  for (const AssetMarks& marks : m_assets)  // the package may not be able to read their bytes any more
    if (m_bIsOthersWork && marks.asset->segmentsLoaded()) marks.asset->impl()->pendingSave(true);
  const std::wstring backup = m_bIsOthersWork ? pathForOtherVersion(path) : backupPathFor(path);
  bfs::remove(backup);  // left by a process that was killed
  const bool isReadOnly = OS::platformIsReadOnly(path);
  boost::system::error_code error;
  if (!isReadOnly) bfs::create_hard_link(bfs::canonical(path), backup, error);
  if (isReadOnly || error) {
    if (!copyFileAside(path, backup, error)) throw boost::system::system_error(error);
    OS::platformRemoveReadOnly(backup);
  }
  m_backupPath = backup;
  backupsInUse().insert(backup);
}

void DocumentSaveContext::endBackup(Status& status, const char* failureKey, const char* failureText) {
  if (m_bIsOthersWork && m_bFileReplaced)
    return status.addWarning(formatText(
        StringTable::getLocalizedString("QvDataModel", "otherVersionKept",
                                        "Another program has changed %1% since it was opened. That version was kept "
                                        "as %2%."),
        m_pRootDocument->path(), m_backupPath));
  if (m_backupPath.empty() || m_pRootDocument->isReadOnlyOnDisk()) return;
  try {
    bfs::remove(m_backupPath);
    backupsInUse().erase(m_backupPath);
    m_backupPath.clear();
  } catch (const std::exception& e) {
    addFailure(status, failureKey, failureText, e);
    m_eState = eRestoreFailed;
  }
}

void DocumentSaveContext::postSave(Status& status) {
  endBackup(status, "restoreFailedOnPostSave1", "Failed to remove backup document after sucessful save.");
  for (const AssetMarks& marks : m_assets) {
    Asset* const pAsset = marks.asset;
    QV_CHECK(pAsset->changeType() == EChangeType::eClean);
    QV_CHECK(!pAsset->impl()->isMigrated());
  }
}

// The file may have been replaced before another document of the save failed.
void DocumentSaveContext::cancelSave(Status& status) {
  endBackup(status, "restoreFailedOnCancelSave", "Save anorted! Failed to restore document.");
  for (const AssetMarks& marks : m_assets) {
    marks.asset->impl()->restoreChange(marks.change);
    if (marks.migrated) marks.asset->impl()->markMigrated();
  }
  if (m_eDocumentChange != EChangeType::eClean) m_pRootDocument->markChange(m_eDocumentChange, /*newVersion*/ true);
  if (m_bWasMigrated) m_pRootDocument->impl()->restoreMigratedState();
}
}
