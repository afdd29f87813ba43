#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Document/DelayDocumentClosing.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Links/LinkUtility.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/TemporaryFolder.h"

#include <fstream>

namespace Qv {
using DocumentMgrTest = DocumentsTest;

TEST_F(DocumentMgrTest, FindsDocumentsByEveryKeyThatChanges) {
  DocumentMgr* const mgr = DocumentMgr::get();
  Document* const first = createDocument();
  Document* const second = createDocument();
  EXPECT_TRUE(first->path(L"/nowhere/Parts//Axle.design"));
  EXPECT_EQ(first->documentName(), L"Axle.design");
  for (const wchar_t* const path : {L"/nowhere/Parts/Axle.design", L"\\nowhere\\parts\\AXLE.design"})
    EXPECT_EQ(mgr->document(path), first) << ToHString(path);
  EXPECT_EQ(mgr->documentByPathHash(LinkUtility::filePathHash(L"/nowhere/parts/axle.design")), first);
  EXPECT_FALSE(second->path(L"/nowhere/Parts/Axle.design"));
  EXPECT_EQ(second->path(), L"");
  EXPECT_TRUE(first->path(L"/nowhere/Wheel.design"));
  EXPECT_EQ(mgr->document(L"/nowhere/Parts/Axle.design"), nullptr);

  const auto identifier = first->identifier();
  const std::wstring lineage = first->lineageId();
  second->identifier(identifier, /*updateRegistry*/ true);
  EXPECT_EQ(mgr->documents(identifier), (std::vector{first, second}));
  EXPECT_EQ(mgr->documentsByLineage(lineage, nullptr, false, false), 2u);  // the lineage follows the identifier
  second->lineageUrl(L"urn:lineage");
  EXPECT_EQ(mgr->documentsByLineage(lineage, nullptr, false, false), 1u);
  EXPECT_EQ(mgr->documentByLineage(L"urn:lineage", 0), second);
  for (Document* const document : {second, first}) document->url(L"urn:version");
  EXPECT_EQ(mgr->documentsByUrl(L"urn:version", false, false), (std::vector{first, second}));  // the older one first
  first->url(L"urn:next");
  EXPECT_EQ(mgr->documentByVersionAndTime(L"urn:version", {}), second);
  EXPECT_EQ(mgr->documentsByUrl(L"urn:next", false, false), std::vector{first});
  EXPECT_EQ(mgr->documentBySessionWideId(second->sessionWideID()), second);
  mgr->remap(L"/nowhere/Wheel.design", L"/elsewhere/Wheel.design");  // the file was moved
  EXPECT_EQ(mgr->document(L"/elsewhere/Wheel.design"), first);
  {
    Alerts alerts;
    mgr->remap(L"/nowhere/Wheel.design", L"/elsewhere/Wheel.design");
    EXPECT_EQ(alerts.take(), std::vector<std::wstring>{L"numErased == 1"});
  }
  std::wstring report = L"?";
  EXPECT_TRUE(mgr->validate(report));
  EXPECT_EQ(report, L"");

  EXPECT_EQ(mgr->bestDocument(L"whe"), first);
  EXPECT_EQ(mgr->bestDocument(L"untitled"), second);
  EXPECT_EQ(mgr->bestDocument(L""), nullptr);  // fits both
  first->clearPath();
  EXPECT_EQ(mgr->document(L"/nowhere/Wheel.design"), nullptr);
  EXPECT_TRUE(first->close());
  EXPECT_EQ(mgr->documents(identifier), std::vector{second});
  EXPECT_EQ(mgr->indexOf(second), 0u);
}

// Archives from other systems, if unpacked without care, have files with such names.
TEST_F(DocumentMgrTest, AFileWithABackslashInItsNameIsNoneInAFolder) {
  const TemporaryFolder folder;
  const std::wstring inFolder = folder.path().wstring() + L"/a/b.design",
                     named = folder.path().wstring() + L"/a\\b.design";
  Document* const first = createDocument();
  Status status;
  first->saveAs(inFolder, status);
  EXPECT_EQ(DocumentMgr::get()->document(named), first);  // the path as other systems write it
  std::filesystem::copy_file(inFolder, named);
  Document* const second = DocumentMgr::get()->open(named, status, nullptr);
  EXPECT_TRUE(second && second != first) << status.toString();
  EXPECT_EQ(DocumentMgr::get()->document(named), second);
}

// A queued event or a worker may still know the address of a document that has closed, and a new document may get the
// same address.
TEST_F(DocumentMgrTest, AClosedDocumentIsNeitherHeldNorMistakenForTheNext) {
  Document* const closed = createDocument();
  const DocumentEvent ofDocument(closed, Event::eAfter);
  const AssetEvent ofAsset(closed->asset(0u), Event::eAfter);
  EXPECT_TRUE(ofDocument.isValid() && ofAsset.isValid());
  closed->close();
  EXPECT_FALSE(DelayDocumentClosing(closed).documentCloseDelayed());
  for (int i = 0; i < 20; ++i) createDocument();
  EXPECT_FALSE(ofDocument.isValid() || ofAsset.isValid());
}

TEST_F(DocumentMgrTest, FilesThatDifferInLetterCaseAreTwo) {
  const TemporaryFolder folder;
  const auto path = [&](const char* name) { return (folder.path() / name).wstring(); };
  for (const char* const name : {"a.design", "A.design"}) std::ofstream(folder.path() / name) << "x";
  Document* const lower = createDocument();
  Document* const upper = createDocument();
  lower->path(path("a.design"));
  EXPECT_EQ(DocumentMgr::get()->document(path("A.design")), nullptr);
  EXPECT_TRUE(upper->path(path("A.design")));
  EXPECT_EQ(DocumentMgr::get()->document(path("A.design")), upper);
  // No file has this name, so the answer is the other document.
  EXPECT_EQ(DocumentMgr::get()->document(path("a.DESIGN")) != nullptr, true);
  Document* const third = createDocument();
  EXPECT_TRUE(third->path(path("a.DESIGN")));  // but a new file can have this name
  third->path(path("b.design"));
  EXPECT_FALSE(upper->path(path("B.design")));  // until there is a file, the drive may take both names for one
  upper->path(path("./B.design"));
  EXPECT_FALSE(third->path(path("B.design")));  // two documents of one file would save over each other
}
}
