#include "DataModel/AutoSave/Impl/AutoSaveSweep.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveEvents.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/DocumentWalk.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "DataModel/Utility/DocumentReferences.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Text.h"

#include <algorithm>

namespace Qv {
namespace {
constexpr const wchar_t* disabledMessage =
    L"Next document selected for autosave is %1%, can not be autosaved as its disabled";

void traceChoice(const wchar_t* text, const Document* document) {
  AppLogMgr::appLogEx(AppLogMgr::eTrace, formatText(text, document->displayName()),
                      "Qv::AutoSaveController::nextDocumentToAutoSave");
}

bool isOpen(const Document* document) { return DocumentMgr::get()->isValid(document, /*acceptOpening*/ false); }

// While `kept` lives, no other thread takes the document, so it can be looked at. False when another thread has it.
bool keep(const Document* document, OwnedDocuments& kept) {
  const TransactionMgr* const history = document->transactionMgr();
  return !history || kept.add(history);
}

bool canBeLent(const Document* document) { return Occupation::refusal(Occupation::eLend, document).empty(); }

// Entities refer along auxiliary links too, which linkedDocuments() leaves out.
std::vector<Document*> referencedDocuments(const Document* document) {
  std::vector<Document*> documents = linkedDocuments(document);
  for (const Asset* const asset : document->impl()->collectAllAssets())
    for (unsigned i = 0; i < asset->refdAssets(); ++i)
      if (const Asset* const target = asset->refdAsset(i)) documents.push_back(target->document());
  return documents;
}

// A copy with half-converted data would be taken for a current one.
bool isHalfConverted(const Document* document) {
  return document->impl()->migrators().isUnfinished() || document->impl()->migrators().failure().isError();
}

// The document and all that it references; empty while somebody is at work on one of them.
std::vector<Document*> documentsToLend(Document* document, bool forced) {
  OwnedDocuments kept;
  if (!keep(document, kept) || !canBeLent(document) || (!forced && document->impl()->ownership()->isInTransaction()))
    return {};
  bool areMine = true;
  std::vector<Document*> documents = walkDocuments(document, [&](const Document* one) {
    areMine = areMine && keep(one, kept);
    return areMine ? referencedDocuments(one) : std::vector<Document*>();
  });
  if (!areMine || !std::ranges::all_of(documents, canBeLent)) documents.clear();
  return documents;
}

bool hasChangesInContext(Document* context) {
  std::vector<Document*> below;
  Utility::getTopologicallySortedChildren(context, below);
  return std::any_of(below.begin(), below.end(), [&](const Document* document) {
    return document->contextDocumentForRWOpen() == context && document->needsAutoSave() &&
           !document->needsManualAutoSave();
  });
}

void askForManualSave(Document* document) {
  traceChoice(L"Document selected for autosave: %1%", document);
  AutoSaveEvent event(document->path(), document, /*uploadToCloud*/ false, Event::eAfter);
  AutoSaveEventSource::get()->fireDocumentNeedsSaving(&event);
}
}

AutoSaveSweep::AutoSaveSweep(AutoSaveController& controller, AutoSaveTask& task, PostponedDocuments& postponed)
    : m_controller(controller),
      m_task(task),
      m_postponed(postponed),
      m_bSecondLook(false),
      m_bListAgain(true),
      m_failed(postponed.takeAll()) {}

AutoSaveSweep::AutoSaveSweep(AutoSaveController& controller, AutoSaveTask& task, PostponedDocuments& postponed,
                             const std::vector<Document*>& secondLookAt)
    : m_controller(controller),
      m_task(task),
      m_postponed(postponed),
      m_bSecondLook(true),
      m_candidates(secondLookAt.begin(), secondLookAt.end()),
      m_bListAgain(false) {}

AutoSaveSweep::Turn AutoSaveSweep::nextDocumentToAutoSave() {
  for (;;) {
    reportFailures();
    Turn turn;
    if (const AutoSaveTask::Chain chain = m_task.chain()) {
      turn = continueChain(chain, /*hasPermission*/ false);
    } else if (!m_candidates.empty()) {
      Document* const candidate = m_candidates.front();
      m_candidates.pop_front();
      turn = consider(candidate);
    } else if (std::exchange(m_bListAgain, false)) {
      listCandidates();
    } else {
      return {};
    }
    if (turn.document) return turn;
  }
}

Document* AutoSaveSweep::topLevelOf(Document* document) {
  Document* const context = document->contextDocumentForRWOpen();
  if (!context) return document;
  std::vector<Document*> below;
  Utility::getTopologicallySortedChildren(context, below);
  return std::ranges::count(below, document) == 0 ? document : context;
}

// First come documents without a copy, then those with one, the newest first, then those whose backups have failed, the
// one with the fewest failures first. A document in a context is backed up with the context's document, even when that
// is unchanged. If nothing in the context references the document, it comes last, on its own.
void AutoSaveSweep::listCandidates() {
  std::vector<Document*> withCopy, alone;
  std::multimap<unsigned, Document*> failing;
  std::unordered_set<const Document*> listed;
  const auto mayBeListed = [&](Document* document) {
    if (Occupation::isHandedOver(document)) {
      postpone(document, /*isHandedOver*/ true);
      return false;
    }
    return !m_passedOver.contains(document) && !document->isReadOnlyRefdDoc() && listed.insert(document).second;
  };
  for (Document* const changed : DocumentMgr::get()->dirtyForAutosaveDocuments()) {
    Document* const context = Occupation::isHandedOver(changed) ? nullptr : changed->contextDocumentForRWOpen();
    if (context && mayBeListed(changed)) alone.push_back(changed);
    Document* const document = context ? context : changed;
    if (!mayBeListed(document)) continue;
    if (const unsigned failures = m_controller.failures(document))
      failing.emplace(failures, document);
    else if (m_controller.getAutoSavedFile(document).empty())
      m_candidates.push_back(document);
    else
      withCopy.push_back(document);
  }
  m_candidates.insert(m_candidates.end(), withCopy.rbegin(), withCopy.rend());
  for (const auto& [failures, document] : failing) m_candidates.push_back(document);
  m_candidates.insert(m_candidates.end(), alone.begin(), alone.end());
}

// Documents below the context need no turn of their own, but each would have to walk through all others there to find
// that out.
void AutoSaveSweep::forgetCandidatesIn(Document* context) {
  std::vector<Document*> below;
  Utility::getTopologicallySortedChildren(context, below);
  std::erase_if(below, [&](const Document* document) {
    return Occupation::isHandedOver(document) || document->contextDocumentForRWOpen() != context;
  });
  const std::unordered_set<const Document*> forgotten(below.begin(), below.end());
  std::erase_if(m_candidates, [&](const Document* candidate) { return forgotten.contains(candidate); });
}

AutoSaveSweep::Turn AutoSaveSweep::consider(Document* candidate) {
  if (!isOpen(candidate)) return {};
  if (Occupation::isHandedOver(candidate)) {
    postpone(candidate, /*isHandedOver*/ true);
    return {};
  }
  if (!candidate->needsAutoSave() && !hasChangesInContext(candidate)) return {};
  if (Document* const topLevel = topLevelOf(candidate); topLevel != candidate) {
    forgetCandidatesIn(topLevel);
    return consider(topLevel);
  }
  if (!m_passedOver.insert(candidate).second) return {};
  if (candidate->isReadOnlyRefdDoc() || candidate->impl()->flags().openedFromArchive || !candidate->documentType())
    return {};
  if (!AutoSaveController::hasAutoSavePermission(candidate) || !m_controller.isAutoSaveAllowedFor(candidate)) {
    traceChoice(disabledMessage, candidate);
    postpone(candidate);
    return {};
  }
  if (candidate->needsManualAutoSave()) {
    askForManualSave(candidate);
    return {};
  }
  const AutoSaveTask::Chain chain = m_task.beginChain(candidate, /*forced*/ false);
  return chain ? continueChain(chain, /*hasPermission*/ true) : Turn{};
}

// An unchanged document of the context needs a copy too: the links to the changed ones below it lead through it.
bool AutoSaveSweep::isBackedUpWith(const Document* topLevel, const Document* dependent) const {
  if (dependent->isReadOnlyRefdDoc()) return false;
  return dependent->needsAutoSave() ||
         (dependent->contextDocumentForRWOpen() == topLevel && m_controller.getAutoSavedFile(dependent).empty());
}

std::deque<Document*> AutoSaveSweep::sortedDirtyChildren(Document* topLevel) const {
  std::vector<Document*> below;
  Utility::getTopologicallySortedChildren(topLevel, below);
  std::deque<Document*> children;
  for (Document* const child : below)
    if (child != topLevel && isBackedUpWith(topLevel, child)) children.push_back(child);
  return children;
}

// An empty result means that the chain has ended, or goes on without one of its dependents.
AutoSaveSweep::Turn AutoSaveSweep::continueChain(const AutoSaveTask::Chain& chain, bool hasPermission) {
  Document* const topLevel = chain->topLevel;
  const auto giveUp = [&](bool isInUse) {
    m_task.endChain(chain, /*succeeded*/ false);
    if (!chain->isForced) m_failed.push_back(topLevel);
    if (!chain->isForced && isInUse) postpone(topLevel, Occupation::isHandedOver(topLevel));
    return Turn{};
  };
  if (!isOpen(topLevel)) return giveUp(/*isInUse*/ false);
  if (Occupation::isHandedOver(topLevel)) return giveUp(/*isInUse*/ true);
  if (m_controller.isGlobalCommandRunning(topLevel)) {
    traceChoice(L"Global command is running for document: %1%,  Autosave can not happen for this document", topLevel);
    return giveUp(/*isInUse*/ true);
  }
  if (!chain->dependents) {
    chain->dependents = sortedDirtyChildren(topLevel);
    if (chain->dependents->empty() && !topLevel->needsAutoSave())
      traceChoice(
          L"Top level documents and its dependent are not dirty for autosave but still doing autosave on top level "
          L"document %1%",
          topLevel);
    // While the top-level document is in use, the copies of its dependents could not be completed. So it is postponed,
    // and most dependents are backed up at turns of their own.
    const bool isInUse =
        !chain->isForced && !chain->dependents->empty() && documentsToLend(topLevel, /*forced*/ false).empty();
    if (isInUse) return giveUp(/*isInUse*/ true);
  }

  Document* document = topLevel;
  if (!chain->dependents->empty()) {
    document = chain->dependents->front();
    chain->dependents->pop_front();
    if (!isOpen(document) || !isBackedUpWith(topLevel, document)) return {};
  } else if (!chain->isForced && !(m_controller.isAutoSaveAllowedFor(topLevel) &&
                                   (hasPermission || AutoSaveController::hasAutoSavePermission(topLevel)))) {
    traceChoice(disabledMessage, topLevel);
    return giveUp(/*isInUse*/ true);
  }
  std::vector<Document*> documents = documentsToLend(document, chain->isForced);
  if (documents.empty()) return giveUp(/*isInUse*/ true);
  if (isHalfConverted(document) || !document->documentType()) return giveUp(/*isInUse*/ false);
  if (document->needsManualAutoSave() && !chain->isForced) {
    askForManualSave(document);
    return document == topLevel ? giveUp(/*isInUse*/ false) : Turn{};
  }
  traceChoice(
      L"Next document selected for autosave is %1%, Selection happened based on top level document selected earlier",
      document);
  return {document, chain, std::move(documents)};
}

void AutoSaveSweep::finished(Document* document, bool succeeded) {
  if (succeeded) {
    m_backedUp.insert(document);
    m_passedOver.erase(document);
    m_bListAgain = !m_bSecondLook;
  } else {
    m_passedOver.insert(document);
    m_backedUp.erase(document);
    m_failed.push_back(document);
  }
}

// No warning is given for a document that the user went on editing right after its backup, nor for one whose backup the
// application has refused. A postponed document gets a warning only when the next sweep begins before its second look.
void AutoSaveSweep::reportFailures() {
  for (Document* const document : std::exchange(m_failed, {}))
    if (!m_bSecondLook && !m_backedUp.contains(document) && !m_postponed.contains(document) && isOpen(document) &&
        !Occupation::isHandedOver(document) && document->needsAutoSave() &&
        AutoSaveController::hasAutoSavePermission(document))
      m_controller.noteAutoSaveFailing(document);
}
}
