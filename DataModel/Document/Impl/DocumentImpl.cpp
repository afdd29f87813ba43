/*
 * Keeps the identity and the change state of a document. The constructor gives it fresh ids and
 * registers it for the session, and the destructor takes it out of the places that know its
 * address. Changes of state go through markChange, which fires events around the change, renews
 * the change stamp and passes the mark on to waiting assets of other documents; only an update
 * from an older version sets the state directly. The questions about dirty, smudged and migrated
 * documents combine the document's own state with that of its assets.
 */
#include "DataModel/Document/Impl/DocumentImpl.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/ClosedAssets.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Blob/Impl/ExternalFiles.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/ICollaborationDataStore.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"
#include "DataModel/Document/TopLevelDocumentBeingOpened.h"
#include "DataModel/Document/TopLevelDocumentBeingReplaced.h"
#include "DataModel/Links/Impl/LinkIndex.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Offline/ROInspectors.h"
#include "DataModel/Segment/TextCommandsContext.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "DataModel/Utility/ArchiveFolder.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/ExportedDistributedDesignFile.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/Delivery.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Objects/Operations.h"

#include <boost/filesystem/path.hpp>

namespace Qv {
// A document with a path counts as being on disk; whether the file exists isn't checked here. The
// identifier and the version are random until their setters replace them.
DocumentImpl::DocumentImpl(Document* document, DocumentType* type, const std::wstring& path)
    : m_pDocument(document),
      m_pDocumentType(type),
      m_path(path),
      m_absolutePath(absolutePathOf(path)),
      m_identifier(UuidGenerator::generateRandomUuid()),
      m_currentVersion(UuidGenerator::generateRandomUuid()),
      m_bOnDisk(!path.empty()),
      m_nPersistedVersion(Document::latestPersistedVersion()),
      m_pClosedAssets(std::make_unique<ClosedAssets>(document)),
      m_pExternalFiles(std::make_unique<ExternalFiles>()),
      m_pMigrators(std::make_unique<DocumentMigrators>(document)),
      m_pOwnership(std::make_shared<Ownership>(document)) {
  if (path.empty()) {
    m_documentName = StringTable::getLocalizedString("QvDataModel", "lclzDefaultDocumentName", "Untitled");
    m_description = Document::defaultDescription;
  } else {
    // The name keeps its extension: C:/Work/Part.abc gives the name Part.abc and, if the caller
    // has passed no type, the document type for ".abc".
    const boost::filesystem::path file(path);
    m_documentName = file.filename().generic_wstring();
    if (!type) m_pDocumentType = DocumentMgr::get()->documentType(file.extension().generic_wstring());
  }
  if (ExportedDistributedDesignFile* const archive = ExportedDistributedDesignFile::get())
    m_pArchiveFolder = archive->folderOf(path);
  // Set before the next line, so that a folder found by inUseAt() doesn't count as opened from an
  // archive.
  m_flags.openedFromArchive = m_pArchiveFolder != nullptr;
  if (!m_pArchiveFolder) m_pArchiveFolder = ArchiveFolder::inUseAt(path);
  m_nSessionWideID = TextCommandsContext::get()->registerPointer(UniqueString::find("document", true), document);
  syncFromMetaData(path);
  createTransactionMgr();
}

DocumentImpl::~DocumentImpl() {
  stopTransacting();  // if its open has failed, the document is deleted without a close
  // These calls remove the document's address from objects that outlive it.
  AutoSaveController::get()->documentIsGone(m_pDocument);
  DocumentMgr::get()->impl()->removeLeakedDocument(m_pDocument);
  TopLevelDocumentBeingOpened::forget(m_pDocument);
  TopLevelDocumentBeingReplaced::forget(m_pDocument);
  m_bDocumentClosing = false;
  // Both are ended here, while the other members still exist. Otherwise they would go in the
  // reverse order of declaration, after the members declared below them.
  m_operation.reset();
  m_pMigrators.reset();
  LinkIndex::forget(m_pDocument);
  // The atomic pointer doesn't delete its target by itself. Null is fine here.
  delete m_pLinkMgr.load();
}

// If the lineage id is the text of the identifier, it changes too.
void DocumentImpl::identifier(const boost::uuids::uuid& identifier, bool updateRegistry) {
  AutoSaveGate::pass(m_pDocument);
  // Must be asked before m_identifier changes, since afterwards the old text would no longer
  // match. If identifier and lineage id are both A, a change to B makes both B; a lineage id X
  // stays X.
  const bool lineageFollows = lineageId() == fromUuid(m_identifier);
  m_identifier = identifier;
  if (updateRegistry) DocumentMgr::get()->impl()->fixDocumentByIdentifier(m_pDocument, identifier);
  if (lineageFollows) lineageId(fromUuid(identifier));
}

bool DocumentImpl::isBinary() const {
  // The package decides only if its form is settled, by a file on disk or by m_bKeepsForm.
  // Otherwise the option for new documents does.
  if (!m_pZipPackage || !(m_bOnDisk || m_bKeepsForm)) return PersistenceOptionGroup::binaryPersistence();
  return DocumentStreamer::packageHasBinaryManifest(m_pZipPackage.get());
}

std::wstring DocumentImpl::toString(bool trimmed) const {
  const auto shown = [&](const std::wstring& path) { return trimmed ? LinkUtility::trimmedPath(path) : path; };
  // This only raises an alert. The text is still made, with "unsaved" as the path.
  if (m_path.empty()) QV_CHECK(!m_bOnDisk);
  const std::wstring gated =
      m_pDocument->isGated() ? L"Yes " + ToIString(get(&Guarded::resolutionTime)) : std::wstring(L"No");
  // The seventeen values fill the placeholders by position, so a new one needs its number in the
  // text and the same place in the list. `trimmed` affects only the two paths.
  return formatText(
      L"Document Display Name: %1%, Path: %2%, Original Path: %3%, Guid: %4%, LineageId: %5%, Version URN: %6%, "
      L"Composition: %7%, Gated: %8%, ChangeType: %9%, Needs Autosave: %10%, Migrated: %11%, Locks: %12%, "
      L"ReadOnly:%13%, Reserved By: %14%, Opened for %15%, Open Context: %16%, Local VerNum: %17%",
      displayName(), m_path.empty() ? std::wstring(L"unsaved") : shown(m_path), shown(m_originalPath),
      fromUuid(m_identifier), lineageId(), url(), GDXUtility::getCompositionStr(get(&Guarded::composition)), gated,
      Utility::ChangeTypeToString(m_eChangeType), needsAutoSave(), isMigrated(), m_use.lockCount(), isReadOnly(),
      ICollaborationDataStore::get()->getUserLumivoIdForReservedLineage(ToHString(lineageUrl())),
      openedForEdit() ? L"edit" : L"read-only", m_contextFolderName,
      DocumentMetaDataMgr::get()->localFileVersion(m_path));
}

const boost::uuids::uuid& DocumentImpl::backupVersion() {
  if (m_backupVersion.is_nil()) m_backupVersion = UuidGenerator::generateRandomUuid();
  return m_backupVersion;
}

// ---- Change state ----

void DocumentImpl::markChange(EChangeType type, bool newVersion) {
  AutoSaveGate::pass(m_pDocument);
  const EChangeType before = m_eChangeType;
  // Dirty is the stronger state, so a smudge on top of it does nothing at all, not even a mark for
  // the auto-save.
  if (before == EChangeType::eDirty && type == EChangeType::eSmudge) return;
  // The receivers of the events below may run any code, and the document must not be closed under
  // this method.
  const Busy busy(this);
  const Irrevocable irrevocable;  // The change has been made already. Without the mark, no save would write it.
  if (type != EChangeType::eSmudge) renewChangeStamp();
  const std::uint64_t stamp = m_changeStamp;
  DocumentEventSource* const source = DocumentEventSource::get();
  // Asked once, so that a receiver that subscribes or leaves during the first event doesn't change
  // which of the later ones are fired.
  const bool told = source->hasSubscriptions();
  if (type != before) {
    if (newVersion) m_currentVersion = UuidGenerator::generateRandomUuid();
    if (told) {
      DocumentChangeEvent event(m_pDocument, before, Event::eBefore);
      source->fireDocumentChangeEvent(&event);
      // For example, the stamp is 7 when the event is fired and a receiver marks the document
      // dirty, which makes it 8. Going on would wipe out that newer change, so the request to be
      // clean is dropped.
      if (type == EChangeType::eClean && m_changeStamp != stamp) return;  // A receiver has changed the document again.
    }
  }
  markNeedsAutoSave();
  if (type == EChangeType::eDirty && told) {
    // Fired even if the document was dirty already. Despite eAfter, m_eChangeType still has its
    // old value here.
    DocumentChangeEvent event(m_pDocument, before, Event::eAfter);
    source->fireDocumentDirtyFlagChanging(&event);
  }
  if (type == EChangeType::eClean && before == EChangeType::eDirty) {
    m_backupMarks.unmark();
    for (Asset* const asset : collectAllAssets()) {
      // The document is marked clean without a save. So the next save still has to write the change.
      if (asset->changeType() != EChangeType::eClean) asset->impl()->pendingSave(true);
      asset->clearChange();
    }
  }
  m_eChangeType = type;
  // The kept answer may date from before the assets were cleaned, and isDirty() would go on saying
  // yes.
  m_hasDirtyAsset.forget();
  if (type != before && told) {
    DocumentChangeEvent event(m_pDocument, before, type, Event::eAfter);
    source->fireDocumentChangeEvent(&event);
  }
  // The flag spares most calls the lock. It is cleared before the set is emptied, so a user added
  // in between raises it again and isn't overlooked.
  if (type != EChangeType::eSmudge && m_bHasUsersToComplete.exchange(false)) markUsersToComplete();
}

void DocumentImpl::addUserToComplete(Asset* user) {
  const ScopedLock lock(m_lockWord, ScopedLock::eWriter);
  m_usersToComplete.insert(user);
  m_bHasUsersToComplete = true;
}

void DocumentImpl::markUsersToComplete() {
  ScopedLock lock(m_lockWord, ScopedLock::eWriter);
  // The set is taken out and the lock released before the loop, because addUserToComplete() takes
  // the same lock.
  const std::set<Asset*> users = std::exchange(m_usersToComplete, {});
  lock.release();
  for (Asset* const user : users) {
    // The pointer may belong to an asset that has been closed, so this check comes before any use
    // of it.
    if (!AssetUtil::isValidAsset(user, /*inUseOnly*/ true)) continue;
    // A document that another thread has taken can't be marked from here. Its asset goes back into
    // the set and waits for the next change.
    if (Occupation::isWithOtherThread(user->document()))
      addUserToComplete(user);
    else if (!user->isDirty(/*askAdapter*/ false))
      user->markDirty(/*newRevision*/ true);
  }
}

// Does nothing for a clean document, so no events are fired. `newVersion` matters only if the
// document is dirty: from a smudge it always gets a new version.
void DocumentImpl::clearChange(bool newVersion) {
  if (m_eChangeType == EChangeType::eDirty)
    markChange(EChangeType::eClean, newVersion);
  else if (m_eChangeType == EChangeType::eSmudge)
    markChange(EChangeType::eClean, /*newVersion*/ true);
}

void DocumentImpl::markUpdatedFromOlderVersion() {
  m_bUpdatedFromOlderVersion = true;
  m_eChangeType = EChangeType::eSmudge;
}

bool DocumentImpl::updatedFromOlderVersion() {
  // The question has a side effect: the first migrating asset it finds makes the document smudged.
  // From then on the answer is yes, even when that asset has finished, until
  // endUpdateFromOlderVersion() is called.
  if (m_bUpdatedFromOlderVersion) return true;
  const std::vector<Asset*> assets = collectAllAssets();
  if (std::any_of(assets.begin(), assets.end(), [](const Asset* asset) { return asset->isMigrating(); }))
    markUpdatedFromOlderVersion();
  return m_bUpdatedFromOlderVersion;
}

void DocumentImpl::endUpdateFromOlderVersion() {
  // Has to come before the flag is cleared, or the update would leave no trace. An earlier yes is
  // kept.
  m_bMigrated = m_bMigrated || m_bUpdatedFromOlderVersion;
  m_bUpdatedFromOlderVersion = false;
}

bool DocumentImpl::isDirty(bool askAdapters) const {
  return m_eChangeType == EChangeType::eDirty || hasDirtyAsset(askAdapters);
}

// A smudged document with a dirty asset counts as dirty, not as smudged.
bool DocumentImpl::isSmudge() const { return m_eChangeType == EChangeType::eSmudge && !isDirty(/*askAdapters*/ false); }

bool DocumentImpl::isMigrated() const {
  const auto migrated = [](Asset* asset) { return asset->impl()->isMigrated(); };
  // A yes is remembered, so it stays true when the migrated asset is closed, and the assets aren't
  // asked again. A no is worked out anew each time.
  m_bMigrated = m_bMigrated || std::any_of(m_assets.begin(), m_assets.end(), migrated) ||
                std::any_of(m_hiddenAssets.begin(), m_hiddenAssets.end(), migrated);
  return m_bMigrated;
}

bool DocumentImpl::needsAutoSave() const {
  // The mark itself isn't touched during a save or a close, so if the document stays open, the
  // answer is yes again unless the mark was cleared meanwhile.
  return m_backupMarks.isMarked() && !m_bDocumentClosing && !m_bDocumentSaving;
}

// ---- References ----

bool DocumentImpl::openedForReferenceinXA() const { return !LinkUtility::getContextFolderFilePath(m_path).empty(); }
}
