// Questions about the links below a document.
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Document/DocumentChainVisitor.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/ReferencedDocumentVisitor.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/MissingXRefUtil.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Streams/Json.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"

namespace Qv {
namespace {
class DocumentReferences : public LinkedDocumentsTest {
protected:
  // Opens an assembly: "a" references "b" and "c", and "b" references "c", which references "d".
  Document* openAssembly(ELinkType type = ELinkType::eRequired) {
    make("d");
    make("c", {"d"}, type);
    make("b", {"c"}, type);
    make("a", {"b", "c"}, type);
    return open("a");
  }
  static std::shared_ptr<LinkInfo> link(const Document* from, const wchar_t* name) {
    return LinkMgr::find(from)->linkInfo(name);
  }
  static std::string sorted(Document* document) {
    std::vector<Document*> documents;
    Utility::getTopologicallySortedChildren(document, documents);
    return namesOf(documents);
  }
  static std::set<std::string> chains(Document* root, const Document* target) {
    std::set<std::string> texts;
    const DocumentChainVisitor visitor(root, target, /*editableOnly*/ false, {});
    for (const auto& chain : visitor.refdDocChains()) texts.insert(namesOf(chain));
    return texts;
  }
  static LinkUtility::LinkPredicate named(const wchar_t* name) {
    return [name](const std::shared_ptr<LinkInfo>& candidate) { return candidate->name() == name; };
  }
};

TEST_F(DocumentReferences, WalksEndAlsoInACycleOfLinks) {
  Document *const a = openAssembly(), *const b = partOf(a), *const c = partOf(b), *const d = partOf(c);
  for (int pass = 0; pass < 2; ++pass) {
    EXPECT_EQ(sorted(a), "d c b a");
    EXPECT_EQ(chains(a, nullptr), (std::set<std::string>{"a b c d", "a c d"}));
    EXPECT_EQ(chains(a, b), std::set<std::string>{"a b"});
    EXPECT_EQ(Utility::getDepthOfExternalComponentsInAssembly(a, {}), std::tuple(4, 3));
    EXPECT_EQ(Utility::getDepthOfExternalComponentsInAssembly(a, {ELinkType::eDerived}), std::tuple(1, 0));
    EXPECT_TRUE(LinkUtility::hasLink(a, named(L"d"), /*recursive*/ true));
    EXPECT_FALSE(LinkUtility::hasLink(a, named(L"d"), /*recursive*/ false));
    EXPECT_FALSE(LinkUtility::hasLink(a, named(L"none"), /*recursive*/ true));
    EXPECT_EQ(LinkUtility::getLinksFromDocumentRecursively(a, [](const auto&) { return true; }).size(), 4u + pass);
    EXPECT_FALSE(Utility::hasGatedRefdDoc(a));
    ASSERT_TRUE(LinkMgr::get(d)->createLink(L"up", a, ELinkType::eRequired, EPathType::eAbsolute, true, true));
  }
  d->setGated(true);
  EXPECT_TRUE(Utility::hasGatedRefdDoc(a));
  const auto stopsAtC = [&](const Document* document) { return document == c; };
  EXPECT_EQ(namesOf(ReferencedDocumentVisitor(a, true, true, stopsAtC).referencedDocuments()), "c b a");
  EXPECT_EQ(namesOf(ReferencedDocumentVisitor(a, false, false, {}).referencedDocuments()), "b c");
  EXPECT_TRUE(Utility::hasXRefs(c, /*dirtyOnly*/ false) && !Utility::hasXRefs(d, /*dirtyOnly*/ false));
  EXPECT_TRUE(AssetUtil::assetSorter(a->asset(0u), b->asset(0u)));
  EXPECT_FALSE(AssetUtil::assetSorter(b->asset(0u), a->asset(0u)));
}

TEST_F(DocumentReferences, LinksOfFilesThatAreNotOpenAreRead) {
  make("d");
  make("c", {"d"});
  Status status;
  Document* const c = open("c");
  link(c, L"d")->lineageId(L"lineage");
  EXPECT_TRUE(LinkUtility::hasNonDerivedCloudLink(c, L"lineage"));
  c->markDirty(/*newVersion*/ true);
  ASSERT_TRUE(c->save(status, {}) && c->close());
  make("b", {"c"});
  make("a", {"b"}, ELinkType::eDerived);
  Document* const a = open("a");
  EXPECT_EQ(DocumentMgr::get()->documents(), 1u);
  EXPECT_TRUE(LinkUtility::hasLink(a, named(L"d"), /*recursive*/ true));
  EXPECT_TRUE(LinkUtility::isDesignRefdBy(path("a"), L"lineage"));
  EXPECT_FALSE(LinkUtility::isDesignRefdBy(path("a"), L"other"));
  EXPECT_EQ(LinkUtility::checkIfDerivedLinkAlreadyPresent(a, L"b.design"), link(a, L"b"));
  EXPECT_TRUE(Utility::documentReferencesOthers(path("c")));
  EXPECT_FALSE(Utility::documentReferencesOthers(path("d")));
}

TEST_F(DocumentReferences, ValidationFindsReferencesThatNoLinkBacks) {
  Document *const a = openAssembly(), *const b = partOf(a), *const d = partOf(partOf(b));
  std::wstring report;
  root(a)->child(root(b));
  EXPECT_TRUE(DocumentMgr::get()->validate(report)) << ToHString(report);
  make("unrelated");
  Document* const unrelated = open("unrelated");
  Asset* const second = createAsset(b, L"Second");  // no asset references this one
  second->addAssetRef(unrelated->asset(0u), ELinkType::eRequired, EPathType::eRelative);
  Segment* const design = second->segment(SegmentType::eDesign);
  const StrongRef<Node> user = Node::make(design);
  user->child(root(unrelated));
  design->addRoot(user, "user");
  EXPECT_TRUE(DocumentMgr::get()->validate(report)) << ToHString(report);
  Alerts alerts;
  for (const Document* const target : {d, unrelated}) {
    root(a)->child(root(target));
    EXPECT_FALSE(DocumentMgr::get()->validate(report));
    EXPECT_NE(report.find(L"Invalid cross document references found in document: [" + path("a") + L"]: [Reffing"),
              report.npos);
    EXPECT_EQ(alerts.take().size(), 1u);
  }
  root(a)->child(nullptr);
}

TEST_F(DocumentReferences, ChildIsFoundAmongTheReferencedNotByItsIdentityAlone) {
  Document *const a = openAssembly(), *const copy = partOf(partOf(a, 1));
  Document* const original = open("d");
  const auto find = [&](const Document* from, const std::wstring& version) {
    return Utility::findChildDoc(from->asset(0u), original->identifier(), version, original->asset(0u)->guid());
  };
  ASSERT_NE(copy, original);
  EXPECT_EQ(find(a, L""), copy);
  EXPECT_EQ(find(copy, L""), nullptr);
  copy->url(L"urn:now?version=2");
  EXPECT_EQ(find(a, L"urn:now?version=2"), copy);
  EXPECT_EQ(find(a, L"urn:before?version=1"), nullptr);
  copy->setPropertiesData(JSONNode(R"({"OldVersionUris": ["urn:before?version=1"]})"));
  EXPECT_EQ(find(a, L"urn:before?version=1"), copy);
  Segment* const wanted = copy->asset(0u)->segment(SegmentType::eDesign);
  XSegEntityRef pending(a->asset(0u)->segment(SegmentType::eDesign), copy->identifier(), L"urn:before?version=1",
                        fromUuid(copy->asset(0u)->guid()), wanted->id(), 0, "");
  EXPECT_EQ(pending.targetSegment(/*find*/ true), wanted);
}

TEST_F(DocumentReferences, ReadOnlyReferencesAreFoundBelowEditableOnes) {
  struct ReadOnly : AssetAdapter {
    explicit ReadOnly(Asset* asset) : AssetAdapter(asset) {}
    void onSavePreview() override {}
    bool onSaveThumbnail(const std::wstring&, bool) override { return false; }
    bool xRefReadonly() const override { return true; }
  };
  Document *const a = openAssembly(), *const b = partOf(a), *const c = partOf(b);
  Asset* const d = partOf(c)->asset(0u);
  EXPECT_FALSE(AssetUtil::isReadonlyXRefAsset(a->asset(0u), d));
  new ReadOnly(b->asset(0u));
  EXPECT_EQ(AssetUtil::getReadonlyXRefAsset(a->asset(0u), d), b->asset(0u));
  EXPECT_FALSE(AssetUtil::isReadonlyXRefAsset(a->asset(0u), c->asset(0u)));
}

// ---- Missing references ----

using EReason = LinkMgmtType::EMissingLinkReason;

TEST(MissingXRefs, EachReasonHasItsText) {
  const wchar_t* const unknown = L"The referenced design cannot be found!";
  const std::pair<const wchar_t*, const wchar_t*> cases[] = {
      {LR"({"reason":"archived-proj"})", L"Archived project\nUnarchive project"},
      {LR"({"reason":"archived-proj","projectType":"CONTROLLED"})",
       L"Archived project\nContact the team administrator to unarchive the project."},
      {LR"({"reason":"no-proj-access","projectType":"OPEN","projectName":"P"})",
       L"Insufficient project access: P\nRequest project access from Project Admin."},
      {LR"({"reason":"soft-del"})", L"Design deleted.\nRestore design from recycle bin."},
      {LR"({"reason":"cnt-unavail","userName":"100%"})",
       L"Design not yet available\n100% saved the design, but their upload may not have finished"},
      {LR"({"reason":"insuff-data","parentDesignName":"D"})",
       L"Open parent design D and right-click the unresolved component for more information."},
      {LR"({"reason":"cnt-unavail-config"})",
       L"Configuration upload incomplete: Use <b>Resolve Component</b> to regenerate configurations and upload them to "
       L"the cloud."},
      {LR"({"reason":"SOFT-DEL"})", unknown},
      {LR"({"reason":7})", unknown},
      {L"[", unknown}};
  for (const auto& [json, text] : cases)
    EXPECT_EQ(MissingXRefUtil::missingReasonAndActionUIString(MissingXRefUtil::MissingLinkData(json)), text);

  MissingXRefUtil::MissingLinkData data(L"[1]");
  EXPECT_EQ(data.getReason(), EReason::eNoReason);
  for (std::uint32_t bit = 1; bit <= 8192; bit *= 2) {
    data.setReason(EReason(bit));
    EXPECT_EQ(data.getReason(), bit == 2 ? EReason::eUnknown : EReason(bit));
  }
}

TEST(MissingXRefs, MocksLastUntilTheScriptEnds) {
  using Helper = MissingXRefUtil::MissingXRefMockHelper;
  std::map<std::string, MissingXRefUtil::MissingLinkData> during, after;
  Helper::registerMissingXRefMock(L"urn", {});
  Helper::addMockedMissingXRefsIfAny(during);
  IReplayObserver::notify(&IReplayObserver::onEndReplayScript);
  Helper::addMockedMissingXRefsIfAny(after);
  EXPECT_TRUE(during.contains("urn") && after.empty());
}

TEST(MissingXRefs, CommandSwitchesTheIgnoringOfReferences) {
  for (const wchar_t* const answer : {L"Ignoring XRefs", L"Not ignoring XRefs"})
    EXPECT_EQ(TextCommandMgr::get()->executeCommandWithoutOutput(L"DocumentMgt.ignoreXRefs").message, answer);
}

TEST_F(DocumentReferences, MissingLinkIsFoundThroughAssociativeLinksAndReturns) {
  Document *const a = openAssembly(ELinkType::eAssociative), *const c = partOf(a, 1);
  const auto hasMissing = [&] {
    bool found = false;
    MissingXRefUtil::hasMissingXRefs(a, found);
    return found;
  };
  const std::shared_ptr<LinkInfo> toD = link(c, L"d");
  EXPECT_FALSE(hasMissing());
  MissingXRefUtil::MissingLinkData data;
  data.setReason(EReason::eSoftDeleted);
  toD->unresolvedLinkReasonAndDetails(data);
  toD->addAttribute(MissingXRefUtil::strBUComputeNeeded(), L"true");
  EXPECT_TRUE(hasMissing());
  EXPECT_EQ(MissingXRefUtil::getMissingXRefReason(toD), EReason::eSoftDeleted);
  link(a, L"b")->linkType(ELinkType::eRequired);
  link(a, L"c")->linkType(ELinkType::eRequired);
  EXPECT_FALSE(hasMissing());

  EXPECT_TRUE(MissingXRefUtil::removeUnresolvedAttribute(toD));
  EXPECT_TRUE(MissingXRefUtil::missingReasonAndActionUIString(toD).starts_with(L"Component available\n"));
  toD->setLinkedConfigRowId(L"row");
  EXPECT_TRUE(MissingXRefUtil::missingReasonAndActionUIString(toD).starts_with(L"Reload required\n"));
}

TEST_F(DocumentReferences, FlagsMoveIntoTheTransactorEntityAndAreUndone) {
  make("a");
  Status status;
  Document* const a = DocumentMgr::get()->open(path("a"), status, {});
  MissingXRefUtil::xrefMissing(a, true);
  root(a);
  MissingXRefUtil::xrefMissing(a, false);
  EXPECT_TRUE(MissingXRefUtil::xrefMissing(a));
  a->transactionMgr()->start(L"", L"", Change::eIdentified, {}, {});
  MissingXRefUtil::resetXRefMissing(a);
  MissingXRefUtil::buComputeNeeded(a, true);
  a->transactionMgr()->commit(false);
  EXPECT_TRUE(!MissingXRefUtil::xrefMissing(a) && MissingXRefUtil::buComputeNeeded(a));
  a->transactionMgr()->undo(nullptr);
  EXPECT_TRUE(MissingXRefUtil::xrefMissing(a) && !MissingXRefUtil::buComputeNeeded(a));
}
}
}
