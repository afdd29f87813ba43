/*
 * Checks what a saved package holds after a round trip through disk. One test saves samples with a
 * feature flag on and off and looks at which browser segments were written. The other builds a
 * root document that refers to five others, and compares its reference table before the close and
 * after the reopening. Both drive the application by text commands, so they depend on which
 * documents are open at each step. The registration of the test types is independent of them.
 */
#include "DataModel/Segment/UnitTests/SegmentUnitTests.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Utility/TestSupport/UnitTestUtils.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TestFiles.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Objects/MetaType.h"

namespace Qv {
namespace {
// Runs one sample through open, save under a new name, close and reopen. The sample itself must
// have no browser segment on disk, so that one found in the copy can only come from this save.
void testSegmentationOnSample(UnitTest* test, const TestSampleFile& sample, bool enableOrvidaSegmentation) {
  UnitTestUtils utils(test, false);
  Document* document = utils.openDocument(sample.toQuotedString(), /*fullyInitialize*/ true);
  if (!QV_ASSERT(document)) return;
  for (unsigned i = 0; i < document->assets(); ++i)
    if (const Segment* const browser = document->asset(i)->segment(SegmentType::eBrowser))
      if (!QV_ASSERT_AS("!pLegacyBrowserSeg->existsOnDisk()", !browser->existsOnDisk())) return;

  // The flag is in force just for the save and reset right after it, with no return in between, so
  // a failed assertion can't leave it set for later tests.
  FlagsManager::get()->setFeatureValue("design-performance-segmentation", enableOrvidaSegmentation);
  const TestSampleFile savedAs(sample.toQuotedString() + L"_SaveAs.ovx");
  utils.saveDocumentAs(document, savedAs, /*binary*/ true, /*waitForUpload*/ false);
  FlagsManager::get()->resetFeatureValue("design-performance-segmentation");
  test->executeTextCommand(L"VeClientCommands.CloseDocumentCmd");

  // The old pointer belongs to the document closed above, so it is replaced before the checks read
  // the saved copy.
  document = utils.openDocument(savedAs.toQuotedString(), /*fullyInitialize*/ true);
  if (!QV_ASSERT(document)) return;
  QV_ASSERT(document->activeAsset()->segment(SegmentType::eBrowser));  // otherwise the test would check nothing
  for (unsigned i = 0; i < document->assets(); ++i) {
    const Segment* const browser = document->asset(i)->segment(SegmentType::eBrowser);
    if (!browser) continue;
    // Only Orvida assets follow the flag: with it on their segment must be on disk, with it off it
    // must not. Assets of other add-ins must have none on disk in either case.
    if (browser->segmentType()->addIn() == "Orvida")
      QV_ASSERT_AS("pSaveAsBrowserSeg->existsOnDisk() == bEnableOrvidaSegmentationFF",
                   browser->existsOnDisk() == enableOrvidaSegmentation);
    else
      QV_ASSERT_AS("!pSaveAsBrowserSeg->existsOnDisk()", !browser->existsOnDisk());
  }
  test->executeTextCommand(L"VeClientCommands.CloseDocumentCmd");
}

// The table of the design segment of the first asset; null when the document is not open.
XSegRefTable* designTable(const std::wstring& path) {
  const Document* const document = DocumentMgr::get()->document(path);
  if (!QV_ASSERT_AS("pRootDoc", document)) return nullptr;
  Segment* const segment = document->asset(0u)->segment(SegmentType::eDesign);
  XSegRefTable& table = segment->impl()->xSegRefTable();
  // The table must point back to the segment through which it was reached.
  QV_ASSERT_AS("xSegRefTable.owningSeg() == pRootSeg", table.owningSeg() == segment);
  return &table;
}

// Reads each item by its index into separate fields, compares them with the item's getters, then
// passes the same fields to findOrAdd. That must find the existing entry, so the index stays the
// same and the table doesn't grow.
void checkLookups(XSegRefTable& table) {
  // A copy, so the loop and the expected size don't depend on the table while findOrAdd works on
  // it.
  const XSegRefTable::Items xSegRefItems2 = table.xSegRefItems();
  for (const auto& [index, xSegRefItem] : xSegRefItems2) {
    std::wstring linkName, strTargetDocGuid, strTargetDocUrn, strTargetAssetGuid;
    unsigned targetSegId = 0;
    table.item(index, linkName, strTargetDocGuid, strTargetDocUrn, strTargetAssetGuid, targetSegId);
    QV_ASSERT(linkName == xSegRefItem.linkName());
    QV_ASSERT(strTargetDocGuid == xSegRefItem.strTargetDocGuid());
    QV_ASSERT(strTargetDocUrn == xSegRefItem.strTargetDocUrn());
    QV_ASSERT(strTargetAssetGuid == xSegRefItem.strTargetAssetGuid());
    QV_ASSERT(targetSegId == xSegRefItem.targetSegId());
    const uint64 newIndex =
        table.findOrAdd(linkName, strTargetDocGuid, strTargetDocUrn, strTargetAssetGuid, targetSegId);
    QV_ASSERT(index == newIndex);
    QV_ASSERT(xSegRefItems2.size() == table.xSegRefItems().size());
  }
}
}

void registerTestMetaTypes() {
  struct TestMetaType : MetaType {
    explicit TestMetaType(const char* name, const MetaType* base = nullptr)
        : MetaType(UniqueString::find(name, true), name, 0, base ? base->identifier() : nullptr) {}
  };
  // Static, so the types are constructed on the first call only and last until the process ends.
  // The bases come before the derived types, whose constructors read the identifier of their base.
  static TestMetaType base2("TestBase2"), base5("TestBase5"), derived3("TestDer3", &base2),
      derived4("TestDer4", &base5), type0("TestType0"), type1("TestType1");
}

// Four samples, each with the flag on and then off, make eight runs.
void TestSegmentationUnitTest::run() {
  for (const wchar_t* const name :
       {L"BrepSelectionUtilGetTangentialSnapsCone.ovx", L"3DMill_1.ovx", L"simboltconnector.ovx", L"SampleDesign4.ovx"})
    for (const bool enabled : {true, false}) testSegmentationOnSample(this, TestSampleFile(name), enabled);
}

void TestXSegRefTableUnitTest::run() {
  constexpr std::size_t refdDocumentNumber = 5;
  UnitTestUtils utils(this, false);
  const ReferenceSpecificVersionSwitch originalsAreOpened(false);
  // Creates a document, saves it under a scratch name and leaves it open, as the lookup by path
  // and the commands below need it.
  const auto makeDocument = [this](const std::wstring& name) {
    const TestScratchFile file(name, /*startClean*/ true, false);
    executeTextCommand(L"Document.Create OrvidaAssetType");
    executeTextCommand(L"DocumentMgt.Save " + file.toQuotedString() + L" /Binary");
    return file;
  };
  std::vector<TestScratchFile> referenced;
  for (std::size_t i = 0; i < refdDocumentNumber; ++i) {
    referenced.push_back(makeDocument(formatText(L"multiThreadRfdDoc%1%.ovx", i)));
    const Document* const document = DocumentMgr::get()->document(referenced.back().toString());
    if (!QV_ASSERT_AS("pRefdDocument", document) || !QV_ASSERT_AS("pRefdDocAsset", document->assets() != 0)) return;
  }
  // Made after the referenced documents, so that it is the active one when the instances are
  // created.
  const TestScratchFile root = makeDocument(L"multiThreadRootDoc.ovx");
  for (const TestScratchFile& file : referenced)
    executeTextCommand(L"ActiveComponentData.CreateInstance /XDocument Orvida " + file.toQuotedString());
  // makeDocument saved the root while it was still empty; this save writes the instances too.
  executeTextCommand(L"DocumentMgt.Save /DirtyAssets " + root.toQuotedString() + L" /Binary");
  const XSegRefTable* const saved = designTable(root);
  if (!saved) return;
  // Copied, since the table must not be touched once its document is closed below.
  const XSegRefTable::Items xSegRefItems1 = saved->xSegRefItems();
  // One instance of each of five different documents must give five items.
  QV_ASSERT(xSegRefItems1.size() == refdDocumentNumber);

  utils.closeAllOpenedDocuments();
  executeTextCommand(L"Document.Open " + root.toQuotedString());
  XSegRefTable* const loaded = designTable(root);
  if (loaded && QV_ASSERT_AS("xSegRefItem1.second == xSegRefItem2.second", loaded->xSegRefItems() == xSegRefItems1))
    checkLookups(*loaded);
}
}
