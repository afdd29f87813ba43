/*
 * Turns questions of document management into one decision by the registered handlers. A notify
 * function may answer by itself, in a test or when no given document is concerned. Otherwise it
 * calls ask(), which goes through the handlers until one cancels or proceeds, and returns a
 * fallback when none does. The handler list is shared and has no lock, so it belongs to the thread
 * that owns the documents.
 */
#include "DataModel/Document/DocMgmtHandlers.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/TopLevelDocumentBeingReplaced.h"
#include "DataModel/Utility/DocumentReferences.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/Transcripts.h"
#include "Platform/Commands/UnitTest.h"

#include <algorithm>
#include <list>

namespace Qv {
namespace {
bool isTesting() { return Test::TestMgr::inTestingContext(); }

template <class Fits>
IDocMgmtHandler::Documents select(const IDocMgmtHandler::Documents& documents, Fits fits) {
  IDocMgmtHandler::Documents selected;
  std::copy_if(documents.begin(), documents.end(), std::inserter(selected, selected.end()), fits);
  return selected;
}
}

// This also runs for a copy, which was never registered. Then there is nothing to erase.
IDocMgmtHandler::~IDocMgmtHandler() { _unregister(this); }

std::vector<IDocMgmtHandler*>& IDocMgmtHandler::_handlers() {
  // Created at first use and never freed, so handlers with static lifetime can still register at
  // program start and unregister at exit.
  static auto& handlers = *new std::vector<IDocMgmtHandler*>;
  return handlers;
}

void IDocMgmtHandler::_register(IDocMgmtHandler* handler) { _handlers().push_back(handler); }
void IDocMgmtHandler::_unregister(IDocMgmtHandler* handler) { std::erase(_handlers(), handler); }

// Asks the handlers until one decides, the newest first. A handler may register or be destroyed meanwhile.
template <class Question>
IDocMgmtHandler::EDocMgmtOpCode IDocMgmtHandler::ask(EDocMgmtOpCode otherwise, Question question, bool errorDecides) {
  // The loop runs over a copy, since a handler that registers or dies during a question changes
  // the list and would invalidate its iterators. A handler that registers meanwhile isn't asked
  // this time.
  const std::vector<IDocMgmtHandler*> handlers = _handlers();
  for (auto handler = handlers.rbegin(); handler != handlers.rend(); ++handler) {
    // A pointer that has left the list may belong to a destroyed handler, so it is looked up
    // before it is used.
    if (std::find(_handlers().begin(), _handlers().end(), *handler) == _handlers().end()) continue;
    const EDocMgmtOpCode answer = question(*handler);
    // An eError counts like eNotHandled unless errorDecides is set: the next older handler is
    // asked.
    if (answer == eCancel || answer == eProceed || (answer == eError && errorDecides)) return answer;
  }
  return otherwise;
}

IDocMgmtHandler::EDocMgmtOpCode IDocMgmtHandler::notifyAssetDirtyFirstTime(Asset* asset) {
  if (isTesting()) return eProceed;
  return ask(eCancel, [&](IDocMgmtHandler* handler) { return handler->onAssetDirtyFirstTime(asset); });
}

IDocMgmtHandler::EDocMgmtOpCode IDocMgmtHandler::notifyClosingDirtyDocuments(const Documents& documents,
                                                                             const DocumentText& text) {
  // A test that validates UI alerts goes on to the handlers; other tests proceed at once.
  if (isTesting() && !TranscriptMgr::willValidateUIAlerts()) return eProceed;
  // A clean document is still selected when it has dirty references. The top-level document that
  // is just being replaced is left out.
  const Documents dirty = select(documents, [](const Document* document) {
    return document != TopLevelDocumentBeingReplaced::topLevelDocumentBeingReplaced() &&
           (document->isDirty(/*askAdapters*/ false) || Utility::hasDirtyXRefs(document));
  });
  if (dirty.empty()) return eProceed;
  return ask(eCancel, [&](IDocMgmtHandler* handler) { return handler->onClosingDirtyDocuments(dirty, text); });
}

IDocMgmtHandler::EDocMgmtOpCode IDocMgmtHandler::notifyEditingReadOnlyDocuments(const Documents& documents,
                                                                                const std::wstring& operation) {
  if (isTesting()) return eProceed;
  const Documents readOnly = select(documents, [](const Document* document) {
    return document->isReadOnlyOnDisk() && !document->allowEditsToReadOnly();
  });
  if (readOnly.empty()) return eProceed;
  // A list builds each guard in place and doesn't move it when more are added.
  std::list<DocumentImpl::Busy> busy;  // the edit continues with these documents, so the handler must not close them
  for (const Document* const document : readOnly) busy.emplace_back(document->impl());
  const EDocMgmtOpCode answer =
      ask(eCancel, [&](IDocMgmtHandler* handler) { return handler->onEditingReadOnlyDocuments(readOnly, operation); });
  // After eCancel the flag stays unset, so the next edit asks again.
  if (answer == eProceed)
    // The handlers won't be asked about these documents again.
    for (Document* const document : readOnly) document->allowEditsToReadOnly(true);
  return answer;
}

IDocMgmtHandler::EDocMgmtOpCode IDocMgmtHandler::notifySavingReadOnlyFiles(const Documents& documents) {
  const Documents readOnly =
      select(documents, [](const Document* document) { return document->isOnDisk() && document->isReadOnlyOnDisk(); });
  // This comes before the test check, so a test gets eCancel only if a file really is read-only.
  if (readOnly.empty()) return eProceed;
  if (isTesting()) return eCancel;
  return ask(eCancel, [&](IDocMgmtHandler* handler) { return handler->onSavingReadOnlyFiles(readOnly); });
}

IDocMgmtHandler::EDocMgmtOpCode IDocMgmtHandler::notifySavingFirstTime(const Documents& documents) {
  if (isTesting()) return eProceed;
  // A document that has a path is left out even if it isn't on disk yet. Once its path is cleared,
  // it is selected again.
  const Documents unsaved =
      select(documents, [](const Document* document) { return !document->isOnDisk() && document->path().empty(); });
  if (unsaved.empty()) return eProceed;
  return ask(eCancel, [&](IDocMgmtHandler* handler) { return handler->onSavingFirstTime(unsaved); });
}

IDocMgmtHandler::EDocMgmtOpCode IDocMgmtHandler::notifySavingMigratedFiles(const Documents& documents) {
  Status ignored;
  return notifySavingMigratedFiles(documents, ignored);
}

IDocMgmtHandler::EDocMgmtOpCode IDocMgmtHandler::notifySavingMigratedFiles(const Documents& documents, Status& status) {
  if (documents.empty()) return eProceed;
  AppLogMgr::appLog(AppLogMgr::eTrace,
                    formatText(L"[notifySavingMigratedFiles] %1% document(s) are being migrated.", documents.size()));
  // The fallback eNotHandled keeps "nobody decided" apart from a handler's own eCancel. Both end
  // as eCancel for the caller, but only the first adds an error to the status.
  const EDocMgmtOpCode answer =
      ask(eNotHandled, [&](IDocMgmtHandler* handler) { return handler->onSavingMigratedFiles(documents); });
  if (answer != eNotHandled) return answer;
  status.addError(StringTable::getLocalizedString(
      "QvDataModel", "docSaveMigratedNotHandled",
      "Documents of an older version were not saved: no handler of the application answers "
      "IDocMgmtHandler::onSavingMigratedFiles."));
  return eCancel;
}

IDocMgmtHandler::EDocMgmtOpCode IDocMgmtHandler::notifyPreClosingDocuments(const Documents& documents) {
  if (documents.empty()) return eProceed;
  return ask(eProceed, [&](IDocMgmtHandler* handler) { return handler->onPreClosingDocuments(documents); });
}

IDocMgmtHandler::EDocMgmtOpCode IDocMgmtHandler::notifyOpenDocumentFromServerLayer(const std::wstring& path,
                                                                                   Document*& document,
                                                                                   const std::wstring& text) {
  if (path.empty()) return eError;
  // An error ends the search here: if the newest handler returns eError, the older ones aren't
  // asked and the caller receives it.
  return ask(
      eProceed, [&](IDocMgmtHandler* handler) { return handler->onOpenDocumentFromServerLayer(path, document, text); },
      /*errorDecides*/ true);
}

IDocMgmtHandler::EDocMgmtOpCode IDocMgmtHandler::notifyCloseDocumentFromServerLayer(Document* document) {
  // Without errorDecides, an eError is passed over, so the caller gets either eCancel or eProceed.
  return ask(eProceed, [&](IDocMgmtHandler* handler) { return handler->onCloseDocumentFromServerLayer(document); });
}
}
