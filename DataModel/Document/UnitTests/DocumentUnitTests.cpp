#include "DataModel/Document/UnitTests/DocumentUnitTests.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/SilentAssetScope.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/UnitTestUtils.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TestFiles.h"
#include "Platform/Commands/TextCommand.h"

namespace Qv {
namespace {
class DocumentEventChecker : public DocumentEventSite {
public:
  ~DocumentEventChecker() override { DocumentEventSource::get()->unsubscribe(this); }

  void documentPreSave(DocumentEvent* event) override {
    preSaveFired = true;
    if (cancelSaveOnPreSave) event->cancelSave(L"TestCancelSave");
  }
  void documentSaved(DocumentEvent*) override { savedFired = true; }
  void documentSaveCanceled(DocumentEvent* event) override {
    Status cancelStatus;
    QV_ASSERT_AS("pEvent->cancelSave(cancelStatus)", event->cancelSave(cancelStatus));
    QV_ASSERT(!cancelStatus.isOk());
    QV_ASSERT(cancelStatus.getLastTopLevelStatusCode().message() == _DNGI("TestCancelSave"));
    saveCanceledFired = true;
  }

  bool preSaveFired = false;
  bool savedFired = false;
  bool saveCanceledFired = false;
  bool cancelSaveOnPreSave = false;
};

std::wstring scratchDocumentPath() { return TestScratchFile(L"test.zip", /*startClean*/ true, false); }

StrongRef<SimplePerson> samplePerson(const Asset* asset) {
  return StrongRef<SimplePerson>(asset->segment(SegmentType::eDesign)->rootEntity("larry"));
}
}

void TestTestGetDocumentBySessionWideId::run() {
  UnitTestUtils utils(this, false);
  const Document* const document = utils.createServerDocument(scratchDocumentPath(), 1, /*withSample*/ false);
  const Document* const found =
      document ? DocumentMgr::get()->documentBySessionWideId(document->sessionWideID()) : nullptr;
  if (QV_ASSERT_AS("The document associated to the sessionWideId should have been retrieved",
                   found && found->sessionWideID() == document->sessionWideID()))
    QV_ASSERT_AS("No document associated to this sessionWideId should have been retrieved",
                 !DocumentMgr::get()->documentBySessionWideId(99999));
}

void TestcopyAssetsToDocNonPersistedMembersInAssetUnitTests::run() {
  UnitTestUtils utils(this, false);
  Document* const document = utils.createServerDocument(scratchDocumentPath(), 1, /*withSample*/ false);
  if (!QV_ASSERT(document)) return;
  Asset* const asset = document->asset(0u);
  TextCommandMgr::get()->executeCommandWithoutOutput(
      L"MemberSet.SimpleSample " + Strings::quoteForSpace(document->path()) + L" " + asset->name(), true);
  if (!QV_ASSERT(samplePerson(asset))) return;
  samplePerson(asset)->isHappyJustNow(false);
  Status status;
  const std::vector<Asset*> copies = DocumentMgr::get()->copyAssetsToDocument(
      {asset}, document, status, /*includeHidden*/ false, /*dropXAssetRefsOutsideCopy*/ false,
      /*copyBackReferenceLinks*/ false, nullptr);
  QV_ASSERT(!copies.empty() && samplePerson(copies.front()) && !samplePerson(copies.front())->isHappyJustNow());
  QV_ASSERT_AS("utils.closeServerDocument(pDoc)", utils.closeServerDocument(document));
}

void TestdocumentEventTest::run() {
  UnitTestUtils utils(this, false);
  DocumentEventChecker eventChecker;
  DocumentEventSource::get()->subscribe(&eventChecker);
  Document* const document = utils.createServerDocument(scratchDocumentPath(), 1, /*withSample*/ false);
  if (!QV_ASSERT(document)) return;
  Status status;
  document->save(status, nullptr);
  QV_ASSERT(eventChecker.preSaveFired);
  QV_ASSERT(eventChecker.savedFired);
  QV_ASSERT(!eventChecker.saveCanceledFired);

  eventChecker.preSaveFired = eventChecker.savedFired = eventChecker.saveCanceledFired = false;
  eventChecker.cancelSaveOnPreSave = true;
  status.clear();
  document->markDirty(/*newVersion*/ true);
  document->save(status, nullptr);
  QV_ASSERT(eventChecker.preSaveFired);
  QV_ASSERT(!eventChecker.savedFired);
  QV_ASSERT(eventChecker.saveCanceledFired);
}

void TestdocumentLoadEmptyBulkDataUnitTests::run() {
  const SilentAssetScope silent;
  UnitTestUtils utils(this, false);
  const std::wstring path = scratchDocumentPath();
  Document* document = utils.createServerDocument(path, 1, /*withSample*/ true);
  if (!QV_ASSERT(document)) return;
  utils.saveDocument(document);
  QV_ASSERT_AS("utils.closeServerDocument(pDoc)", utils.closeServerDocument(document));
  document = utils.openServerDocument(path, /*fullyLoad*/ true);
  QV_ASSERT_AS("utils.closeServerDocument(pDoc)", document && utils.closeServerDocument(document));
}
}
