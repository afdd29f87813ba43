#include "DataModel/MultiThread/DocumentSaver.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Writing/DocumentSaveContext.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/MultiThread/SegmentSaver.h"
#include "DataModel/Utility/DocumentSavability.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Parallel.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/Delivery.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Objects/Operations.h"
#include "Platform/Streams/Files.h"

#include <algorithm>
#include <boost/filesystem/path.hpp>
#include <list>

namespace Qv {
namespace {
// Runs one document's part of a step. An exception of a receiver or adapter must not keep the other documents from
// theirs.
template <class Step>
void runStep(Status& status, Step step) {
  catchInto(status, L"Got an unknown exception when saving document.", step);
}

// The documents that a save has left out, with the texts that tell the user about them.
using Left = std::vector<std::pair<const Document*, std::wstring>>;
constexpr const wchar_t* anotherThread = L"another thread works on it.";

std::wstring leftText(const Document* document, const std::wstring& reason) {
  return formatText(L"%1% was not saved: %2%", document->displayName(), reason);
}

std::wstring reasonOf(const Document* document, UnsavableReason reason) {
  // These two reasons come from a "save as latest", and have no text elsewhere.
  if (reason == UnsavableReason::eDirtyReference) return L"it is referenced and has changes of its own.";
  if (reason == UnsavableReason::eChildDirtyReference) return L"a document that it references has changes.";
  // A document that is edited in the context of an assembly can be saved only together with the assembly.
  const Document* const context = document->contextDocumentForRWOpen();
  const bool isForContext = reason == UnsavableReason::eReadOnly && context && context->isReadOnly();
  return (isForContext ? context->displayName() + L": " : L"") + Utility::toStringUnsavableReason(reason);
}

// When a context ends, a saved copy is moved beside its original. If that folder can't be written, the work stays in
// the copy.
bool isSavedOnlyInCopy(const Document* document) {
  return document->openedForReferenceinXA() &&
         !isWritableFolder(boost::filesystem::path(LinkUtility::originalPathOf(document)).parent_path());
}

// Whether an undo has brought back a document that had stepped aside, since its file was opened anew, and somebody has
// changed it.
bool isEditedAside(const Document* document) {
  const bool isSharedCopy = document->openedForReference() && !document->openedForReferenceinXA();
  return document->impl()->use().hasSteppedAside() && !isSharedCopy && document->isDirty(/*askAdapters*/ false);
}

// The documents that a save of the root would have to write now.
Left whatNeedsASave(const Document* root, bool asLatest) {
  if (Occupation::isWithOtherThread(root)) return {{root, Occupation::refusal(Occupation::eSave, root)}};
  Left left;
  Utility::SaveReasons unsavable;
  for (const Document* const document : Utility::getSavableDocuments(root, unsavable, asLatest))
    left.emplace_back(document, formatText(L"%1% has changes that were not saved.", document->displayName()));
  for (const auto& [document, reason] : unsavable)
    left.emplace_back(document, leftText(document, reasonOf(document, reason)));
  if (!asLatest && root->isReadOnlyRefdDoc() && root->isDirty(/*askAdapters*/ true))
    left.emplace_back(root, Occupation::refusal(Occupation::eSave, root));
  return left;
}
}

bool DocumentSaver::save(Document* root, bool asLatest, Status& status, std::shared_ptr<NWReqInfo> reqInfo) {
  const DocumentImpl::Busy busy(root->impl());
  DocumentSaver saver({root}, /*inBackground*/ false, asLatest);
  saver.save(status, std::move(reqInfo));
  if (!saver.isSaved()) root->impl()->notifySaveFailed(status);
  return saver.isSaved();
}

DocumentSaver::DocumentSaver(const std::vector<Document*>& rootDocs, bool inBackground, bool saveAsLatest)
    : m_rootDocs(rootDocs), m_bSaveAs(false), m_bSaveAsLatest(saveAsLatest), m_bInBackground(inBackground) {
  makeSaveContexts();
}

void DocumentSaver::saveAs(Document* root, const std::wstring& path, Status& status) {
  const DocumentImpl::Writing writing(root->impl());
  DocumentSaver saver({root}, {path}, /*inBackground*/ false);
  saver.save(status, nullptr);
  if (!saver.isSaved()) root->impl()->notifySaveFailed(status);
}

DocumentSaver::DocumentSaver(const std::vector<Document*>& rootDocs, const std::vector<std::wstring>& docPaths,
                             bool inBackground)
    : m_rootDocs(rootDocs), m_bSaveAs(true), m_bSaveAsLatest(false), m_bInBackground(inBackground) {
  const AutoSaveDisabler noAutoSave(nullptr);
  bool areValid = QV_CHECK(rootDocs.size() == docPaths.size());
  for (std::size_t i = 0; areValid && i < rootDocs.size(); ++i) areValid = moveTo(rootDocs[i], docPaths[i]);
  if (!areValid) {
    m_unsavable.addError(StringTable::getLocalizedString(
        "QvDataModel", "DocumentSaver::save", "Document save aborted. Paths provided were probably invalid"));
    return;
  }
  makeSaveContexts();
}

bool DocumentSaver::canMoveTo(const Document* document, const std::wstring& path) {
  if (path.empty()) return false;
  const std::wstring refusal = Occupation::refusalToWrite(Occupation::eSaveAs, document, path);
  if (!refusal.empty()) m_unsavable.addError(refusal);
  return refusal.empty() && DocumentMgr::get()->impl()->makeRoomAt(path, document);
}

// An unchanged asset that can't be loaded is copied as it is stored, so that a "save as" can rescue a damaged file.
bool DocumentSaver::moveTo(Document* document, const std::wstring& path) {
  if (!canMoveTo(document, path)) return false;
  std::vector<std::pair<Asset*, boost::uuids::uuid>> unchanged;
  document->impl()->noteOverwrittenFile();
  document->impl()->forEachAsset([&](Asset* asset) {
    if (asset->isAddInMissing() || asset->impl()->isLost()) return;
    Status loading;
    runStep(loading, [&] { asset->fullyInitializeIfNeeded(loading); });
    if (!loading.isError() || asset->segmentsLoaded() || asset->isDirty(/*askAdapter*/ true)) return;
    unchanged.emplace_back(asset, asset->revisionGuid());
    m_unsavable.addWarning(formatText(L"The asset %1% could not be loaded and was saved as it is stored. %2%",
                                      asset->name(), loading.toString()));
  });
  // A receiver of the events of that loading may have given the path to another document.
  if (!canMoveTo(document, path)) return false;
  if (document->isOnDisk() && !LinkUtility::isReferencedFilePath(path)) document->impl()->ceaseToBeCopy();
  const Irrevocable irrevocable;  // the document needs both the new path and the new identifier
  document->impl()->path(path, /*dirtying*/ true);
  document->markDirty(/*newVersion*/ true);
  document->onDisk(false);
  document->identifier(UuidGenerator::generateRandomUuid(), /*updateRegistry*/ true);
  for (const auto& [asset, revision] : unchanged) {
    if (!DocumentMgr::get()->impl()->isAssetInMemory(asset)) continue;
    asset->clearChange();
    asset->revisionGuid(revision);
  }
  return true;
}

void DocumentSaver::makeSaveContexts() {
  _collectSavableDocuments();
  m_statuses.resize(m_documents.size());
  for (std::size_t i = 0; i < m_documents.size(); ++i) {
    const bool isRoot = std::ranges::find(m_rootDocs, m_documents[i]) != m_rootDocs.end();
    m_saveContexts[i]->isSaveAs(m_bSaveAs && isRoot);  // referenced documents are saved in place
    m_saveContexts[i]->saveWithReference(m_documents.size() > m_rootDocs.size());
  }
}

DocumentSaver::~DocumentSaver() = default;

// A document that several roots reference is written once. From now on, another thread that wants to take the document
// has to wait.
void DocumentSaver::add(Document* document, bool isRoot) {
  if (document->openedForReference() && document->path().empty()) return;
  if (std::ranges::find(m_documents, document) != m_documents.end()) return;
  auto context = std::make_unique<DocumentSaveContext>(document);
  if (!isRoot && Occupation::isWithOtherThread(document)) return;
  m_documents.push_back(document);
  m_saveContexts.push_back(std::move(context));
}

namespace {
// Looks at the files again, since somebody may have made them writable meanwhile.
std::vector<Document*> savableDocuments(const Document* root, Utility::SaveReasons& unsavable, bool asLatest) {
  std::vector<Document*> savable = Utility::getSavableDocuments(root, unsavable, asLatest);
  if (unsavable.empty()) return savable;
  for (const auto& [refused, reason] : unsavable)
    for (const Document* document = refused; document; document = document->contextDocumentForRWOpen())
      document->impl()->updateReadOnlyFlag();
  return Utility::getSavableDocuments(root, unsavable, asLatest);
}
}

// A root that can't be saved is left out, and the others are saved: an application may ask for all open documents.
void DocumentSaver::_collectSavableDocuments() {
  for (Document* const root : m_rootDocs) {
    if (Occupation::isWithOtherThread(root)) continue;
    Utility::SaveReasons unsavable;
    const std::vector<Document*> savable = savableDocuments(root, unsavable, m_bSaveAsLatest);
    const auto isForFiles = [](const Utility::SaveReasons::value_type& refused) {
      return refused.second == UnsavableReason::eReadOnly || refused.second == UnsavableReason::eChildReadOnly;
    };
    const auto refused = std::ranges::find(unsavable, root, &Utility::SaveReasons::value_type::first);
    const bool isRefused = refused != unsavable.end();
    if (isRefused && !isForFiles(*refused)) continue;  // writable files would change nothing
    for (const auto& one : unsavable)
      if (isForFiles(one)) addProtected(one.first);
    if (isRefused && (refused->second != UnsavableReason::eReadOnly || !root->isReadOnlyOnDisk())) continue;
    for (Document* const document : savable) add(document, /*isRoot*/ document == root);
    if (isRefused) add(root, /*isRoot*/ true);  // the application may make its file writable
    checkNewOnesOfOtherThreads(root);
  }
}

// Adds the read-only files of the document and of its context documents, since it can be saved only together with
// these.
void DocumentSaver::addProtected(const Document* document) {
  for (auto* file = const_cast<Document*>(document); file; file = file->contextDocumentForRWOpen())
    if (file->isReadOnlyOnDisk()) m_protected.insert(file);
}

// Reports new documents that other threads have. Their changes can't be read now, and they have no file yet that the
// root could reference.
void DocumentSaver::checkNewOnesOfOtherThreads(const Document* root) {
  for (const Document* const document : AssetDependencyMgr::get().refdDocumentsAll(root))
    if (document != root && !document->isOnDisk() && Occupation::isWithOtherThread(document))
      m_unsavable.addError(leftText(document, anotherThread));
}

void DocumentSaver::save(Status& status, std::shared_ptr<NWReqInfo> reqInfo) {
  const AutoSaveDisabler noAutoSave(nullptr);
  QV_CHECK(OS::platformIsUIThread());
  if (reqInfo) reqInfo->isSaveAsLatest(m_bSaveAsLatest);
  for (const auto& context : m_saveContexts)  // checked first, so that the application isn't asked in vain
    if (const std::wstring refusal = context->refusal(); !refusal.empty()) m_unsavable.addError(refusal);
  status += m_unsavable;
  if (m_unsavable.isError() || !_notifyDocMgmtHandlers(status)) return;
  for (std::size_t i = 0; i < m_documents.size(); ++i)
    if (m_documents[i]->impl()->leaveEndedContext()) m_saveContexts[i]->sparesWorkOfOthers(true);
  const Utility::LocaleSwitchToClassic classicLocale;
  QV_CHECK(!m_bSaved);
  if (!preSave(status, reqInfo) || !write(status) || !tellWhatIsLeft(status)) return;
  for (std::size_t i = 0; i < m_documents.size(); ++i) {
    Status ended;
    runStep(ended, [&] { m_documents[i]->impl()->postSave(ended, m_saveContexts[i].get(), reqInfo, m_bInBackground); });
    status += ended;
  }
  m_bSaved = true;
}

// The application's decisions. While it is asked, it may change anything.

bool DocumentSaver::_notifyDocMgmtHandlers(Status& status) {
  if (!isWritable(status)) return false;
  const IDocMgmtHandler::Documents documents(m_documents.begin(), m_documents.end());
  return IDocMgmtHandler::notifySavingFirstTime(documents) != IDocMgmtHandler::eCancel && isReady(status);
}

// Whether all files are writable. If not, the application is asked to make them writable.
bool DocumentSaver::isWritable(Status& status) {
  IDocMgmtHandler::Documents documents = m_protected;
  documents.insert(m_documents.begin(), m_documents.end());
  // Keeps the application from closing these documents, some of which have no save context.
  std::list<DocumentImpl::Busy> busy;
  for (const Document* const document : m_rootDocs) busy.emplace_back(document->impl());
  for (const Document* const document : m_protected) busy.emplace_back(document->impl());
  const auto isAnyReadOnly = [](const auto& files) {
    for (Document* const document : files)
      if (document->isOnDisk()) document->updateReadOnlyFlag();
    return std::ranges::any_of(files,
                               [](const Document* file) { return file->isOnDisk() && file->isReadOnlyOnDisk(); });
  };
  const auto refuse = [&status] {
    status.addWarning(StringTable::getLocalizedString("QvDataModel", "docSaveCanceledFileReadOnly",
                                                      "Document save was canceled. File was not writable."),
                      "docSaveCanceledFileReadOnly");
    return false;
  };
  for (int asked = 0; isAnyReadOnly(documents); ++asked) {
    const bool isToBeReplaced = isAnyReadOnly(m_documents);
    if (asked < 3 && IDocMgmtHandler::notifySavingReadOnlyFiles(documents) != IDocMgmtHandler::eCancel) continue;
    if (isToBeReplaced) return refuse();
    break;  // the other documents are saved, and the status names these
  }
  if (!m_protected.empty() && !collectAgain(status)) return false;
  return !isAnyReadOnly(m_documents) || refuse();
}

bool DocumentSaver::collectAgain(Status& status) {
  const auto former = std::exchange(m_saveContexts, {});  // the old contexts hold the documents until the new ones do
  m_documents.clear();
  m_unsavable.clear();
  makeSaveContexts();
  status += m_unsavable;
  return !m_unsavable.isError();
}

// Loads the marked assets completely, since an asset can only be written as a whole: a new manifest doesn't fit
// segments of an older version.
static void initializeDirtyAssets(const Document* document, Status& status) {
  document->impl()->forEachAsset([&](Asset* asset) {
    if (!asset->segmentsLoaded() && !asset->isAddInMissing() && !asset->impl()->isLost() &&
        (asset->isDirty(/*askAdapter*/ true) || asset->impl()->isPendingSave()))
      asset->fullyInitializeIfNeeded(status);
  });
  document->impl()->migrators().finish(status);
}

// Loads all that has to be written, and asks the application whether migrated files may be replaced. Only loaded data
// shows whether it was migrated. While the application is asked, it may change further documents, so this is repeated.
bool DocumentSaver::isReady(Status& status) {
  for (;;) {
    for (const Document* const document : m_documents) document->impl()->noteOverwrittenFile();
    Status loaded, failedBefore;
    for (const Document* const document : m_documents) initializeDirtyAssets(document, loaded);
    for (const Document* const document : m_documents)
      document->impl()->migrators().checkWriteAfterFailure(document->absolutePath(), failedBefore);
    status += loaded;
    const bool isError = loaded.isError() || failedBefore.isError();
    const std::size_t asked = m_toConvert.size();
    if (!isError && !mayConvert(status)) return false;
    if (isError || m_toConvert.size() == asked) {
      status += failedBefore;
      return !isError;
    }
  }
}

// Asks the application about the files of an older version that the save would convert for good, about each once.
bool DocumentSaver::mayConvert(Status& status) {
  IDocMgmtHandler::Documents migrated = migratedDocuments();
  std::erase_if(migrated, [this](Document* document) { return !m_toConvert.insert(document).second; });
  return IDocMgmtHandler::notifySavingMigratedFiles(migrated, status) != IDocMgmtHandler::eCancel;
}

std::set<Document*> DocumentSaver::migratedDocuments() const {
  std::set<Document*> migrated;
  for (std::size_t i = 0; i < m_documents.size(); ++i) {
    if (!m_documents[i]->isMigrated() || m_saveContexts[i]->isSaveAs()) continue;
    migrated.insert(m_documents[i]);
    AppLogMgr::appLog(AppLogMgr::eTrace, formatText(L"[Document Saver] Document(s) %1% has been migrated.",
                                                    m_documents[i]->displayName()));
  }
  return migrated;
}

// ---- The steps ----

bool DocumentSaver::preSave(Status& status, const std::shared_ptr<NWReqInfo>& reqInfo) {
  for (std::size_t i = 0; i < m_documents.size(); ++i) {
    runStep(m_statuses[i], [&] { m_documents[i]->impl()->preSave(m_statuses[i], m_saveContexts[i].get(), reqInfo); });
    if (m_statuses[i].isOk()) continue;
    const bool isSilent = m_statuses[i].matchingWarning(DocumentImpl::docSaveCancelKey()).first;
    if (!isSilent) status += m_statuses[i];
    cancelSave(i + 1, status);
    return false;
  }
  return true;
}

// Warnings alone don't fail the save.
bool DocumentSaver::write(Status& status) {
  const auto hasFailed = [this] { return std::ranges::any_of(m_statuses, &Status::isError); };
  tellReceivers();
  const bool isToBeWritten = !hasFailed() && mayConvert(status);  // a receiver may have loaded an old document
  if (isToBeWritten) writeDocuments();
  for (const Status& written : m_statuses) status += written;
  if (isToBeWritten && !hasFailed()) return true;
  cancelSave(m_documents.size(), status);
  return false;
}

// Completes what a receiver has loaded, renamed or changed.
static void makeReadyAgain(const Document* document, Status& status) {
  initializeDirtyAssets(document, status);
  Status migrated;
  document->impl()->migrators().checkWriteAfterFailure(document->absolutePath(), migrated);
  if (migrated.isError()) status += migrated;  // the user knows the warnings already
}

// Fires assetSaving for the assets in `untold` that the save will write, and removes them there. Returns whether there
// was one.
static bool tellOfAssets(const Document* document, std::set<const Asset*>& untold) {
  const OperationContextSetter operation(OperationContext::eDocumentSaving, L"Receivers are told", document);
  const std::size_t before = untold.size();
  for (Asset* const asset : document->impl()->collectAllAssets()) {
    if (!untold.contains(asset) || !AssetUtil::isValidAsset(asset, /*inUseOnly*/ true)) continue;
    if (!asset->segmentsLoaded() || asset->isAddInMissing() || asset->impl()->isLost()) continue;
    if (!SegmentSaver::isToBeSaved(asset)) continue;
    untold.erase(asset);
    asset->impl()->preSave();
  }
  return untold.size() != before;
}

// Calls the receivers of assetSaving for all documents before the threads begin, since receivers may load, open and
// change data that several documents need. An asset that only a receiver has changed gets its event too, so this is
// repeated until there is no such asset. New assets that receivers make get no event: otherwise, a receiver that makes
// one each time would never end.
void DocumentSaver::tellReceivers() {
  std::set<const Asset*> untold;
  for (const Document* const document : m_documents)
    for (const Asset* const asset : document->impl()->collectAllAssets()) untold.insert(asset);
  bool isAnyTold;
  do {
    isAnyTold = false;
    for (std::size_t i = 0; i < m_documents.size(); ++i) {
      Status& status = m_statuses[i];
      runStep(status, [&] {
        makeReadyAgain(m_documents[i], status);
        if (!status.isError() && tellOfAssets(m_documents[i], untold)) isAnyTold = true;
      });
      if (!status.isError()) continue;
      AppLogMgr::appLogEx(AppLogMgr::eFailure, L"Document save failed: " + status.toString(), "Qv::DocumentSaver");
      return;
    }
  } while (isAnyTold);
}

// When a receiver saves during a backup, this thread does all the work: other threads would wait for the end of the
// backup, which waits for them.
void DocumentSaver::writeDocuments() {
  const bool isParallel = MultiThreadOptionGroup::multiThread() && !AutoSaveGate::isBackupThread() &&
                          std::none_of(m_documents.begin(), m_documents.end(),
                                       [](const Document* document) { return document->needsManualAutoSave(); });
  if (isParallel) {
    parallelFor(IndexRange(0, m_documents.size()), "_DocumentSaver", [this](const IndexRange& range) {
      for (std::size_t i = range.begin(); i != range.end(); ++i) writeOne(i);
    });
  } else {
    for (std::size_t i = 0; i < m_documents.size() && (i == 0 || !m_statuses[i - 1].isError()); ++i) writeOne(i);
  }
}

void DocumentSaver::writeOne(std::size_t index) {
  QV_CHECK(m_saveContexts[index]->statusOk());
  runStep(m_statuses[index], [&] { m_documents[index]->impl()->save(m_statuses[index], m_saveContexts[index].get()); });
}

// Adds to the status what was left out, whatever the reason. This happens once, when all files are written. False when
// nothing could be written of what the caller has asked for.
bool DocumentSaver::tellWhatIsLeft(Status& status) const {
  const bool isAnyWritten = !m_documents.empty();
  bool isLeft = false;
  for (const Document* const document : m_documents)
    if (isSavedOnlyInCopy(document))
      status.addWarning(formatText(L"%1% was saved only as %2%: the folder of the original can't be written.",
                                   document->displayName(), document->path()));
  std::set<const Document*> known(m_documents.begin(), m_documents.end());
  for (const Document* const root : m_rootDocs) {
    if (!DocumentMgr::get()->isValid(root, /*acceptOpening*/ true)) continue;  // a receiver has closed the document
    for (const auto& [document, text] : whatNeedsASave(root, m_bSaveAsLatest)) {
      if (!known.insert(document).second) continue;
      status.add(isAnyWritten ? StatusCode::makeWarning(text) : StatusCode::makeError(text));
      isLeft = true;
    }
    for (const Document* const document : AssetDependencyMgr::get().refdDocumentsAll(root)) {
      if (Occupation::isWithOtherThread(document) && known.insert(document).second)
        status.addWarning(leftText(document, anotherThread));  // nobody can tell whether it has changes
      else if (isEditedAside(document) && known.insert(document).second)
        status.addWarning(Occupation::refusal(Occupation::eSave, document));
    }
  }
  return isAnyWritten || !isLeft;
}

void DocumentSaver::cancelSave(std::size_t documents, Status& status) {
  for (std::size_t i = 0; i < documents; ++i) {
    Status restored;
    runStep(restored, [&] { m_documents[i]->impl()->cancelSave(restored, m_statuses[i], m_saveContexts[i].get()); });
    status += restored;
  }
}
}
