#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Offline/ROInspectors.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/DocumentSavability.h"
#include "Tests/CloudFolder.h"
#include "Tests/DataModel/Documents.h"

namespace Qv {
namespace {
struct ReadOnlyInTheCloud : IROInspector {
  bool isReadOnly() const override { return true; }
  ROType roType() const override { return ROType::eCloudFile; }
  void refresh() override {}
};

// The assembly top -> sub -> part, saved.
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

  const CloudFolder cloud;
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
}

TEST_F(DocumentSavabilityTest, ADocumentThatBecomesACopyNeedsNoSave) {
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
