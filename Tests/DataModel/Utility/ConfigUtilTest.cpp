#include "DataModel/Request/GenericRequest.h"
#include "DataModel/Request/RequestProcessor.h"
#include "DataModel/Utility/ConfigChangeTypes.h"
#include "DataModel/Utility/ConfigControllers.h"
#include "DataModel/Utility/DConfigExportOptions.h"
#include "DataModel/Utility/IConfigMemberUtil.h"
#include "DataModel/Utility/IConfigRulesUtil.h"
#include "DataModel/Utility/IConfigTableUtil.h"
#include "DataModel/Utility/IConfigTestUtil.h"
#include "Platform/Events/FeatureFlags.h"
#include "Tests/DataModel/Documents.h"

namespace Qv {
namespace {
struct ConfiguredParts : IConfigMemberUtil {
  using IConfigMemberUtil::isConfigMemberOOD;
  bool isConfigurationDesign(const Document&, bool) override { return true; }
  bool containsReferencedConfigurations(Document*) const override { return true; }
  bool isGenerationCancellationStatus(const Status& status) const override { return status.isError(); }
  bool hasNestedConfig(const Document*) const override { return true; }
  ConfigOODResult isConfigMemberOOD(const UrnOrPath& member, bool) override { return {!member.isVersionUrn()}; }
};

template <class Interface>
void expectTheNewestObjectToBeAsked() {
  Interface* const builtIn = Interface::get();
  auto replaced = std::make_unique<Interface>();
  {
    Interface newest;
    replaced.reset();
    { const Interface copy(newest); }
    EXPECT_EQ(Interface::get(), &newest);
  }
  EXPECT_EQ(Interface::get(), builtIn);
}

using ConfigUtilTest = DocumentsTest;
}

TEST_F(ConfigUtilTest, OnlyTheRegisteredObjectUnregisters) {
  expectTheNewestObjectToBeAsked<IConfigMemberUtil>();
  expectTheNewestObjectToBeAsked<IConfigRulesUtil>();
  expectTheNewestObjectToBeAsked<IConfigTableUtil>();
}

TEST_F(ConfigUtilTest, TheLibraryAsksTheApplication) {
  Document* const document = createDocument();
  const std::wstring member = L"urn:fs.file:vf.A?version=2";
  EXPECT_FALSE(document->isConfiguredDesign(true));
  EXPECT_TRUE(IConfigMemberUtil::get()->isConfigMemberOOD(member, false).isUpToDate);
  const ConfiguredParts application;
  EXPECT_TRUE(document->isConfiguredDesign(true));
  EXPECT_FALSE(IConfigMemberUtil::get()->isConfigMemberOOD(member, false).isUpToDate);
}

TEST_F(ConfigUtilTest, ExportOptionsFollowTheDocumentAndTheFeature) {
  Document* const document = createDocument();
  EXPECT_EQ(DConfigExportOptions(document), DConfigExportOptions(nullptr));
  const ConfiguredParts application;
  const std::string feature = "isConfigurationsExportConfigurableAssemblyEnabled";
  for (const bool enabled : {true, false}) {
    FlagsManager::get()->setFeatureValue(feature, enabled);
    DConfigExportOptions options(document);
    EXPECT_TRUE(options.isConfiguredDesign() && options.isNestedConfiguredDesign() &&
                !options.exportAsConfiguredDesigns());
    EXPECT_EQ(options.activeConfigurationName(), L"Active Configuration ");
    EXPECT_EQ(options.disableExportForNestedCDs(), !enabled);
    EXPECT_EQ(options.allowExportAsConfiguredDesigns(), enabled);
    options.exportAsConfiguredDesigns(true);
    EXPECT_EQ(options.exportAsConfiguredDesigns(), enabled);
    EXPECT_NE(options, DConfigExportOptions(document));
  }
}

TEST_F(ConfigUtilTest, ACancelledGenerationNeedsNoReport) {
  Asset* const asset = createDocument()->activeAsset();
  const ConfiguredParts application;
  const RequestPtr request = GenericRequest::make(asset, [](Status& status) { status.addError(L"cancelled"); });
  Status status;
  RequestProcessor::processChangeRequest(request.get(), /*preview*/ false, status);
  EXPECT_TRUE(status.reported());
}

TEST_F(ConfigUtilTest, TextsAreUrnsOrPaths) {
  const std::wstring uuid = L"01234567-89ab-cdef-0123-456789abcdef";
  const std::pair<std::wstring, std::wstring> pathLineageAndVersion[] = {
      {L"", L"||"},
      {L"a.ovx", L"a.ovx||"},
      {uuid, L"|" + uuid + L"|"},
      {L"urn:dm.lineage:A", L"|urn:dm.lineage:A|"},
      {L"urn:fs.file:vf.A?version=2", L"|urn:dm.lineage:A|urn:fs.file:vf.A?version=2"},
      {L"/dm.lineage:A", L"/dm.lineage:A|/dm.lineage:A|"}};
  for (const auto& [text, expected] : pathLineageAndVersion) {
    const UrnOrPath value(text);
    EXPECT_EQ(value.path() + L"|" + value.lineageId() + L"|" + value.versionUrn(), expected);
    EXPECT_EQ(value.isValid(), !text.empty());
  }
}

TEST_F(ConfigUtilTest, ScopesAndSwitches) {
  {
    const ConfigRevIdController outer;
    for (const bool disable : {true, false}) const ConfigRevIdController inner(disable);
    const ConfigTipDownloaderController downloader;
    EXPECT_TRUE(ConfigRevIdController::disableRevId() && ConfigTipDownloaderController::checkCacheForDoc());
  }
  EXPECT_FALSE(ConfigRevIdController::disableRevId() || ConfigTipDownloaderController::checkCacheForDoc());

  IConfigTestUtil& switches = IConfigTestUtil::get();
  switches.mockPlaceholderResponse(404, {});
  EXPECT_EQ(switches.mockPlaceholderResponse()->body, R"({"errorCode":"dummy"})");
  switches.mockPlaceholderResponse({}, "quota");
  EXPECT_EQ(switches.mockPlaceholderResponse()->statusCode, 500);
  switches.mockPlaceholderResponse({}, {});
  EXPECT_FALSE(switches.mockPlaceholderResponse());

  EXPECT_EQ(EDConfigTableChangeType::eDConfigBulkRowsAddedd.id(), "DConfigBulkRowsAddedd");
}
}
