/*
 * Tests references between assets within and across documents: how they are added, refused when
 * they would close a cycle, saved, read back, counted and removed, and how they keep other
 * documents open. One further test checks that chosen segments can be loaded without the rest. The
 * helpers create documents that have a file behind them, and mark the referring asset as dirty
 * whenever a reference changes. ThreeDocuments builds the graph that the cycle tests and the
 * closing test start from. Counts of open documents are compared with the count at the start of a
 * test, so that documents opened elsewhere don't disturb the result.
 */
#include "DataModel/Asset/UnitTests/AssetUnitTests.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Samples/PersonA.h"
#include "DataModel/Asset/SilentAssetScope.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/MultiThread/AssetDataLoader.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/Lock.h"
#include "DataModel/Utility/TestSupport/UnitTestUtils.h"
#include "Platform/Base/Status.h"
#include "Platform/Commands/TestFiles.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Events/OptionGroups.h"

#include <boost/filesystem/fstream.hpp>

namespace Qv {
namespace {
unsigned openDocuments() { return DocumentMgr::get()->documents(); }

// A link needs a file at its target's path, even before the first save.
Document* createWithFile(UnitTestUtils& utils, const std::wstring& path, unsigned assets, bool withSample = true) {
  // The stream is a temporary that closes at the end of this statement, so the text is in the file
  // before the document is created.
  boost::filesystem::ofstream(path) << "not saved yet";
  Document* const document = utils.createServerDocument(path, assets, withSample);
  // The exact count is required, so that tests can use the indexes below `assets` without further
  // checks.
  QV_REQUIRE(document && document->assets() == assets);
  return document;
}

// The letter keeps the files of one test apart: L'A' gives TestDocumentFileA.dat.
TestScratchFile scratchDocumentFile(wchar_t letter) {
  return TestScratchFile(std::wstring(L"TestDocumentFile") + letter + L".dat", /*startClean*/ false, false);
}

// False means that the reference was refused, which is how ThreeDocuments checks that cycles are
// rejected. The asset is then not marked.
bool addReference(Asset* from, Asset* to) {
  if (!from->addAssetRef(to, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute)) return false;
  from->markDirty(/*newRevision*/ true);
  return true;
}

// The assertion passes its condition on, so a removal that fails leaves the asset unmarked.
void removeReference(Asset* from, const Asset* to) {
  if (QV_ASSERT(from->removeAssetRef(to))) from->markDirty(/*newRevision*/ true);
}

// Three saved documents of two assets each: A0 references A1 and B0, and B1 references C0.
struct ThreeDocuments {
  ThreeDocuments(UnitTestUtils& utils, const TestFile& fileA, const TestFile& fileB, const TestFile& fileC, bool binary)
      : a(createWithFile(utils, fileA, 2)), b(createWithFile(utils, fileB, 2)), c(createWithFile(utils, fileC, 2)) {
    // Each refused attempt follows the reference that makes it a cycle; tried earlier, it could
    // succeed. Here A0 refers to A1, so A1 may no longer refer to A0.
    QV_REQUIRE(addReference(a->asset(0u), a->asset(1)));
    QV_ASSERT(!addReference(a->asset(1), a->asset(0u)));
    QV_REQUIRE(addReference(a->asset(0u), b->asset(0u)));
    QV_ASSERT(!addReference(b->asset(0u), a->asset(0u)));
    // No chain of assets leads from A1 to B1, so this wouldn't be a cycle of assets. It has to be
    // refused because document A already refers to document B.
    QV_ASSERT(!addReference(b->asset(1), a->asset(1)));
    QV_REQUIRE(addReference(b->asset(1), c->asset(0u)));
    // The same over two steps: A refers to B and B to C, so C may not refer back to A, even
    // between two assets that refer to nothing themselves.
    QV_ASSERT(!addReference(c->asset(1), a->asset(1)));
    // Saves the referenced documents before those that refer to them: C, then B, then A.
    for (Document* const document : {c, b, a}) QV_ASSERT(utils.saveDocument(document, binary));
  }
  // The struct doesn't close its documents; each test does that through its UnitTestUtils or the
  // DocumentMgr.
  Document *const a, *const b, *const c;
};

// Gets a document that is already open because of A, using its path, and loads its segments before
// the references are checked.
Document* reopenReferenced(const TestFile& file) {
  Status status;
  Document* const document = DocumentMgr::get()->open(file, status, /*graph*/ nullptr);
  QV_REQUIRE(document && document->assets() == 2);
  document->loadAllPersistedSegments(status);
  QV_ASSERT(status.isOk());
  return document;
}

void checkCyclesAndReopening(UnitTest* test, bool binary) {
  const ReferenceSpecificVersionSwitch noCopies(false);
  const wchar_t* const extension = binary ? L".dat" : L".xml";
  const TemporaryFile fileA(extension), fileB(extension), fileC(extension);
  const unsigned openBefore = openDocuments();
  const SilentAssetScope silent;
  UnitTestUtils utils(test, /*deleteClosedDocuments*/ false);
  // Only A is closed here, yet the count below must be back at its start, since B and C are held
  // through the references that begin at A.
  utils.closeServerDocument(ThreeDocuments(utils, fileA, fileB, fileC, binary).a);
  QV_ASSERT(openDocuments() == openBefore);

  const Document* const a = utils.openServerDocument(fileA, /*fullyLoad*/ true);
  QV_REQUIRE(a && a->assets() == 2);
  QV_ASSERT(a->isBinary() == binary);
  // Opening A must bring in B directly and C through B, which makes three more documents than
  // before.
  QV_ASSERT(openDocuments() == openBefore + 3);
  const Document *const b = reopenReferenced(fileB), *const c = reopenReferenced(fileC);
  QV_ASSERT(a->asset(0u)->isAssetRefdOnly(a->asset(1), /*directOnly*/ true));
  QV_ASSERT(a->asset(0u)->isAssetRefdOnly(b->asset(0u), /*directOnly*/ true));
  QV_ASSERT(b->asset(1)->isAssetRefdOnly(c->asset(0u), /*directOnly*/ true));
  utils.closeAllOpenedDocuments();
  QV_ASSERT(openDocuments() == openBefore);
}

// Switches the feature on for the lifetime of the object. The destructor resets it, so that later
// tests aren't affected even if an exception ends this one.
class SegmentationFlag {
public:
  SegmentationFlag() { FlagsManager::get()->setFeatureValue(name, true); }
  ~SegmentationFlag() { FlagsManager::get()->resetFeatureValue(name); }

private:
  static constexpr const char* name = "design-performance-segmentation";
};
}

void TestcyclicCrossAssetReferenceUnitTestBinary::run() { checkCyclesAndReopening(this, /*binary*/ true); }
void TestcyclicCrossAssetReferenceUnitTestXML::run() { checkCyclesAndReopening(this, /*binary*/ false); }

void TestCloseAllUnreferencedAssetsUnitTest::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  const TestScratchFile fileA = scratchDocumentFile(L'A'), fileB = scratchDocumentFile(L'B'),
                        fileC = scratchDocumentFile(L'C');
  const SilentAssetScope silent;
  DocumentMgr* const mgr = DocumentMgr::get();
  const unsigned openBefore = openDocuments();
  const ThreeDocuments documents(utils, fileA, fileB, fileC, /*binary*/ true);
  // The locks keep B and C open while their last references are removed and A is closed, so their
  // pointers stay usable below.
  const Lock<Document> lockB(documents.b), lockC(documents.c);
  removeReference(documents.b->asset(1), documents.c->asset(0u));
  removeReference(documents.a->asset(0u), documents.b->asset(0u));
  utils.closeServerDocument(documents.a);
  // Of the three documents only A is gone, and 3 - 1 = 2 remain.
  QV_ASSERT(openDocuments() == openBefore + 2);
  QV_ASSERT(mgr->document(fileB.toString()) == documents.b);
  QV_ASSERT(mgr->document(fileC.toString()) == documents.c);

  std::vector<Asset*> assets;
  mgr->getUnreferencedAssets(assets);
  // B and C have two assets each, and after the removals nothing refers to any of the four.
  QV_ASSERT(assets.size() == 4);
  // The return value counts assets and not documents, so it has to be 4 and not 2.
  QV_ASSERT(mgr->closeUnreferencedAssets() == assets.size());
}

void TestCrossAssetReferenceUnitTest::run() {
  const ReferenceSpecificVersionSwitch noCopies(false);
  const SilentAssetScope silent;
  const TemporaryFile fileA(L".zip"), fileB(L".zip"), fileC(L".zip");
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  const Document* const a = createWithFile(utils, fileA, 3);
  Asset *const a0 = a->asset(0u), *const a2 = a->asset(2);
  Asset* const b0 = createWithFile(utils, fileB, 1)->asset(0u);
  Asset* const c0 = createWithFile(utils, fileC, 1)->asset(0u);
  QV_REQUIRE(addReference(a0, a->asset(1)) && addReference(a0, a2) && addReference(a2, b0) && addReference(b0, c0));

  // The expected counts leave out the asset itself. A0 reaches A1 and A2 directly, then B0 through
  // A2 and C0 through B0, which gives 2 and 4. A2 reaches B0 and then C0, which gives 1 and 2. B0
  // reaches only C0.
  const struct {
    const Asset* asset;
    std::size_t direct, all;
  } cases[] = {{a0, 2, 4}, {a2, 1, 2}, {b0, 1, 1}};
  std::vector<Asset*> refdAssets;
  for (const auto& expected : cases)
    for (const bool direct : {true, false})
      for (const bool withItself : {false, true}) {
        // One vector serves all twelve calls, so the check of its size holds only if each call
        // replaces the old content.
        expected.asset->refdAssets(refdAssets, direct, withItself, /*skipAuxiliary*/ false);
        // `withItself` adds 0 or 1. For A0 with indirect references and itself, this expects 4 + 1
        // = 5.
        QV_ASSERT(refdAssets.size() == (direct ? expected.direct : expected.all) + withItself);
      }
  QV_ASSERT(b0->isAssetRefdOnly(c0, /*directOnly*/ true));
  removeReference(b0, c0);
  QV_ASSERT(b0->refdAssets() == 0);
}

void TestTestSpecificSegmentLoad::run() {
  const ReferenceSpecificVersionSwitch noCopies(false);
  // Set before the document is created, so that the feature is on for both saving and loading.
  const SegmentationFlag segmentation;
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  const TestScratchFile file(L"TestSpecificSegmentLoad.ovx", /*startClean*/ true, false);
  Document* document = utils.createDocument("OrvidaAssetType", file, 1, /*withSample*/ true);
  QV_REQUIRE(document);
  QV_ASSERT(utils.saveDocument(document));
  // Without this, open() could find the document in memory with its segments loaded, and the test
  // would prove nothing.
  utils.closeAllOpenedDocuments();

  Status status;
  document = DocumentMgr::get()->open(file, status, /*graph*/ nullptr);
  QV_REQUIRE(status.isOk() && document && document->assets() == 1);
  Asset* const asset = document->asset(0u);
  const Segment *const design = asset->segment(SegmentType::eDesign), *const zor = asset->segment(SegmentType::eZOR),
                       *const browser = asset->segment(SegmentType::eBrowser);
  QV_REQUIRE(design && browser && zor);
  // The segment objects exist after opening, but their contents aren't loaded yet. This has to be
  // certain, or the checks after load() could pass without the loader doing anything.
  QV_ASSERT(!asset->segmentsLoaded());
  QV_ASSERT(!design->isBulkLoaded() && !browser->isBulkLoaded() && !zor->isBulkLoaded());

  // The browser segment is left out of the request. It serves as the control that must still be
  // unloaded afterwards.
  const std::unordered_map<Asset*, std::vector<SegmentType*>> wanted{
      {asset, {zor->segmentType(), design->segmentType()}}};
  AssetDataLoader(wanted).load(status);
  QV_ASSERT(status.isOk());
  QV_ASSERT(design->isBulkLoaded() && zor->isBulkLoaded());
  QV_ASSERT(!browser->isBulkLoaded());
}

void TestTriggerXAssetRefEventUnitTest::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  const SilentAssetScope silent;
  const unsigned openBefore = openDocuments();
  Asset* const a0 = createWithFile(utils, scratchDocumentFile(L'A'), 1, /*withSample*/ false)->asset(0u);
  Asset* const b0 = createWithFile(utils, scratchDocumentFile(L'B'), 1, /*withSample*/ false)->asset(0u);
  QV_ASSERT(openDocuments() == openBefore + 2);
  // The reference between the assets comes first, because the friendships added below cross from A
  // to B.
  QV_REQUIRE(addReference(a0, b0));
  {
    // Keeps B open when the only reference to it is removed. The lock and the entity references
    // end with this block, before the documents are closed.
    const Lock<Document> lockB(b0->document());
    Segment *const home = a0->segment(SegmentType::eDesign), *const abroad = b0->segment(SegmentType::eDesign);
    const StrongRef<PersonA> person = PersonA::make(home, L"Ada"), root = PersonA::make(abroad, L"Ben");
    home->addRoot(person, "Ada");
    abroad->addRoot(root, "Ben");
    person->addFriend(root);
    // Ben is a root of his segment and Cleo isn't, so the removal below is checked for both kinds
    // of target.
    person->addFriend(PersonA::make(abroad, L"Cleo"));
    QV_ASSERT(a0->refdAssets() == 1 && person->getNumberOfFriends() == 2);
    // Removing the reference between the assets must also remove the entity references that depend
    // on it: the friends drop from 2 to 0 without a call on `person`.
    removeReference(a0, b0);
    QV_ASSERT(a0->refdAssets() == 0);
    QV_ASSERT(person->getNumberOfFriends() == 0);
  }
  utils.closeAllOpenedDocuments();
  QV_ASSERT(openDocuments() == openBefore);
}
}
