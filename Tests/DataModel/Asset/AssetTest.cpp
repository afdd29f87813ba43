/*
 * Checks how assets behave inside their documents: how their types are found, how references order
 * them, and what undo, erasing and closing leave behind. Most tests walk one document through a
 * chain of steps, where each expectation depends on the steps before it. Names are joined into one
 * string, so that an order of assets can be compared at a glance. Two tests hook into entities to
 * observe or disturb the moments at which the data model calls them.
 */
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/DataModelUuidGenerator.h"
#include "Platform/Base/Text.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/DataModel/entity/Node.h"

namespace Qv {
using AssetTest = DocumentsTest;

// A start counts if it fits one type alone, whatever its case. "SheetP" fits both types and
// "SheetPipes" is longer than either identifier, so neither finds anything. The exact search by
// assetType() does respect case.
TEST_F(AssetTest, TypesAreFoundByTheStartOfTheirIdentifier) {
  const AssetType plate(L"", "SheetPlate", "", "", "", {}, false, nullptr, false);
  const AssetType pipe(L"", "SheetPipe", "", "", "", {}, false, nullptr, false);
  const auto best = [](const char* start) { return AssetTypeMgr::get()->bestAssetType(start); };
  EXPECT_EQ(best("sheetpl"), &plate);
  EXPECT_EQ(best("SHEETPIPE"), &pipe);
  EXPECT_EQ(best("SheetP"), nullptr);
  EXPECT_EQ(best("SheetPipes"), nullptr);
  EXPECT_EQ(AssetTypeMgr::get()->assetType("sheetpipe"), nullptr);
}

TEST_F(AssetTest, MigrationIsSwitchedOffForReleasesAndBuilds) {
  struct Type : AssetType {
    Type() : AssetType(L"", "VersionedType", "", "", "", {}, false, nullptr, false) {}
    using AssetType::allowMigration;
  } type;
  // Lists those of five sample versions that are switched off, so that each step below shows its
  // whole effect.
  const auto disallowed = [&] {
    std::string versions;
    for (const char* const version : {"2.1.0", "2.1.5", "2.1.6", "2.2.0", "3.0.1"})
      if (type.migrationDisallowed(version)) versions += std::string(version) + " ";
    return versions;
  };
  type.disallowMigration("2.1.5");
  EXPECT_EQ(disallowed(), "2.1.5 ");
  // A version that ends in 0 stands for its whole release: "2.1.0" also covers 2.1.5 and 2.1.6,
  // but not 2.2.0.
  type.disallowMigration("2.1.0");
  EXPECT_EQ(disallowed(), "2.1.0 2.1.5 2.1.6 ");
  // This takes back the entry for the release. The one for 2.1.5 was made separately and stays.
  type.allowMigration("2.1.0");
  // With two versions the range between them is switched off. Its end covers a whole release too,
  // so 3.0.1 is included.
  type.disallowMigration("2.1.6", "3.0.0");
  EXPECT_EQ(disallowed(), "2.1.5 2.1.6 2.2.0 3.0.1 ");
  // Allowing one build cuts it out of the range and leaves the rest of the range switched off.
  type.allowMigration("2.1.6");
  EXPECT_EQ(disallowed(), "2.1.5 2.2.0 3.0.1 ");
}

// The assets refer to each other: a to b and c, and both to d. This fixes their order.
TEST_F(AssetTest, ReferencesOrderAssets) {
  Document* const document = createDocument();
  Asset* const a = createAsset(document, L"a");
  Asset* const b = createAsset(document, L"b");
  Asset* const c = createAsset(document, L"c");
  Asset* const d = createAsset(document, L"d");
  const auto refer = [](Asset* from, Asset* to) {
    return from->addAssetRef(to, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
  };
  const auto names = [](const auto& assets) {
    std::wstring names;
    for (const Asset* const asset : assets) names += asset->name();
    return names;
  };
  // The pair a to b comes twice. The second time adds a use to the existing reference instead of a
  // second reference.
  for (const auto& [from, to] : {std::pair(a, b), {a, c}, {b, d}, {c, d}, {a, b}}) ASSERT_TRUE(refer(from, to));
  EXPECT_EQ(a->xAssetRef(b)->useCount(), 2u);
  // This would close the cycle a, b, d, a. A reference of an asset to itself is refused as well.
  EXPECT_FALSE(refer(d, a));
  EXPECT_FALSE(refer(a, a));

  std::vector<Asset*> assets{d, b, a, c};
  EXPECT_TRUE(AssetUtil::sortAssets(assets));
  // Nothing orders b and c between themselves, so just the two ends are certain.
  EXPECT_EQ(names(assets).front(), L'a');
  EXPECT_EQ(names(assets).back(), L'd');
  // A referrer closes before what it refers to. Between b and c the given order decides, and there
  // c comes first.
  EXPECT_EQ(names(AssetUtil::sortedForClose({d, c, b, a})), L"acbd");
  // The call replaces the former contents of the vector: four assets are in it before and four
  // after.
  a->refdAssets(assets, /*direct*/ false, /*includeSelf*/ true, /*skipAuxiliary*/ true);
  EXPECT_EQ(names(assets), L"abcd");
  // The visitor lists an asset after those that it references: from a it goes to b and on to d,
  // which gives d, b, then c, whose d is already listed, and a at last.
  EXPECT_EQ(names(AssetVisitor(a, true, true).referencedAssets()), L"dbca");

  const AssetDependencyMgr& dependencies = AssetDependencyMgr::get();
  // The two questions take their arguments in opposite order: the referrer comes first in one and
  // last in the other.
  EXPECT_TRUE(dependencies.isAssetReferenced(a, d) && dependencies.isInConeOfReference(d, a));
  EXPECT_FALSE(dependencies.isInConeOfReference(b, c));
  // With force the reference goes although it has two uses.
  a->removeAssetRef(a->xAssetRef(b), /*force*/ true);
  EXPECT_TRUE(dependencies.isAssetReferenced(a, d));  // a still references d through c
  EXPECT_FALSE(dependencies.isAssetReferenced(a, b));
  std::wstring report;
  EXPECT_TRUE(dependencies.validateAssetDependencies(report)) << report.c_str();

  // When this call begins, a still refers to c and c to d, so these two stay.
  EXPECT_EQ(DocumentMgr::get()->closeUnreferencedAssets(), 3u);  // these are the first asset of the document, a and b
  EXPECT_EQ(document->assets(), 2u);
  EXPECT_EQ(document->activeAsset(), c);
  Asset* const hidden = Asset::createHidden(document, c, L"hidden", assetType(), nullptr);
  // A hidden asset can't refer to its parent, while the parent can refer to it. From d to c there
  // would be a cycle, because c refers to d.
  EXPECT_FALSE(refer(hidden, c) || refer(d, c));
  EXPECT_TRUE(refer(c, hidden) && c->removeAssetRef(hidden));
  // A file may hold such a cycle all the same. The document must not close the parent first, which is locked.
  EXPECT_TRUE(hidden->impl()->addAssetRef(c, L"", c->guid(), {}, 1, LinkMgmtType::ELinkType::eRequired, {}));
  Status status;
  d->markForDelete(status);  // c still refers to d
  EXPECT_TRUE(document->close());
}

// Like a drawing whose view shows an entity of another sheet.
TEST_F(AssetTest, AnUndoBringsBackAReferenceBeforeItsDeletedTarget) {
  using EntityTests::Hooked;
  Document* const document = createDocument();
  Asset* const sheet = document->asset(0u);
  Asset* const shown = createAsset(document, L"shown");
  Segment* const design = sheet->segment(SegmentType::eDesign);
  // The entity plays the view: it makes the sheet's reference when it is created and takes it away
  // before it is deleted.
  Hooked::told = [&](const std::string& hook) {
    if (hook == "postCreation")
      sheet->addAssetRef(shown, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
    if (hook == "preDeletion") sheet->removeAssetRef(shown);
  };
  TransactionMgr* const history = document->transactionMgr();
  const auto edit = [&](const std::function<void()>& change) {
    history->start(L"Edit");
    change();
    history->commit();
  };
  edit([&] { design->addRoot(Hooked::make(design), "view"); });
  Status status;
  edit([&] { shown->markForDelete(status); });
  edit([&] { design->removeRoot("view"); });
  EXPECT_FALSE(sheet->xAssetRef(shown));
  // The first undo restores the view while the asset that it shows is still deleted. The second
  // one restores that asset, and by then the reference has to be there.
  history->undo();
  history->undo();
  EXPECT_TRUE(sheet->xAssetRef(shown));
  // The hook is static and holds references to locals of this test, so it must be emptied before
  // they go.
  Hooked::told = nullptr;
}

TEST_F(AssetTest, NoTwoHaveOneIdentifier) {
  Document* const document = createDocument();
  const auto make = [&] {
    // The same seed gives the same identifier each time, so a second asset collides with the
    // first.
    auto generator = std::make_unique<DataModelUuidGenerator>(L"seed");
    Asset* const made = Asset::create(document, L"made", assetType(), generator.get());
    // Only a created asset takes the generator over. After a refusal it still belongs to this
    // function, which deletes it.
    if (made) (void)generator.release();
    return made;
  };
  Asset* const first = make();
  ASSERT_TRUE(first);
  {
    Alerts alerts;
    EXPECT_FALSE(make());
    EXPECT_EQ(alerts.take().size(), 1u);
  }
  Status status;
  // Erasing the asset frees its identifier for the next one.
  first->erase(status);
  EXPECT_TRUE(make());
}

TEST_F(AssetTest, EntitiesThatWerePutOffAreCompletedAfterAFailure) {
  // Each call appends the entity's number. The first pass gives "0" and "01", where it throws. The
  // second resumes with entity 1, "011", and then entity 2, "0112", which isn't ready. The third
  // repeats entity 2 alone and ends with "01122".
  struct Late : EntityTests::Node {
    Late(Segment* segment, std::string& calls) : Node(segment, std::wstring()), calls(calls) {}
    bool onFinalizeInitialization() override {
      calls += std::to_string(id());
      if (calls == "01") throw Exception(L"No licence");
      return calls != "0112";  // the last entity needs two tries
    }
    std::string& calls;
  };
  std::string calls;
  Asset* const asset = createDocument()->asset(0u);
  std::vector<StrongRef<Late>> entities;
  for (int i = 0; i < 3; ++i) {
    entities.push_back(created(new Late(asset->segment(SegmentType::eDesign), calls)));
    asset->addEntityToInitializeLater(entities.back());
  }
  EXPECT_THROW(asset->finalizeInitialization(), Exception);
  for (int i = 0; i < 2; ++i) asset->finalizeInitialization();
  EXPECT_EQ(calls, "01122");
}

// The document's own entity lies in one of its assets, and moves when that is deleted.
TEST_F(AssetTest, ADocumentOutlivesItsLastAsset) {
  Document* const document = createDocument();
  createAsset(document, L"second");
  Alerts alerts;
  EXPECT_EQ(DocumentMgr::get()->closeUnreferencedAssets(), 2u);
  EXPECT_EQ(alerts.take(), std::vector<std::wstring>{L"Test::TestMgr::get()->testing()"});  // and no alert about a leak
  EXPECT_EQ(document->assets(), 0u);
  EXPECT_EQ(document->activeAsset(), nullptr);
  document->transactionMgr()->start(L"New asset", L"", Change::eIdentified, L"", L"");
  createAsset(document, L"third");
  document->transactionMgr()->commit(/*handOverChildren*/ false);
  // This is a reference to the document's own pointer, so each check below sees its present value:
  // null after the undo and set again after the redo.
  const auto& entity = document->impl()->docTransactorEntity();
  EXPECT_TRUE(entity && entity->asset() == document->asset(0u));
  document->transactionMgr()->undo(nullptr);
  EXPECT_EQ(document->assets(), 0u);
  EXPECT_FALSE(entity);
  document->transactionMgr()->redo(nullptr);
  EXPECT_TRUE(entity && entity->asset() == document->asset(0u));
  // The document is empty again here, so the copy below has to give the entity a new home, this
  // time without a transaction of its own.
  document->transactionMgr()->undo(nullptr);
  Document* const source = createDocument();
  Status status;
  DocumentMgr::get()->copyAssetsToDocument({source->asset(0u)}, document, status, false, false, false, nullptr);
  EXPECT_TRUE(entity && entity->asset() == document->asset(0u));
  EXPECT_TRUE(document->close());
}
}
