#include "DataModel/AutoSave/Impl/Backup.h"

#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveWorkflowTracker.h"
#include "DataModel/AutoSave/Impl/AutoSaveTask.h"
#include "DataModel/AutoSave/Impl/AvailableCopies.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Writing/AutoSaveContext.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Utility/EIPMgr.h"
#include "Platform/Base/Analytics.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Notifications.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/Operations.h"
#include "Platform/Streams/Files.h"
#include "Platform/Streams/ZipPackage.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
constexpr const wchar_t* metaFileEnding = L"._xx";

void logAndDisplayMessage(const std::wstring& title, const std::wstring& message) {
  AppLogMgr::appLogEx(AppLogMgr::eFailure, message, "logAndDisplayMessage");
  OldNotificationCenter::get()->sendNotification(title, L"", message, L"", "AutoSaveErrorNotification",
                                                 OldNotificationType::makeByType(5), false);
}

// A reference into a part of a part needs a link, which a backup makes and only its file has. The next backup must not
// take over assets from that file, since it would lack these links. LinkMgr can't read the links of an XML file, so
// such a file counts as having some.
bool hasLinksOfItsOwn(const std::wstring& backup, const Document* document) {
  const LinkMgr* const links = LinkMgr::find(document);
  if (!links || !links->hasLinks()) return false;
  std::vector<std::shared_ptr<LinkInfo>> stored;
  if (!LinkMgr::readLinksFromDisk(backup, stored)) return true;
  return std::any_of(stored.begin(), stored.end(), [&](const auto& link) { return !links->linkInfo(link->name()); });
}
}

bool Backup::copyMetaFile(const std::wstring& documentPath, const std::wstring& recoveryPath, Status& status) {
  boost::system::error_code error;
  if (!copyFileAside(documentPath + metaFileEnding, recoveryPath + metaFileEnding, error))
    status.addError(L"Failed while copying meta file");
  return !error;
}

Backup::Backup(AutoSaveController& controller, Document* document, const AutoSaveChain& chain,
               std::atomic<bool>& isWriting)
    : m_controller(controller),
      m_pDocument(document),
      m_chain(chain),
      m_bWriting(isWriting),
      m_closeDelay(document),
      m_displayName(document->displayName()),
      m_documentPath(document->impl()->absolutePath()),
      m_event(document->path(), document, /*uploadToCloud*/ false, Event::eAfter, chain.isForced, document->lineageId(),
              EIPMgr::get().isEditInPlaceSessionActive(document)) {
  m_event.immediateFiringOnNonUIThread(true);
  m_bWriting = true;
}

Backup::~Backup() {
  endReading();
  m_bWriting = false;
}

template <class Step>
void Backup::guarded(Step step) {
  if (m_status.isError()) return;
  std::wstring message;
  try {
    return step();
  } catch (const std::exception& exception) {
    message = formatText(
        StringTable::getLocalizedString("QvDataModel", "AutoSaveExceptionMessageText",
                                        "Failed to autosave file %1% because of an exception - %2%. Please save it "
                                        "manually."),
        m_displayName, exception.what());
  } catch (...) {
    message = formatText(
        StringTable::getLocalizedString("QvDataModel", "AutoSaveUnknownExceptionMessageText",
                                        "Failed to autosave file %1% because of an unknown exception. Please save it "
                                        "manually."),
        m_displayName);
  }
  m_status.addError(message);
  logAndDisplayMessage(
      StringTable::getLocalizedString("QvDataModel", "AutoSaveExceptionTitleStr", "autosave exception error"), message);
}

void Backup::prepare(const std::vector<Document*>& documentsToLend, bool isStoppable) {
  AppLogMgr::appLog(AppLogMgr::eTrace,
                    formatText(L"Started %3%Autosave for: %1%. Document Type is: %2%", m_displayName,
                               m_pDocument->documentType()->name(), m_chain.isForced ? L"forced " : L""));
  AutoSaveGate::lend(m_pDocument, {documentsToLend.begin(), documentsToLend.end()}, isStoppable);
  m_bReading = true;
  // Another thread may have taken a document just before the loan.
  for (const Document* const document : documentsToLend)
    if (Occupation::isHandedOver(document)) AutoSaveController::addAutoSaveCancelled(m_status);
  const DocumentImpl::Busy busy(m_pDocument->impl());
  guarded([&] {
    AutoSaveEvent started({}, m_pDocument, /*uploadToCloud*/ true, Event::eNone);
    started.immediateFiringOnNonUIThread(true);
    AutoSaveEventSource::get()->fireAutoSaveStartedInBackground(&started);
    makeContext(documentsToLend);
  });
  guarded([this] {
    m_entry = recoveryEntryOf(m_pDocument, m_pContext->path());
    m_epoch = m_pDocument->impl()->backupMarks().beginBackup();
    if (!m_place.subFolder.empty()) m_chain.topLevel->impl()->backupMarks().demandBackup();
    DocumentMgr::get()->impl()->prepareBackup(*m_pContext, m_status);
  });
}

// Data that only the previous backup holds is written anew when that backup can't be used.
void Backup::makeContext(const std::vector<Document*>& sortedBelow) {
  m_place = m_controller.m_pOwnCopies->beginBackup(m_pDocument, m_chain.topLevel, sortedBelow);
  m_pContext = std::make_shared<AutoSaveContext>(m_pDocument, m_place.name, m_place.subFolder, m_status);
  m_controller.m_pOwnCopies->backupGoesTo(m_pContext->path());
  m_pContext->forced(m_chain.isForced);
  if (m_place.previous.empty() || hasLinksOfItsOwn(m_place.previous, m_pDocument)) return;
  Status ignored;
  m_pPrevious = ZipPackage::open(m_place.previous, ignored);
  m_pContext->previousBackup(m_pPrevious);
}

void Backup::read() {
  if (!m_bReading) return;
  guarded([this] { DocumentMgr::get()->impl()->readBackup(*m_pContext, m_status); });
  m_pDocument->impl()->backupMarks().readingEnded(isCancelled());
  m_bHandedOver = Occupation::isHandedOver(m_pDocument);
  endReading();
}

// The package is taken after a cancel too, so that the waiting UI thread does not have to free it.
void Backup::endReading() {
  if (!std::exchange(m_bReading, false)) return;
  if (m_pContext) m_writePackage = m_pContext->takePackageWriter();
  AutoSaveGate::endReading([context = std::move(m_pContext)]() mutable { context.reset(); });
}

// The announcement of a forced backup is flushed, since its caller relies on it even when the machine crashes.
void Backup::announce(bool hasUnsavedChanges) {
  AutoSavedFileInfo entry = m_entry;
  entry.hasUnsavedChanges(hasUnsavedChanges);
  if (m_place.context) entry.contextFolderName(m_place.context->name());
  m_bAnnounced = RecoveryFolder::announceCopy(entry, /*flush*/ m_chain.isForced);
}

// Until the new copy is written, its announcement stands for the copy that it replaces. That copy may hold changes that
// were undone since, so it is announced as changed.
bool Backup::write() {
  const std::wstring& path = m_entry.autoSavedFile();
  guarded([&] {
    const bool isAnnounced = m_place.subFolder.empty(), hasUnsavedChanges = m_entry.hasUnsavedChanges();
    const bool replacesOther = !m_place.name.empty();
    if (isAnnounced) announce(hasUnsavedChanges || replacesOther);
    m_writePackage(m_status);
    if (m_status.isError()) return;
    if (isAnnounced && !hasUnsavedChanges && replacesOther) announce(hasUnsavedChanges);
    boost::system::error_code error;
    const bool hasMetaFile =
        !m_documentPath.empty() && boost::filesystem::exists(m_documentPath + metaFileEnding, error);
    if (!m_place.subFolder.empty() && hasMetaFile) copyMetaFile(m_documentPath, path, m_status);
  });
  if (m_status.isError() && !path.empty() && m_controller.m_pOwnCopies->isBackupWithdrawn()) {
    m_status = Status();  // this is no failure: a save or a close may have deleted the folder during the write
    AutoSaveController::addAutoSaveCancelled(m_status);
  }
  if (m_status.isError() && m_place.name.empty() && !path.empty()) RecoveryFolder::deleteCopy(path);
  guarded([&] {
    if (!m_controller.m_pOwnCopies->finishBackup(m_place, m_entry)) AutoSaveController::addAutoSaveCancelled(m_status);
  });
  m_place.context.reset();  // otherwise the folder stays locked, and who has waited for the backup couldn't delete it
  if (m_status.isError() || !m_closeDelay.documentCloseDelayed()) return false;
  m_pDocument->impl()->backupMarks().finishBackup(m_epoch);
  m_controller.removeAutoSaveFailingDoc(m_pDocument);
  m_controller.savedFileAdded(m_pDocument, path);
  if (m_place.isFirst && m_place.subFolder.empty())
    m_superseded = m_controller.m_pAvailableCopies->replaceableBy(m_entry);
  return true;
}

bool Backup::isCancelled() const { return m_status.isError() && AutoSaveWorkflowTracker::isCancel(m_status); }

void Backup::deleteSuperseded() {
  if (!m_superseded.empty() && !m_controller.m_pOwnCopies->document(m_superseded))
    m_controller.deleteARecoveryFile(m_superseded);
}

void Backup::report() {
  if (!m_closeDelay.documentCloseDelayed()) return;  // the document has closed without waiting any longer
  if (m_status.isError() && !isCancelled()) {
    AppLogMgr::appLog(AppLogMgr::eFailure, formatText(L"Failed to backup file %1% to crash-recovery folder\n%2%",
                                                      m_entry.autoSavedFile(), m_status.toString()));
    Analytics::Report failure(L"Auto-Save Backup Failed");
    failure.category = L"Debug";
    Analytics::trackEvent(failure, true);
  }
  m_event.status(m_status);
  runLogged("A receiver of a backup's end", [this] {
    AutoSaveEventSource::get()->fireAutoSaveAnalytics(&m_event);
    if (!m_status.isError()) AutoSaveEventSource::get()->fireDocumentAutoSavedInBackground(&m_event);
  });
  AppLogMgr::appLog(AppLogMgr::eTrace, m_status.isError()
                                           ? formatText(L"Problem autosaving document: %1%, status: %2%", m_displayName,
                                                        m_status.toString())
                                           : formatText(L"Finished autosaving document: %1%", m_displayName));
}
}
