// New documents, assets and their sample data.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/PeopleSamples.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/TestSupport/UnitTestUtils.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Commands/UnitTest.h"

namespace Qv {
namespace {
// Runs a create command, and returns the document that it makes; null when it fails.
Document* createBy(const std::wstring& line, const std::wstring& path) {
  // A failed command shows only in this count: if it's the same after the command, no document was
  // made. What the command itself reports isn't looked at.
  const unsigned documents = DocumentMgr::get()->documents();
  TextCommandMgr::get()->executeCommandWithoutOutput(line, true);
  if (DocumentMgr::get()->documents() == documents) return nullptr;
  // The new document is taken to be the last in the manager's list. With three open before, that
  // is index 3.
  Document* const document = DocumentMgr::get()->document(DocumentMgr::get()->documents() - 1);
  // An empty path leaves the document with the path it has. If it has none, createSampleData will
  // later do nothing for it.
  if (!path.empty()) document->path(path);
  return document;
}

// The objects are static locals, so the first call constructs them, later calls do nothing, and
// they last until the program ends. The asset type must come before the segment types, which take
// its address. The document type and the asset type refer to each other by identifier text, so
// these texts must be kept the same.
void registerTxnTestTypes() {
  static DocumentType documentType("TxnTestDocType", L".txn", L"TxnTestDocType",
                                   L"Document Level Transaction Test Document Type", "TxnTestAssetTypeId",
                                   "TxnTestAssetType", nullptr, nullptr);
  static AssetType assetType(L"TxnTestAssetType", "TxnTestAssetTypeId", "", "", "TxnTestDocType",
                             {SegmentType::eBrowser, SegmentType::eDesign, SegmentType::eZOR}, /*hidden*/ true, nullptr,
                             /*builtIn*/ true);
  static SegmentType design(&assetType, SegmentType::eDesign, /*transacting*/ true);
  static SegmentType browser(&assetType, SegmentType::eBrowser, /*transacting*/ true);
  static SegmentType zor(&assetType, SegmentType::eZOR, /*transacting*/ true);
}
}

void UnitTestUtils::fillDocument(Document* document, int numAssets, bool withSample,
                                 const std::function<void()>& createAsset) {
  // Lives to the end of the function, so it also spans the assets that createAsset makes.
  const AutoSaveDisabler noAutoSave(document);
  Asset* const asset0 = document->asset(0u);
  // The caller must pass a document whose first asset exists already and is active. That asset
  // gets the same segments and sample as the ones added below.
  QV_ASSERT_AS("pDoc->activeAsset() == pAsset0", document->activeAsset() == asset0);
  asset0->initDefaultSegments();
  if (withSample) createSampleData(asset0);
  // Asset 0 counts towards numAssets, so 3 means two calls. With 0 or 1 there is no call, and 0
  // then fails the last assertion, since asset 0 is still there. The callback returns nothing, so
  // an asset that couldn't be made also shows only in that assertion.
  for (int i = 1; i < numAssets; ++i) createAsset();
  document->activeAsset(asset0);
  QV_ASSERT(document->assets() == static_cast<unsigned>(numAssets));
}

Document* UnitTestUtils::createDocument(const std::string& assetTypeId, const std::wstring& path, int numAssets,
                                        bool withSample) {
  Document* const document = createBy(L"Document.Create " + ToIString(assetTypeId), path);
  // A failed command gives null without an assertion here, unlike in createServerDocument. The
  // further assets are made by direct calls in createNewAsset, not by commands.
  if (document)
    fillDocument(document, numAssets, withSample,
                 [&] { createNewAsset(document, assetTypeId, /*hidden*/ false, withSample); });
  return document;
}

Document* UnitTestUtils::createServerDocument(const std::string& assetTypeId, const std::wstring& path, int numAssets,
                                              bool withSample) {
  Document* const document = createBy(L"DocumentMgt.Create " + ToIString(assetTypeId), path);
  // The assertion's value is used as the condition. It is raised for a null document too, and a
  // document with another number of assets is returned as it is, without being filled.
  if (QV_ASSERT_AS("pDoc->assets() == 1", document && document->assets() == 1))
    fillDocument(document, numAssets, withSample,
                 [&] { createServerAsset(document, nullptr, withSample, assetTypeId); });
  return document;
}

Document* UnitTestUtils::createServerDocument(const std::wstring& assetTypeId, const std::wstring& path, int numAssets,
                                              bool withSample) {
  return createServerDocument(ToHString(assetTypeId), path, numAssets, withSample);
}

Document* UnitTestUtils::createServerDocument(const std::wstring& path, int numAssets, bool withSample) {
  return createServerDocument(AssetType::unitTestAssetType()->identifier(), path, numAssets, withSample);
}

Document* UnitTestUtils::createServerTxnDocument(const std::wstring& path, int numAssets, bool withSample) {
  // The types must exist before the create command below looks for the identifier.
  registerTxnTestTypes();
  return createServerDocument("TxnTestAssetTypeId", path, numAssets, withSample);
}

Asset* UnitTestUtils::createNewAsset(Document* document, const std::string& assetTypeId, bool hidden, bool withSample) {
  const AutoSaveDisabler noAutoSave(document);
  AssetType* const type = AssetTypeMgr::get()->assetType(assetTypeId);
  if (!QV_CHECK(type)) return nullptr;
  // The name is chosen and both counts are read before the asset exists, since the assertions
  // compare against the state before it.
  const std::wstring name = document->uniqueAssetName(type);
  const unsigned numAssetsOrig = document->assets(), numHiddenAssetsOrig = document->hiddenAssets();
  Asset* asset = nullptr;
  if (hidden) {
    // A hidden asset is created with the document's active asset, so it matters which one is
    // active at the time of the call. In createServerAsset the caller names the parent instead.
    asset = Asset::createHidden(document, document->activeAsset(), name, type, nullptr);
    QV_ASSERT_AS("pDocument->hiddenAssets() == numHiddenAssetsOrig + 1",
                 document->hiddenAssets() == numHiddenAssetsOrig + 1);
  } else {
    asset = Asset::create(document, name, type);
    QV_ASSERT_AS("pDocument->assets() == numAssetsOrig + 1", document->assets() == numAssetsOrig + 1);
  }
  // The assertions above don't leave the function, so a failed creation is caught here.
  if (!asset) return nullptr;
  asset->initDefaultSegments();
  if (withSample) createSampleData(asset);
  return asset;
}

// Makes the asset by a command. A parent makes it a hidden asset, and an empty type identifier
// stands for the unit test type.
Asset* UnitTestUtils::createServerAsset(Document* document, Asset* parent, bool withSample,
                                        const std::string& assetTypeId) {
  const AutoSaveDisabler noAutoSave(document);
  const unsigned numAssetsOrig = document->assets(), numHiddenAssetsOrig = document->hiddenAssets();
  // This must come before the line is built, because the command names the document by its path.
  givePath(document);
  const AssetType* const unitTestType = AssetType::unitTestAssetType();
  std::wstring line = L"AssetMgt.Create " + Strings::quoteForSpace(document->path()) + L' ' +
                      ToIString(assetTypeId.empty() ? unitTestType->identifier() : assetTypeId);
  // For a hidden asset the line goes on with the new asset's name, the switch and the parent's
  // name, as in "NewName /Hidden ParentName".
  if (parent) line += L' ' + document->uniqueAssetName(unitTestType) + L" /Hidden " + parent->name();
  succeeds(line);

  // Whether the command worked is judged by the count that should have grown, not by the result of
  // succeeds.
  const bool made = parent
                        ? QV_ASSERT_AS("pDoc->hiddenAssets() == numHiddenAssetsOrig + 1",
                                       document->hiddenAssets() == numHiddenAssetsOrig + 1)
                        : QV_ASSERT_AS("pDoc->assets() == numAssetsOrig + 1", document->assets() == numAssetsOrig + 1);
  if (!made) return nullptr;
  // A new asset stands at the end of its list, so the old count is its index. With two assets
  // before, it is number 2.
  Asset* const asset = parent ? document->hiddenAsset(numHiddenAssetsOrig) : document->asset(numAssetsOrig);
  // Checked before the segments and the sample are added, so that the command alone must have made
  // the document dirty.
  QV_ASSERT(document->isDirty(/*askAdapters*/ false));
  asset->initDefaultSegments();
  if (withSample) createSampleData(asset);
  return asset;
}

bool UnitTestUtils::activateAsset(Asset* asset) {
  return succeeds(L"Asset.Activate " + asset->name() + L' ' + Strings::quoteForSpace(asset->document()->path()));
}

bool UnitTestUtils::activateDesignAsset(Document* document) {
  Asset* const asset = document->findAsset("OrvidaAssetType");
  // Without such an asset the result is false, and no command is run.
  return asset && activateAsset(asset);
}

bool UnitTestUtils::createComponentStructure(Asset* asset, const std::wstring& name, bool multiAsset,
                                             bool multiDocument, bool multiBody, int first, int second) {
  const AutoSaveDisabler noAutoSave(asset->document());
  // The command line below names no asset, so the right one has to be active first.
  if (!activateAsset(asset)) return false;
  // The second number is written first: first = 2 and second = 5 give "Orvida.Eights 5 2".
  std::wstring line = formatText(L"Orvida.Eights %1% %2%", second, first);
  // A name takes precedence over multiBody, and multiDocument over multiAsset. With the name "A"
  // and all three flags set, the line ends in " A /MultiDocument".
  if (!name.empty())
    line += L' ' + name;
  else if (multiBody)
    line += L" /MultiBody";
  if (multiDocument)
    line += L" /MultiDocument";
  else if (multiAsset)
    line += L" /MultiAsset";
  const bool made = succeeds(line);
  // Done even when the command has failed. The result still tells the caller about the failure.
  asset->markDirty(/*newRevision*/ true);
  return made;
}

// ---- Samples ----

void UnitTestUtils::createSampleData(Asset* asset) {
  // The command finds the document by its path, so without one there is no sample and no alert.
  // Callers that need the sample must give the document a path first.
  const std::wstring& path = asset->document()->path();
  if (path.empty()) return;
  succeeds(L"MemberSet.CreateEmployeeSample " + Strings::quoteForSpace(path) + L' ' + asset->name());
  asset->markDirty(/*newRevision*/ true);
}

void UnitTestUtils::changeSampleData(Asset* asset) {
  const std::wstring& path = asset->document()->path();
  // Unlike createSampleData, this raises an alert, since a change without a path can't reach the
  // sample.
  if (path.empty()) {
    QV_ALERT("Empty document path.");
    return;
  }
  succeeds(L"MemberSet.ChangeEmployeeSample " + Strings::quoteForSpace(path) + L' ' + asset->name() + L" 1.2");
  asset->markDirty(/*newRevision*/ true);
}

// Walks down from the root entity of the design segment. The order in each manages() list decides
// which ref gets which person, so it must match the order in which the sample is built.
void UnitTestUtils::getDataInAsset(const Asset* asset, StrongRef<Manager>& manager1, StrongRef<Manager>& manager2,
                                   StrongRef<Worker>& worker1, StrongRef<Worker>& worker2, StrongRef<Worker>& worker3) {
  const Segment* const segment = asset->segment(SegmentType::eDesign);
  // Pass the refs in empty: without a design segment manager1 keeps its old value, and after an
  // early return so do the refs not yet reached.
  if (segment) manager1 = segment->rootEntity(PeopleSamples::topManagerRoot);
  if (!QV_CHECK(manager1) || !QV_CHECK(manager1->manages().size() == 2)) return;
  manager2 = manager1->manages()[0];
  worker1 = manager1->manages()[1];
  // A missing worker is reported but doesn't end the walk, because the rest hangs on manager2.
  QV_CHECK(worker1);
  if (!QV_CHECK(manager2) || !QV_CHECK(manager2->manages().size() == 2)) return;
  worker2 = manager2->manages()[0];
  worker3 = manager2->manages()[1];
  QV_CHECK(worker2);
  QV_CHECK(worker3);
}
}
