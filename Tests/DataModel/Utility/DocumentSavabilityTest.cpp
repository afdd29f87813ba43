#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/ICollaborationDataStore.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Offline/ROInspectors.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/DocumentSavability.h"
#include "Platform/Base/Text.h"
#include "Tests/CloudFolder.h"
#include "Tests/DataModel/Documents.h"

#include <functional>

namespace Qv {
namespace {
struct ReadOnlyInTheCloud : IROInspector {
  bool isReadOnly() const override { return true; }
  ROType roType() const override { return ROType::eFolderPermission; }
};

// Plays what the application knows of the designs of a test. The store is installed once and stays.
struct Collaboration : ICollaborationDataStore, ICloudBrowserUtilities {
  static Collaboration& installed() {
    static Collaboration store;
    [[maybe_unused]] static const bool once = init([] { return &store; });
    return store;
  }
  using ICollaborationDataStore::isReservationSatisfied;
  using ICollaborationDataStore::isReservedBySomeoneElse;
  bool isReservationSatisfied(const Document* document) override { return document != free && document != taken; }
  bool isReservedBySomeoneElse(const Document* document) override { return document == taken; }
  bool isPartOfActiveBundle(Lineage lineage) override { return bundled && lineage == ToHString(bundled->lineageUrl()); }
  bool isCrossTeamDesign(const std::wstring& path) const override { return foreign && path == foreign->path(); }
  void forget() { free = taken = bundled = foreign = nullptr; }

  const Document *free = nullptr, *taken = nullptr, *bundled = nullptr, *foreign = nullptr;
};

// The tests begin with the saved assembly top -> sub -> part.
class DocumentSavabilityTest : public DocumentsTest {
protected:
  DocumentSavabilityTest() {
    save(part);
    CloudFolder::reference(sub, part);
    save(sub);
    CloudFolder::reference(top, sub);
    save(top);
  }
  static void save(Document* document) {
    Status status;
    EXPECT_TRUE(document->save(status, nullptr));
  }

  CloudFolder cloud;
  Document* const part = CloudFolder::create(assetType(), "part");
  Document* const sub = CloudFolder::create(assetType(), "sub");
  Document* const top = CloudFolder::create(assetType(), "top");
};
}

TEST_F(DocumentSavabilityTest, AReadOnlyPartBlocksItsAssemblyOnceItIsDirty) {
  using namespace Utility;
  UnsavableReason reason{};
  EXPECT_EQ(documentSavableState(nullptr, reason), ESaveStatus::eNoSaveNeeded);
  EXPECT_EQ(documentSavableState(top, reason), ESaveStatus::eNoSaveNeeded);
  part->impl()->readOnlyInspectors().push_back(std::make_unique<ReadOnlyInTheCloud>());
  EXPECT_FALSE(std::get<bool>(isForceSaveRequiredForGivenSimulatedDirtyDocs(top, {part})));
  for (Document* const document : {sub, top}) document->markDirty(false);
  EXPECT_EQ(isDocumentSavable(top, reason), ESaveStatus::eSavable);
  EXPECT_TRUE(std::get<bool>(isAssemblySavableForGivenSimulatedDirtyDocs(top, {})));

  const SaveReasons blockers{{part, UnsavableReason::eReadOnly}};
  const ReadOnlyDesignsContext context{{sub, blockers}, {top, blockers}};
  EXPECT_EQ(isAssemblySavableForGivenSimulatedDirtyDocs(top, {part}),
            std::tuple(false, UnsavableReason::eChildReadOnly, context));
  EXPECT_EQ(isForceSaveRequiredForGivenSimulatedDirtyDocs(top, {part}),
            std::tuple(true, std::vector{sub, top}, context));

  part->markDirty(false);
  EXPECT_EQ(isDocumentSavable(top), std::tuple(ESaveStatus::eUnsavable, UnsavableReason::eChildReadOnly, blockers));
  std::vector<const Document*> savable, unsavable{nullptr};
  EXPECT_EQ(getSavableDocuments(top, savable, unsavable, false), context);
  EXPECT_EQ(unsavable, (std::vector<const Document*>{part, sub, top, nullptr}));
  SaveReasons reasons;
  EXPECT_TRUE(getSavableDocuments(top, reasons, /*saveAsLatest*/ true).empty());
  EXPECT_EQ(reasons.front(), (SaveReasons::value_type{part, UnsavableReason::eDirtyReference}));
  Status status;
  EXPECT_FALSE(top->saveAsLatest(status, nullptr));
  EXPECT_NE(status.toString().find(L"it is referenced and has changes"), std::wstring::npos);
  EXPECT_EQ(status.toString().find(L"Unknown"), std::wstring::npos);
}

TEST_F(DocumentSavabilityTest, ReasonsReachParentsAndNewChildren) {
  using enum UnsavableReason;
  using Utility::SaveReasons;
  Collaboration& store = Collaboration::installed();
  ICloudBrowserUtilities* const former = ICloudBrowserUtilities::replace(&store);
  Document* const added = CloudFolder::create(assetType(), "added");
  save(added);
  CloudFolder::reference(top, added);
  added->onDisk(false);
  for (Document* const document : {part, sub, top}) document->markDirty(false);
  const auto outdatePart = [&] { cloud.publish({"part", {}, 2}); };
  const auto allSavable = [&](UnsavableReason ofPart) {
    return SaveReasons{{part, ofPart}, {sub, eNoReason}, {added, eNoReason}, {top, eNoReason}};
  };
  const struct {
    const char* name;
    std::function<void()> prepare;
    SaveReasons savable, unsavable;
  } cases[] = {
      {"reserved", [] {}, allSavable(eNoReason), {}},
      {"free", [&] { store.free = part; }, allSavable(eNotReserved), {}},
      {"in a bundle", [&] { store.bundled = part; }, allSavable(eLineageFlagged), {}},
      {"part taken",
       [&] { store.taken = part; },
       {},
       {{part, eReservedByOther},
        {sub, eChildReservedByOther},
        {added, eParentUnsavable},
        {top, eChildReservedByOther}}},
      {"top taken",
       [&] { store.taken = top; },
       {{part, eNoReason}, {sub, eNoReason}},
       {{added, eParentReservedByOther}, {top, eReservedByOther}}},
      {"of another team",
       [&] { store.foreign = part; },
       {},
       {{part, eCrossTeamDesign}, {sub, eCrossTeamReference}, {added, eParentUnsavable}, {top, eCrossTeamReference}}},
      {"outdated",
       outdatePart,
       {},
       {{part, eOutOfDate}, {sub, eChildOutOfDate}, {added, eParentUnsavable}, {top, eChildOutOfDate}}},
  };
  for (const auto& one : cases) {
    one.prepare();
    SaveReasons savable, unsavable;
    Utility::getSavableDocuments(top, savable, unsavable, /*saveAsLatest*/ false);
    EXPECT_EQ(savable, one.savable) << one.name;
    EXPECT_EQ(unsavable, one.unsavable) << one.name;
    if (!unsavable.empty()) {
      Status status;
      EXPECT_FALSE(top->save(status, nullptr)) << one.name;
      EXPECT_NE(status.toString().find(Utility::toStringUnsavableReason(unsavable.back().second)), std::wstring::npos);
    }
    store.forget();
  }
  for (Document* const document : {sub, top}) document->clearChange(false);
  Status status;
  EXPECT_FALSE(top->save(status, nullptr));  // the changes below the document were asked for, too
  EXPECT_NE(status.toString().find(L"part"), std::wstring::npos);
  ICloudBrowserUtilities::replace(former);
}

TEST_F(DocumentSavabilityTest, NoFileIsMadeWritableForASaveThatFailsAllTheSame) {
  struct Handler : IDocMgmtHandler {
    EDocMgmtOpCode onSavingReadOnlyFiles(const Documents&) override {
      ++asked;
      return eCancel;
    }
    int asked = 0;
  } handler;
  Document* const added = CloudFolder::create(assetType(), "added");
  save(added);
  CloudFolder::reference(top, added);
  added->impl()->readOnlyInspectors().push_back(std::make_unique<ReadOnlyInTheCloud>());
  for (Document* const document : {added, part, sub, top}) document->markDirty(false);
  for (const bool isPartOutdated : {false, true}) {
    if (isPartOutdated) cloud.publish({"part", {}, 2});
    Status status;
    EXPECT_FALSE(top->save(status, nullptr));
    EXPECT_EQ(std::exchange(handler.asked, 0), isPartOutdated ? 0 : 1);
  }
}

TEST_F(DocumentSavabilityTest, AUrlWithoutAVersionIsOlderThanAny) {
  cloud.publish({"part"});
  for (const wchar_t* const url : {L"", L"urn:part"}) {
    part->url(url);
    EXPECT_TRUE(Utility::hasNewerVersion(part)) << url;
  }
}

TEST_F(DocumentSavabilityTest, ADocumentThatBecomesACopyNeedsNoSave) {
  part->markDirty(/*newVersion*/ true);
  {
    Alerts alerts;
    Utility::convertToXRefDocument(part);  // now no save would write the change
    EXPECT_EQ(alerts.take().size(), 1u);
  }
  part->clearChange(/*newVersion*/ false);
  Utility::convertToXRefDocument(part);
  EXPECT_EQ(part->path(), CloudFolder::folder() + L"/_XRef_/part_LV1.ovx");
  EXPECT_EQ(part->originalPath(), CloudFolder::file("part"));
  part->markDirty(false);
  EXPECT_EQ(std::get<Utility::ESaveStatus>(Utility::isDocumentSavable(part)), Utility::ESaveStatus::eNoSaveNeeded);

  Status status;
  Document* const original = DocumentMgr::get()->open(CloudFolder::file("part"), status, nullptr);
  Alerts alerts;
  for (Document* const refused : {original, part, createDocument()}) Utility::convertToXRefDocument(refused);
  EXPECT_EQ(alerts.take().size(), 3u);
  EXPECT_FALSE(original->openedForReference());
  EXPECT_EQ(part->originalPath(), CloudFolder::file("part"));
}
}
