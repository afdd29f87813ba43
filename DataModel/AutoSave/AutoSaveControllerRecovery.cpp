// Turns the copies that a killed process has left into documents again.
#include "DataModel/Asset/Asset.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/Impl/AvailableCopies.h"
#include "DataModel/AutoSave/Impl/OwnCopies.h"
#include "DataModel/AutoSave/Impl/RecoveryPlan.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/Package/ClosedFileEditor.h"
#include "DataModel/Document/Impl/Writing/DocumentSaveContext.h"
#include "DataModel/Document/TopLevelDocumentBeingOpened.h"
#include "DataModel/Links/LinkUtility.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"

#include <boost/algorithm/string/erase.hpp>
#include <boost/filesystem/path.hpp>

namespace Qv {
namespace {
// While an InRecovery object lives, the scan for other copies pauses, and links find the documents that have been
// recovered so far.
class InRecovery {
public:
  explicit InRecovery(AutoSaveController& controller)
      : m_controller(controller), m_bWas(controller.inFileRecoveryProcess()) {
    controller.inFileRecoveryProcess(true);
  }
  ~InRecovery() { m_controller.inFileRecoveryProcess(m_bWas); }
  InRecovery(const InRecovery&) = delete;
  InRecovery& operator=(const InRecovery&) = delete;

private:
  AutoSaveController& m_controller;
  const bool m_bWas;
};

// Gives the document its name through a path, and then takes the path away. So the document's name will follow the
// paths that it gets later.
void becomeUnsaved(Document* document, const AutoSavedFileInfo& record) {
  const std::wstring name = boost::erase_all_copy(record.fileName(), L" (~recovered)");
  if (!name.empty()) document->path((boost::filesystem::path(record.autoSavedFile()).parent_path() / name).wstring());
  document->clearPath();
}

// A file in a context folder is opened as the copy of its original, since its links are relative to the original.
Document* openSaved(const std::wstring& path, Status& status) {
  DocumentMgr* const mgr = DocumentMgr::get();
  if (LinkUtility::getContextFolderFilePath(path).empty()) return mgr->open(path, status, nullptr);
  bool isOpen = false;
  Document* const document = mgr->impl()->openForReference({path, LinkUtility::originalOfCopy(path)}, status, isOpen);
  if (!document || isOpen) return document;
  const TopLevelDocumentBeingOpened topLevel(document);
  document->impl()->postOpen();
  return document;
}

// A free path for a recovered document whose own path is taken. A document that was edited in a context gets a path in
// a context folder, since such a path tells its original. It keeps that until settle(). No context has so high a
// number, so none mistakes the document for its own.
std::wstring freePlaceBeside(const std::wstring& path) {
  if (LinkUtility::getContextFolderFilePath(path).empty()) return DocumentSaveContext::pathForOtherVersion(path);
  const boost::filesystem::path copy(path), contexts = copy.parent_path().parent_path();
  for (int number = 1'000'000;; ++number) {
    const std::wstring place = (contexts / std::to_wstring(number) / copy.filename()).generic_wstring();
    if (!DocumentMgr::get()->document(place)) return place;
  }
}

// A save that was killed in its last steps has replaced the files of some documents, but has not deleted their copies.
// Then the file is opened instead of the copy: it holds all that the copy holds, and the changes after that. If the
// user has already opened the file, that document keeps its unsaved changes and its backup, and the copy is opened
// beside it.
Document* openCopy(const AutoSavedFileInfo& record, Status& status) {
  const std::wstring& copy = record.autoSavedFile();
  std::wstring newer = RecoveryPlan::supersedingFile(record);
  if (!newer.empty() && DocumentMgr::get()->document(newer)) newer.clear();
  Document* const document = newer.empty() ? DocumentMgr::get()->open(copy, status, nullptr) : openSaved(newer, status);
  if (!document) return nullptr;
  if (Asset* const asset = document->activeAsset()) {
    Status loading;
    asset->fullyInitializeIfNeeded(loading);
    if (loading.isError() && !document->impl()->migrators().failure().isError()) {
      status.addWarning(loading.toString());
      // The error may come from a referenced document. On this second try, that document may stay incomplete.
      asset->fullyInitializeIfNeeded(status);
    } else {
      status += loading;
    }
  }
  if (status.isError()) {
    if (newer.empty()) document->close();
    return nullptr;
  }
  document->impl()->isRecoveredFile(true);
  AutoSaveController::get()->autoSavedFileOpened(document, copy);  // from now on a save or close deletes the copy
  const std::wstring& source = newer.empty() ? record.oriSourceFile() : newer;
  if (source.empty()) {
    becomeUnsaved(document, record);
  } else if (!document->path(source)) {
    document->path(freePlaceBeside(source));
  }
  // An application may tell by the path whether a design is a member of a configured one. During the open it could only
  // see the path of the copy.
  catchAndAlert([&] {
    if (!source.empty() && DocumentMetaDataMgr::get()->isConfigMember(source)) document->setIsConfigMember(true);
  });
  return document;
}

// Whether a copy of an unchanged part isn't needed, because the part's file is open: the user has opened it, or another
// copy of the file has been recovered before.
bool isOpenOtherwise(const RecoveryPlan::Copy& copy) {
  const bool isPart = copy.mainCopy != copy.record.autoSavedFile();
  return isPart && RecoveryPlan::isAsItsFile(copy.record) && DocumentMgr::get()->document(copy.record.oriSourceFile());
}

// Whether the document's new file lacks work that was saved before. When a document that was edited in a context is
// recovered, it gets a new copy of its original there. The former copy may have held more.
bool lacksSavedWork(const Document* document) {
  if (!document->openedForReferenceinXA()) return false;
  ClosedFileEditor file(document->absolutePath());
  const DocumentManifest* const manifest = file.anyManifest();
  const std::vector<boost::uuids::uuid>& versions = document->previouslySavedVersions();
  return manifest && (versions.empty() || versions.back() != manifest->lastVersion());
}

// Called when all documents are recovered. If a document was edited in a context that has not come back, it becomes a
// document of its own. An unchanged document becomes clean again: it had a copy only because others reference each
// other through it. Warnings tell of files that have changed meanwhile, and of unsaved documents that the caller of the
// recovery hasn't wanted and won't get.
void settle(Document* document, const AutoSavedFileInfo& record, bool isWanted, Status& status) {
  if (!DocumentMgr::get()->isValid(document, /*acceptOpening*/ false)) return;
  const bool hasLeftContext = document->impl()->leaveEndedContext();
  if (!record.hasUnsavedChanges() && LinkUtility::fileExists(document->absolutePath()) && !lacksSavedWork(document))
    document->clearChange(/*newVersion*/ false);
  const std::wstring& source = record.oriSourceFile();
  const Document* const atSource = source.empty() ? nullptr : DocumentMgr::get()->document(source);
  if (atSource && atSource != document)
    status.addWarning(
        formatText(L"%1% is open already. What was recovered of it has no file yet: a save writes it to %2%.",
                   atSource->originalPath(), document->path()));
  else if (const std::wstring original = LinkUtility::originalPathOf(document);
           document->isDirty(/*askAdapters*/ false) && DocumentSaveContext::hasWorkOfOthers(original, document))
    status.addWarning(formatText(
        L"%1% has changed since the state that was recovered, which lacks any change made there.", original));
  else if (hasLeftContext && !isWanted && document->isDirty(/*askAdapters*/ false))
    status.addWarning(formatText(
        L"%1% was edited in an assembly. What was recovered of it is not saved yet: a save writes it to %2%.",
        record.fileName(), document->path()));
}
}

RecoveryPlan& AutoSaveController::recoveryPlan() {
  const unsigned reading = m_pAvailableCopies->readings();
  if (m_pPlan && m_nPlannedReading == reading) return *m_pPlan;
  std::vector<AutoSavedFileInfo> available = m_pAvailableCopies->all(/*excludeOwn*/ false);
  std::erase_if(available, [this](const auto& one) { return m_pOwnCopies->document(one.autoSavedFile()) != nullptr; });
  m_pPlan = std::make_unique<RecoveryPlan>(available);
  m_nPlannedReading = reading;
  return *m_pPlan;
}

Document* AutoSaveController::recover(const AutoSavedFileInfo& record, Status& status) {
  const std::wstring& wanted = record.autoSavedFile();
  if (Document* const open = m_pOwnCopies->document(wanted)) {
    // The document may have been recovered without a window, because another document references it.
    open->impl()->use().enterWindow();
    return open;
  }
  if (!claim(wanted, status)) return nullptr;
  const InRecovery inRecovery(*this);
  const std::vector<RecoveryPlan::Copy> copies = recoveryPlan().take(record);
  std::map<std::wstring, bool> claimed{{wanted, true}};  // the keys are the paths of the main copies
  std::map<Document*, const AutoSavedFileInfo*> recovered;
  Document* result = nullptr;
  bool isAnyLeft = false;
  std::vector<std::wstring> unopened;
  for (const RecoveryPlan::Copy& copy : copies) {
    const auto [claim, isNew] = claimed.try_emplace(copy.mainCopy, false);
    if (isNew) claim->second = claimAutoSave(copy.mainCopy);
    const bool isWanted = copy.record.autoSavedFile() == wanted;
    // A copy may have come back before, for a document whose own copy could not be opened.
    if (!isWanted && (m_pOwnCopies->document(copy.record.autoSavedFile()) || isOpenOtherwise(copy))) continue;
    Status opening;
    Document* const document = claim->second ? openCopy(copy.record, opening) : nullptr;
    if (document) recovered[document] = &copy.record;
    isAnyLeft |= !document;
    if (!document && claim->second && copy.record.hasUnsavedChanges()) unopened.push_back(copy.record.autoSavedFile());
    if (isWanted) {
      status += opening;
      result = document;
      continue;
    }
    if (document) document->impl()->use().leaveWindow();
    if (!opening.isOk()) status.addWarning(formatText(L"%1%: %2%", copy.record.fileName(), opening.toString()));
  }
  // A copy that could not be opened may be asked for again.
  if (isAnyLeft) m_pPlan.reset();
  for (const std::wstring& path : unopened) m_pOwnCopies->keepUnopened(path);
  for (const auto& [document, record] : recovered) settle(document, *record, document == result, status);
  std::erase_if(recovered,
                [](const auto& one) { return !DocumentMgr::get()->isValid(one.first, /*acceptOpening*/ false); });
  // The copies of an assembly and its parts lead to each other. So when one document has got another path, all copies
  // are made anew.
  const auto hasMoved = [](const auto& one) { return one.first->path() != one.second->oriSourceFile(); };
  if (std::ranges::any_of(recovered, hasMoved))
    for (const auto& [document, record] : recovered) document->impl()->markNeedsAutoSave();
  return DocumentMgr::get()->isValid(result, /*acceptOpening*/ false) ? result : nullptr;
}
}
