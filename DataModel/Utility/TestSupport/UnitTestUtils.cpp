/*
 * Lets a test open, save, link and close documents, mostly by running text commands and looking at
 * their result codes. The constructor notes the session ids of the documents that are already
 * open. The destructor closes the others and, if wanted, deletes them by the paths noted while
 * closing. Closing runs in passes: documentsToClose() gives the order, closePass() goes through
 * it, and closeAllOpenedDocuments() repeats this until the noted documents and those they
 * reference remain.
 */
#include "DataModel/Utility/TestSupport/UnitTestUtils.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/ValidationXml.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Commands/UnitTest.h"
#include "Platform/Events/Event.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Events/Tasks.h"

#include <algorithm>

namespace Qv {
namespace {
std::wstring idOf(const Document* document) { return std::to_wstring(document->sessionWideID()); }

// Events fire first, so that tasks which their handlers add still run in the same call.
void drain() {
  DelayedEventMgr::get()->fireEvents();
  Application::get()->tasks().executeAll();
}
}

UnitTestUtils::UnitTestUtils(UnitTest* test, bool deleteClosedDocuments)
    : m_pTest(test),
      m_bDeleteClosedDocuments(deleteClosedDocuments),
      m_bRunningTestsBefore(UnitTestMgr::get()->runningTests()) {
  // The earlier value was kept above and is put back by the destructor, so an inner object does
  // not end the test mode of an outer one.
  UnitTestMgr::get()->runningTests(true);
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i)
    m_docSessionIdsOpenAtBegin.insert(static_cast<int>(DocumentMgr::get()->document(i)->sessionWideID()));
}

UnitTestUtils::~UnitTestUtils() {
  // Pending events fire while the test's documents still exist. The flag goes back last, so
  // closing and deleting still happen in test mode.
  DelayedEventMgr::get()->fireEvents();
  closeAllOpenedDocuments();
  if (m_bDeleteClosedDocuments)
    for (const std::wstring& path : m_closedDocumentPaths) deleteDocument(path);
  UnitTestMgr::get()->runningTests(m_bRunningTestsBefore);
}

bool UnitTestUtils::succeeds(const std::wstring& line) {
  return TextCommandMgr::get()->executeCommandWithoutOutput(line, true).code == 0;
}

Document* UnitTestUtils::openDocument(const std::wstring& path, bool fullyInitialize) {
  const std::wstring line = L"Document.Open /NoChangeMRU " + Strings::quoteForSpace(path);
  auto* const document = static_cast<Document*>(TextCommandMgr::get()->executeCommandWithoutOutput(line, true).object);
  if (!document) {
    // A failure is only logged, so the caller has to check for null.
    AppLogMgr::appLog(AppLogMgr::eTrace, L"UnitTestUtils could not open document - " + path);
  } else if (fullyInitialize && document->activeAsset()) {
    Status status;
    document->activeAsset()->fullyInitializeIfNeeded(status);
  }
  return document;
}

Document* UnitTestUtils::openDocumentAtTime(const std::string& documentId, const std::wstring& path,
                                            const std::wstring& resolutionTime, bool) {
  // This bypasses the text command and gives the manager a relationship graph with the document
  // id, the default composition and the resolution time.
  Status status;
  Document* const document = DocumentMgr::get()->open(
      path, status,
      RelationshipGraph::make(documentId, Utility::getDefaultComposition(), ToHString(resolutionTime), L""));
  if (!document) AppLogMgr::appLog(AppLogMgr::eTrace, L"UnitTestUtils could not open document at given time" + path);
  return document;
}

bool UnitTestUtils::saveDocument(Document* document, bool binary, bool waitForUpload) {
  QV_ASSERT(validateInMemoryData());
  // Stays in scope until the command has returned, so that the save runs with this choice of form.
  const BinaryPersistenceSwitch form(binary);
  return succeeds(L"Document.Save " + Strings::quoteForSpace(document->path()) + L' ' + idOf(document) +
                  (waitForUpload ? L" /waitForUpload" : L""));
}

bool UnitTestUtils::saveDocumentAs(Document* document, const std::wstring& path, bool binary, bool waitForUpload) {
  QV_ASSERT(validateInMemoryData());
  const BinaryPersistenceSwitch form(binary);
  // Unchanged assets are marked dirty as well, so that the command does not meet an asset it could
  // take as already saved.
  for (unsigned i = 0; i < document->assets(); ++i) {
    Asset* const asset = document->asset(i);
    if (QV_CHECK(NULL != asset, "NULL != pAsset") && !asset->isDirty(/*askAdapter*/ false))
      asset->markDirty(/*newRevision*/ true);
  }
  return succeeds(L"Document.SaveAs " + Strings::quoteForSpace(path) + L' ' + idOf(document) +
                  (waitForUpload ? L" /waitForUpload" : L""));
}

bool UnitTestUtils::validateInMemoryData() const { return succeeds(L"Document.ValidateMaterialsData"); }

Document* UnitTestUtils::openServerDocument(const std::wstring& path, bool fullyLoad) {
  // The command's result is ignored. What counts is whether the manager then knows the path, so a
  // document that was open before is returned, too.
  succeeds(L"DocumentMgt.Open " + Strings::quoteForSpace(path) + (fullyLoad ? L" /fullyLoad" : L""));
  return DocumentMgr::get()->document(path);
}

bool UnitTestUtils::deleteDocument(const std::wstring& path) {
  return succeeds(L"OfflineFileCache.Delete \"" + path + L'"');
}

bool UnitTestUtils::insertLink(Document* document, const std::wstring& path) {
  // The command line below names no document, so the right asset has to be active first.
  if (!activateDesignAsset(document)) return false;
  const std::wstring line = L"Orvida.ImportComponent /NoMove /NoFit " + Strings::quoteForSpace(path);
  return TextCommandMgr::get()->executeCommand(line, false).code == 0;
}

// ---- Closing ----

void UnitTestUtils::givePath(Document* document) {
  // The closing functions look documents up by path. One without a path therefore gets a random
  // UUID plus the extension of its type.
  if (document->path().empty())
    document->path(fromUuid(UuidGenerator::generateRandomUuid()) + document->documentType()->extension());
}

bool UnitTestUtils::closeDocument(const std::wstring& path) {
  // Pending work is done before the lookup, since it can change which documents are open, and
  // again after the command, so that the last check sees its effects.
  drain();
  const Document* const document = DocumentMgr::get()->document(path);
  if (!document) return false;
  QV_ASSERT(validateInMemoryData());
  succeeds(L"Document.Close " + idOf(document));
  drain();
  return !DocumentMgr::get()->document(path);
}

bool UnitTestUtils::closeDocument(Document* document) {
  // A document that is no longer valid counts as closed.
  if (!DocumentMgr::get()->isValid(document, /*acceptOpening*/ false)) return true;
  givePath(document);
  // The copy of the path outlives the document, and is needed for the lookup after closing.
  return closeDocument(std::wstring(document->path()));
}

bool UnitTestUtils::closeServerDocument(const std::wstring& filePath) {
  Document* const document = DocumentMgr::get()->document(filePath);
  if (!document) return false;
  // Closes without the command, validation or draining. closePass() falls back on this.
  document->close();
  return QV_ASSERT(DocumentMgr::get()->document(filePath) == NULL);
}

bool UnitTestUtils::closeServerDocument(Document* document) {
  if (!DocumentMgr::get()->isValid(document, /*acceptOpening*/ false)) return true;
  givePath(document);
  return closeServerDocument(std::wstring(document->path()));
}

void UnitTestUtils::closeAllOpenedDocuments() {
  const DocumentMgr* const mgr = DocumentMgr::get();
  if (mgr->documents() == 0) return;
  const AutoSaveDisabler noAutoSave(nullptr);
  // Documents referenced by the noted ones must stay, even if they were opened later. If 7 was
  // noted and references 9, both are kept. The ids go into a copy, so that the loop walks only the
  // original set.
  std::set<int> kept = m_docSessionIdsOpenAtBegin;
  for (const int id : m_docSessionIdsOpenAtBegin)
    if (const Document* const document = mgr->documentBySessionWideId(static_cast<unsigned>(id)))
      for (const Document* const refd : AssetDependencyMgr::get().refdDocumentsAll(document))
        kept.insert(static_cast<int>(refd->sessionWideID()));
  m_docSessionIdsOpenAtBegin = std::move(kept);

  // Counts are compared, not ids: with two ids kept and five documents open, passes go on until
  // two are left. A pass that closes nothing ends the loop, which would otherwise run forever.
  while (mgr->documents() > m_docSessionIdsOpenAtBegin.size())
    if (!closePass()) {
      QV_CHECK(false);
      break;
    }
  QV_ASSERT(m_docSessionIdsOpenAtBegin.size() == DocumentMgr::get()->documents());
}

bool UnitTestUtils::closePass() {
  const std::vector<Document*> documents = documentsToClose();
  const unsigned before = DocumentMgr::get()->documents();
  for (Document* const document : documents) {
    // Closing one document can take others of the list with it, so each is checked before its path
    // is read. The path is noted now because it cannot be asked for afterwards; a document without
    // one has nothing to delete.
    if (DocumentMgr::get()->isValid(document, /*acceptOpening*/ false) && !document->path().empty())
      m_closedDocumentPaths.push_back(document->path());
    closeDocument(document);
  }
  // The direct way is tried only if the usual one has closed nothing. After a partial success the
  // rest is left to the next pass.
  if (DocumentMgr::get()->documents() == before)
    for (Document* const document : documents) closeServerDocument(document);
  return DocumentMgr::get()->documents() < before;
}

// The documents that the test has opened, in the order in which they can be closed: each before those that it
// references.
std::vector<Document*> UnitTestUtils::documentsToClose() const {
  std::vector<Document*> documents;
  std::vector<Asset*> assets;
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i) {
    Document* const document = DocumentMgr::get()->document(i);
    if (m_docSessionIdsOpenAtBegin.count(static_cast<int>(document->sessionWideID()))) continue;
    for (unsigned n = 0; n < document->allAssets(); ++n) assets.push_back(document->allAsset(n));
    // The loop over the assets below would miss a document that has none, so it is listed here,
    // ahead of the others.
    if (document->allAssets() == 0) documents.push_back(document);
  }
  // A document takes the place of its first asset in the sorted order: assets of A, B and A again
  // give A, B.
  for (const Asset* const asset : AssetUtil::sortedForClose(std::move(assets)))
    if (std::find(documents.begin(), documents.end(), asset->document()) == documents.end())
      documents.push_back(asset->document());
  return documents;
}

void UnitTestUtils::saveEntitiesValidationXml(const std::vector<Entity*>& entities, const std::wstring& path,
                                              Status& status) {
  writeValidationXml(entities, path, status);
}
}
