// How an asset leaves its document: closed, erased, or set aside so that an undo can bring it back.
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/AssetMigrators.h"
#include "DataModel/Asset/Impl/ClosedAssets.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Blob/ImageSerializer.h"
#include "DataModel/Blob/Impl/BlobHistory.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentLocker.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Package/AssetManifest.h"
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"
#include "DataModel/Migration/Impl/Unrecorded.h"
#include "DataModel/Refs/LockedStrongRef.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/SegmentEvents.h"
#include "DataModel/Segment/TextCommandsContext.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "DataModel/Transactions/SuppressTransactions.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactor/Impl/RunningReplays.h"
#include "DataModel/Utility/DataModelUuidGenerator.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/Transcripts.h"
#include "Platform/Events/Delivery.h"
#include "Platform/Objects/Operations.h"

#include <optional>
#include <set>

namespace Qv {
namespace {
bool isApplicationEnding() {
  return OperationContext::isOperationActive(OperationContext::eApplicationClosing) ||
         (TranscriptMgr::replaying() && TranscriptMgr::applicationClosing());
}

// Whether the folder has parts that are in no file yet: after a failed save, which may have written only some of the
// parts, and in a copy that was never saved.
bool isAheadOfFile(const ZipFolder& folder) {
  return std::ranges::any_of(folder.partsThatEndWith({}), [](const ZipPart* part) {
    return !DocumentStreamer::mayLack(ToHString(part->getName())) && !part->content().file;
  });
}

void addActiveAssetError(Status& status, const char* key, const char* text, const std::wstring& name) {
  status.addError(formatText(StringTable::getLocalizedString("QvDataModel", key, std::string(text)), name));
}
}

std::wstring AssetImpl::lockedText() const {
  return formatText(L"Asset %1% in Document %2% is locked, and cannot be closed. Lock count: %3%", m_name,
                    m_pDocument->displayName(), m_nLockCount.load());
}

// Why the asset can't be closed or erased now; empty when it can.
std::wstring AssetImpl::closeRefusal() const {
  return m_nLockCount != 0 ? lockedText() : Occupation::refusal(Occupation::eCloseAsset, m_pAsset);
}

bool AssetImpl::outlivesClose() const {
  const ZipFolder* const folder = m_pDocument->isClosing() || m_pDetachedFolder ? nullptr : packageAssetFolder();
  return folder && (DocumentStreamer::hasManifest(folder, /*binary*/ true) ||
                    DocumentStreamer::hasManifest(folder, /*binary*/ false));
}

// Whether the asset can be closed and opened again without loss. The package keeps the asset's folder as it was last
// saved. The next open finds the folder by the name in its manifest, so a renamed asset gets that name back here.
bool AssetImpl::canStayAsStored() {
  ZipFolder* const folder = packageAssetFolder();
  const wchar_t* const reason =
      m_pDocument->impl()->migrators().needsAllAssets() ? L"%1% can't be closed before its converted document is saved."
      : DocumentStreamer::isLost(*folder) ? L"%1% can't be closed before a save: others have written over its file."
      : isAheadOfFile(*folder) ? L"%1% can't be closed before a save: no file has yet what was written of it."
                               : nullptr;
  if (reason) {
    QV_ALERT(formatText(reason, m_name));
    return false;
  }
  const std::optional<AssetManifest> stored = AssetManifest::storedIn(*folder);
  Status status;
  if (!stored || stored->name == m_name || rename(status, stored->name)) return true;
  QV_ALERT(status.toString());
  return false;
}

// The close begins by telling the application, while everything still exists. Then it deletes the history, which refers
// to segments, the migrators, which hold entities, and the segments. The references to other assets come last: they
// keep other documents open, whose entities may be needed until all entities here are released.
bool AssetImpl::close() {
  AutoSaveGate::pass(nullptr);
  if (m_bClosing) return false;
  if (const std::wstring refusal = closeRefusal(); !refusal.empty()) {
    QV_ALERT(refusal);
    return false;
  }
  if (isApplicationEnding()) {
    clearAssetRefs();
    return true;
  }
  const bool isKept = outlivesClose();
  if (isKept && !canStayAsStored()) return false;
  if (!isKept && !m_pDocument->isClosing()) detachFolder();  // a failed save may have made a folder
  OwnedDocuments kept;
  if (const TransactionMgr* const history = m_pDocument->transactionMgr()) kept.add(history);
  m_bClosing = true;
  const DocumentImpl::LosingAsset losing(m_pDocument->impl());
  const Irrevocable irrevocable;
  if (isKept) m_pDocument->impl()->closedAssets().add(m_pAsset);
  if (m_bInitialized && isListed()) {
    AssetEvent event(m_pAsset, Event::eAfter);
    AssetEventSource::get()->fireAssetClosing(&event);
  }
  CloneManager::forgetAsset(m_pAsset);
  leaveHistory();  // the receivers' changes are forgotten too
  TextCommandsContext::get()->unregisterPointer(m_sessionWideID);
  if (m_pAdapter) catchAndAlert([this] { m_pAdapter->releaseSpecialSerializers(); });
  m_pMigrators->drop();
  {
    // No abort or undo may move the document's entity back into this asset.
    std::optional<SuppressTransactions> unrecorded;
    if (!SuppressTransactions::isSuppressed(m_pDocument)) unrecorded.emplace(m_pDocument);
    resetDocTransactorEntityIfHere();
    if (const auto& entity = m_pDocument->impl()->docTransactorEntity(); entity && entity->asset() == m_pAsset)
      m_pDocument->impl()->docTransactorEntity({});  // no other asset could take the entity
  }

  // An entity may remove a reference to another document before it releases the entities there. So these documents stay
  // open until all entities have been released.
  std::set<Document*> parts;
  for (const XAssetRef* const ref : m_refdAssets)
    if (ref->target() && ref->target()->document() != m_pDocument) parts.insert(ref->target()->document());
  const DocumentLocker held(L"Close of an asset", parts);
  const bool closed = closeSegments();
  clearAssetRefs();
  QV_CHECK(!AssetDependencyMgr::get().hasDependencies(m_pAsset));
  DocumentMgrImpl* const mgr = DocumentMgr::get()->impl();
  if (closed) {
    Asset* const asset = m_pAsset;  // `delete asset` destroys this object too, and m_pAsset with it
    delete asset;
    return true;
  }
  m_pDocument->impl()->removeAsset(m_pAsset);
  m_pDocument->impl()->forgetDetachedAsset(m_pAsset);
  mgr->removeAsset(m_pAsset);
  mgr->addLeakedAsset(m_pAsset);
  m_bClosing = false;
  m_state = EState::eLeaked;
  return false;
}

// A close ends the document's history. But an open transaction must still be able to abort, and the older ones can be
// undone only after it. So then the history stays, and only the changes of this asset are forgotten.
void AssetImpl::leaveHistory() {
  TransactionMgr* const mgr = m_pDocument->transactionMgr();
  if (!mgr) return;
  if (mgr->hasActiveTransaction())
    mgr->handleAssetDelete(m_pAsset);
  else
    mgr->trimUndo();
  mgr->trimRedo();
}

// The document's own entity moves to another asset, if there is one.
void AssetImpl::resetDocTransactorEntityIfHere() {
  const auto entity = m_pDocument->impl()->docTransactorEntity();
  if (!entity || entity->asset() != m_pAsset) return;
  const TransactionMgr* const mgr = m_pDocument->transactionMgr();
  if (!mgr || !mgr->isDoingUndoRedoOrAbort()) m_pDocument->impl()->resetDocTransactorEntity();
}

// Segments that the asset's type doesn't list come first, the newest before the others.
std::vector<Segment*> AssetImpl::segmentsToClose() const {
  const std::vector<Segment*> ordered = segmentsInOrder();
  std::vector<Segment*> segments;
  for (auto segment = m_segments.rbegin(); segment != m_segments.rend(); ++segment)
    if (std::find(ordered.begin(), ordered.end(), *segment) == ordered.end()) segments.push_back(*segment);
  segments.insert(segments.end(), ordered.begin(), ordered.end());
  return segments;
}

void AssetImpl::fireClosing(const std::vector<Segment*>& segments) const {
  for (Segment* const segment : segments) {
    if (!contains(segment)) continue;  // a receiver of a segment's event may close another segment
    SegmentEvent event(segment, Event::eBefore);
    event.immediateFiringOnNonUIThread(true);
    SegmentEventSource::get()->fireSegmentClosing(&event);
  }
}

void AssetImpl::discardSegmentsFrom(unsigned index) {
  if (index >= m_segments.size()) return;
  std::vector<Segment*> segments(m_segments.begin() + index, m_segments.end());
  const Unrecorded unrecorded = m_pMigrators->unrecorded();
  fireClosing(segments);
  std::erase_if(segments, [this](const Segment* segment) { return !contains(segment); });
  SegmentImpl::releaseEntities(segments);
  for (Segment* const segment : segments) segment->impl()->discard();
}

// Segments may refer to each other. So all are announced first, then all release their entities, and only then do they
// close.
bool AssetImpl::closeSegments() {
  if (SegmentEventSource::get()->hasSubscriptions()) fireClosing(segmentsToClose());
  LockedStrongRefBase::releaseLeftEntities(m_pAsset);
  DataModelTransactor::RunningReplays::letGoOf(m_pAsset);
  const std::vector<Segment*> segments = segmentsToClose();
  SegmentImpl::releaseEntities(segments);
  bool closed = true;
  for (Segment* const segment : segments) closed &= segment->close();
  return closed;
}

// The asset can't be deleted while a closed asset references it. Nobody could remove that reference.
bool AssetImpl::isNeededByClosedAsset(Status& status) const {
  const std::wstring user = m_pDocument->impl()->closedAssets().nameOfUser(m_pAsset);
  if (!user.empty())
    status.addError(formatText(L"%1% cannot be deleted: the asset %2%, which is closed, references it.", m_name, user));
  return !user.empty();
}

void AssetImpl::erase(Status& status) {
  AutoSaveGate::pass(nullptr);
  if (m_pDocument->activeAsset() == m_pAsset)
    return addActiveAssetError(status, "CannotDeleteActiveAsset", "The active asset %1% cannot be erased!", m_name);
  if (m_bClosing) return status.addError(formatText(L"%1% cannot be erased, because it is closing.", m_name));
  if (const std::wstring refusal = closeRefusal(); !refusal.empty()) return status.addError(refusal);
  if (isNeededByClosedAsset(status)) return;
  makeVisible();
  if (belongsToDocument()) detachFolder();
  m_pDocument->impl()->noteLastingChange();
  if (TransactionMgr* const mgr = m_pDocument->transactionMgr()) mgr->handleAssetDelete(m_pAsset);
  close();
}

// ---- Set aside for the transactions ----

void AssetImpl::unlinkFromDocument() {
  DocumentImpl* const document = m_pDocument->impl();
  document->detachAsset(m_pAsset);
  if (m_bHidden) {
    Asset* const parent = m_pParentAsset;
    if (parent) {
      parent->impl()->_removeHiddenChild(m_pAsset);
      parent->impl()->m_formerChildAssets.insert(m_pAsset);
    }
    m_bHidden = true;  // the asset will be hidden again when it comes back
    m_pParentAsset = parent;
  }
  if (!document->hasAssetNamed(m_name)) detachFolder();  // else the folder belongs to the asset of that name
}

void AssetImpl::startLeaving() {
  if (!QV_CHECK(belongsToDocument())) return;
  m_pDocument->impl()->assetNames().remove(m_name);
  detachFolder();
  m_state = EState::eLeaving;
}

void AssetImpl::detachFolder() {
  if (m_pDetachedFolder) return;
  m_pDetachedFolder = packageAssetFolder();
  if (m_pDetachedFolder)
    QV_CHECK(m_pDocument->impl()->zipPackage()->getRoot()->removeFolder(m_pDetachedFolder, /*deleteIt*/ false));
}

static void detachParts(ZipFolder& folder) {
  for (unsigned i = 0; i < folder.folders(); ++i) detachParts(*folder.folder(i));
  for (unsigned i = 0; i < folder.parts(); ++i)
    if (const ZipContent content = folder.part(i)->content(); content.file)
      folder.createPart(folder.part(i)->getName(), content.detached());
}

void AssetImpl::leaveReplacedFile() {
  m_pBlobHistory->keepNamedFiles();
  if (m_pDetachedFolder) detachParts(*m_pDetachedFolder);
}

void AssetImpl::relinkToDocument() {
  AutoSaveGate::pass(nullptr);
  DocumentImpl* const document = m_pDocument->impl();
  if (m_bHidden && m_pParentAsset) m_pParentAsset->impl()->_addHiddenChild(m_pAsset);
  document->forgetDetachedAsset(m_pAsset);
  m_state = EState::ePresent;
  const std::wstring name = document->uniqueAssetName(m_name);  // another asset may have taken the name
  const bool isRenamed = name != m_name;
  m_name = name;
  document->addAsset(m_pAsset, m_bHidden);
  noteUnmarkedChange();  // the last backup may lack this asset
  if (isRenamed) m_pAsset->markDirty(/*newRevision*/ true);
  if (m_pDetachedFolder) {
    m_pDetachedFolder->setName(folderName());  // the folder's name changes if this was the active asset
    QV_CHECK(document->zipPackage()->getRoot()->addFolder(m_pDetachedFolder));
    m_pDetachedFolder = nullptr;
  }
  ImageSerializer::findImagesAgain(m_pAsset);
}

void AssetImpl::markForDelete(Status& status) {
  AutoSaveGate::pass(nullptr);
  QV_CHECK(OS::platformIsUIThread());
  QV_CHECK(!isMarkedForDelete(), "!m_bMarkedForDelete");
  if (m_pDocument->activeAsset() == m_pAsset)
    return addActiveAssetError(status, "CannotMarkActiveAssetAsDeleted",
                               "The active asset %1% cannot be marked for delete!", m_name);
  if (const std::wstring refusal = Occupation::refusal(Occupation::eSetAside, m_pAsset); !refusal.empty())
    return status.addError(refusal);
  if (isNeededByClosedAsset(status)) return;
  resetDocTransactorEntityIfHere();
  setAside(EState::eDeleted);
}

void AssetImpl::deleteAgain() { setAside(EState::eDeleted); }

bool AssetImpl::setUndone() {
  if (!isListed()) {
    QV_ALERT("Cannot undo an Asset that has been marked as undone or deleted");
    return false;
  }
  setAside(EState::eUndone);
  return true;
}

void AssetImpl::setAborted() {
  unlinkFromDocument();
  m_state = EState::eUndone;
}

void AssetImpl::setAside(EState state) {
  AutoSaveGate::pass(nullptr);
  fireDeleting(Event::eBefore);
  const Irrevocable irrevocable;
  if (m_pDocument->activeAsset() == m_pAsset) activateAnother();
  if (isListed()) unlinkFromDocument();
  m_state = state;
  fireDeleting(Event::eAfter);
}

void AssetImpl::activateAnother() {
  const auto& assets = m_pDocument->impl()->assets();
  const auto next = std::find_if(assets.begin(), assets.end(), [&](const Asset* asset) {
    return asset != m_pAsset && asset->impl()->belongsToDocument();
  });
  if (!QV_CHECK(next != assets.end())) return;
  AssetEvent event(*next, Event::eAfter);
  m_pDocument->activeAsset(*next);
  AssetEventSource::get()->fireAssetActivated(&event);
}

void AssetImpl::fireDeleting(Event::ETiming timing) {
  if (!m_bInitialized) return;
  AssetEvent event(m_pAsset, timing);
  AssetEventSource::get()->fireAssetDeleting(&event);
}

void AssetImpl::clearMarkedForDelete() {
  QV_CHECK(isMarkedForDelete());
  relinkToDocument();
  if (!m_bInitialized) return;
  AssetEvent event(m_pAsset, Event::eAfter);
  AssetEventSource::get()->fireAssetHalfOpened(&event);
}

void AssetImpl::clearUndone() {
  relinkToDocument();
  if (!m_bInitialized) return;
  AssetEventSource::get()->queueRedone({m_pAsset, Event::eAfter});
}
}
