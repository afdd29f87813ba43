#include "DataModel/Utility/CleanDocumentLoader.h"
#include "DataModel/Utility/CreateVersionUtil.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/MissingXRefUtil.h"
#include "Platform/Base/Analytics.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Json.h"
#include "Tests/DataModel/Documents.h"

namespace Qv {
using DataModelUtilTest = DocumentsTest;

TEST_F(DataModelUtilTest, NamesAndTexts) {
  const auto reasons =
      Utility::filteredReadOnlyReasons({{ROType(5), true}, {ROType(3), true}, {ROType(1), false}, {ROType(0), true}});
  EXPECT_EQ(Utility::toStringReadOnlyReasons(reasons),
            (std::vector<std::wstring>{L"ReadOnlyOnDisk", L"ReservationDisabledByUser"}));
  EXPECT_EQ(Utility::getCompositionFromStr(L"LATEST"), eComposition::eLatest);
  EXPECT_EQ(Utility::getCompositionFromStr(L"latest"), eComposition::eAsSaved);

  Status status;
  status.addError(L"", Utility::forwardCompatibilityMessage(SoftwareVersion::VersionInfo(12, 3, 4).versionNumber()));
  std::string version;
  EXPECT_TRUE(Utility::isDocumentCompatibilityError(status, version));
  EXPECT_EQ(version, "12.3.4");
}

TEST_F(DataModelUtilTest, FindsTheDocumentsThatTheUserOpened) {
  EXPECT_EQ(Utility::getLastDocument(), nullptr);
  Document *const first = createDocument(), *const second = createDocument();
  second->url(L"urn:fs.file:vf.B?version=1");
  second->setPropertiesData(JSONNode(R"({"OldVersionUris":[]})"));
  EXPECT_EQ(Utility::getLastDocument(), second);
  EXPECT_EQ(Utility::getListOfDocsOpenedAsTopLevel(ToHString(first->lineageId())), std::vector{first});
  EXPECT_EQ(Utility::getListOfDocsOpenedAsTopLevel(ToHString(second->url())), std::vector{second});
  EXPECT_TRUE(Utility::hasOldVersionUris(second) && !Utility::hasOldVersionUris(first));
}

TEST_F(DataModelUtilTest, TheTimeOfAnOpenIsLoggedOnce) {
  std::wstring log;
  AppLogMgr::receiver([&](const AppLogMgr::Entry& entry) { log += entry.text + L"|"; });
  for (const wchar_t* const rate : {L"4", L"-1", L"abc"}) {
    Utility::setOpenDocumentTime(2.5);
    Utility::logTotalTimeInOpenWithGraphics(rate);
    Utility::logTotalTimeInOpenWithGraphics(L"1");
  }
  AppLogMgr::receiver({});
  EXPECT_EQ(log,
            L"Graphics Rendering time in opening the document : 0.25|"
            L"Total time in opening the document for user interaction : 2.75|"
            L"Graphics Rendering time in opening the document : 0|"
            L"Total time in opening the document for user interaction : 2.5|Bad Lexical cast of Graphics Time|");
}

TEST_F(DataModelUtilTest, ReportsDirtyLoadsAndCreatedVersions) {
  Alerts alerts;
  for (const int marks : {2, 0}) {
    const CleanDocumentLoaderEnabler load;
    for (int i = 0; i < marks; ++i) CleanDocumentLoader::get().markFragmentDirtiedDuringDocumentLoad();
  }
  EXPECT_EQ(alerts.take(), std::vector<std::wstring>{L"Fragment is dirtied during document loading."});

  std::wstring options;
  Analytics::receiver([&](const std::wstring&, const Analytics::Fields& fields) {
    for (const auto& [name, value] : fields)
      if (name == L"application" || name == L"CreateVersion" || name == L"ErrorType" || name == L"Copy True")
        options += value + L"|";
  });
  CreateVersionUtil::addAnalyticsReport(CreateVersionStatus::eFailed, L"quota");
  CreateVersionUtil::addAnalyticsReport(CreateVersionStatus(3), L"other");
  MissingXRefUtil::sendAnalyticsForBlockedOperationsDueToMissingXRefs(L"Copy");
  Analytics::receiver({});
  EXPECT_EQ(options, L"Orvida|Create Version Failed|quota|Orvida|other|Orvida|Copy True|");
}
}
