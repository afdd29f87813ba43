// Closes a document, after waiting for everything that delays the close.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"
#include "DataModel/Links/Impl/LinkIndex.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/TextCommandsContext.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "DataModel/Utility/ArchiveFolder.h"
#include "DataModel/entity/EntityEvents.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/Operations.h"

#include <chrono>
#include <thread>

namespace Qv {
namespace {
constexpr std::chrono::milliseconds closeDelayPause{5}, longestCloseDelay{22000};
}

bool DocumentImpl::addCloseDelay() {
  ScopedLock lock(m_lockWord, ScopedLock::eWriter);
  if (m_bDocumentClosing) return false;
  ++m_nActiveUses;
  return true;
}

void DocumentImpl::removeCloseDelay() {
  ScopedLock lock(m_lockWord, ScopedLock::eWriter);
  --m_nActiveUses;
}

DocumentImpl::Writing::Writing(DocumentImpl* document) : Busy(document) { document->m_pOwnership->startReading(); }

DocumentImpl::Writing::~Writing() { m_pDocument->m_pOwnership->endReading(); }

bool DocumentImpl::closeAlone() {
  AutoSaveGate::pass(nullptr);
  if (!startClosing()) return false;
  const Irrevocable irrevocable;
  const AutoSaveDisabler noAutoSave(m_pDocument);
  AutoSaveController::get()->documentCloses(m_pDocument);
  waitForCloseDelays();      // other threads may still use the document
  OwnedDocuments connected;  // when entities of this document are destroyed, entities in these documents change
  // The threads for which the close has waited may have locked the document.
  if (!connected.waitFor(m_pOwnership) || isLocked()) return m_bDocumentClosing = false;
  stopTransacting();
  startClosingOperation();
  // The files stay, since the saved document still uses them.
  DocumentStreamer::clearPendingFileDeletions(m_pDocument);
  leaveContexts();
  DocumentMgr::get()->impl()->remove(m_pDocument);
  if (m_pDocumentType) fireClosed();  // from here on, the receivers can open the file again
  LinkIndex::forget(m_pDocument);
  m_pArchiveFolder.reset();
  return finalClose();
}

// The destructor of the document ends this operation.
void DocumentImpl::startClosingOperation() {
  m_bDocumentClosing = true;
  m_operation.emplace(OperationContext::eDocumentClosing,
                      StringTable::getLocalizedString("QvDataModel", "lclzDocumentClosing", "Document is closing..."),
                      m_pDocument,
                      StringTable::getLocalizedString("QvDataModel", "lclzDocumentClosed", "Document has closed ..."));
}

void DocumentImpl::endOperation(bool failed) {
  if (m_operation) m_operation->finishedNormally(!failed);
  m_operation.reset();
}

void DocumentImpl::fireClosed() const {
  DocumentEvent event(m_pDocument, Event::eBefore);
  event.immediateFiringOnNonUIThread(true);
  DocumentEventSource::get()->fireDocumentClosed(&event);
}

// From now on the folder contains the user's work, or files that it references. So it is kept.
void DocumentImpl::leaveArchive() {
  m_flags.openedFromArchive = false;
  if (const std::shared_ptr<ArchiveFolder> folder = std::exchange(m_pArchiveFolder, nullptr)) folder->keep();
}

bool DocumentImpl::startClosing() {
  if (!Occupation::permits(Occupation::eClose, m_pDocument) || !QV_CHECK(!m_bDocumentClosing) || isLocked())
    return false;
  const ScopedLock lock(m_lockWord, ScopedLock::eWriter);  // from now on nobody can delay the close
  return m_bDocumentClosing = true;
}

// When it returns true, the document closes with the release of its last lock.
bool DocumentImpl::isLocked() {
  if (!m_use.holdBackClose()) return false;
  if (m_use.isShown())
    QV_ALERT(
        formatText(L"Document %1% is locked, and cannot be closed. Lock count: %2%", displayName(), m_use.lockCount()));
  return true;
}

// Counts pauses instead of measuring the time. While the process is stopped, the clock goes on, but the threads that
// use the document don't.
void DocumentImpl::waitForCloseDelays() {
  const auto inUse = [this] {
    ScopedLock lock(m_lockWord, ScopedLock::eReader);
    return m_nActiveUses != 0;
  };
  for (int pauses = 0; inUse(); ++pauses) {
    if (!QV_CHECK(pauses < longestCloseDelay / closeDelayPause)) return;
    std::this_thread::sleep_for(closeDelayPause);
  }
}

bool DocumentImpl::finalClose() {
  leaveContexts();  // needed when the open of the document has failed
  TextCommandsContext::get()->unregisterPointer(m_nSessionWideID);
  stopTransacting();
  const bool closed = closeAssets();
  m_use.releaseHeldDocuments();
  if (!closed) {
    leaked();
    return false;
  }
  // This happens only when the application ends. Its assets are not closed then, and need their document.
  if (!collectAllAssets().empty()) {
    stayInMemory(/*failed*/ false);
    return true;
  }
  Document* const document = m_pDocument;  // `delete document` destroys this object too
  delete document;
  DocumentMgr::get()->impl()->leaveEndedContexts({});
  return true;
}

// An asset holds locks on the assets that it references, so it is closed before them. Apart from that, deleted and
// undone assets are closed first.
bool DocumentImpl::closeAssets() {
  bool closed = true;
  std::vector<Asset*> assets = collectAllAssets();
  assets.insert(assets.begin(), m_detachedAssets.begin(), m_detachedAssets.end());
  const DocumentMgrImpl* const mgr = DocumentMgr::get()->impl();
  for (Asset* const asset : mgr->leakedAssets())  // includes assets that have leaked at an earlier close
    if (asset->document() == m_pDocument) assets.push_back(asset);
  for (Asset* const asset : AssetUtil::sortedForClose(std::move(assets)))
    // A receiver of one asset's events may have closed another asset.
    if (mgr->isAssetInMemory(asset) || std::ranges::count(mgr->leakedAssets(), asset) != 0) closed &= asset->close();
  return closed;
}

void DocumentImpl::stayInMemory(bool failed) {
  AutoSaveController::get()->documentIsGone(m_pDocument);
  m_bDocumentClosing = false;
  endOperation(failed);
}

// Somebody still holds entities of the document. So it stays in memory, but isn't registered any more.
void DocumentImpl::leaked() {
  DocumentMgr::get()->impl()->addLeakedDocument(m_pDocument);
  stayInMemory(/*failed*/ true);
  DocumentEvent event(m_pDocument, Event::eAfter);
  event.immediateFiringOnNonUIThread(true);
  DocumentEventSource::get()->fireDocumentLeaked(&event);
}
}
