/*
 * Exercises the relationship graph manager, its text commands and its log, with CloudFolder
 * answering in place of the cloud. Graphs are requested through the manager, the utility functions
 * or a command line, and a listener keeps the last graph announced and a running text of document
 * events. The tests then compare that record, the manager's list and the command replies. The
 * listener, the feature flags and the log switch are shared state, so whatever a test turns on has
 * to be turned off again before the next one.
 */
#include "DataModel/RelationshipGraph/RelationshipGraphLogger.h"
#include "DataModel/RelationshipGraph/RelationshipGraphMgr.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Graph/GraphServices.h"
#include "Tests/CloudFolder.h"
#include "Tests/DataModel/Documents.h"

#include <fstream>

namespace Qv {
namespace {
// Takes the listener's place for its own lifetime. The shared pointer keeps the last announced
// graph alive, which the tests of the manager's list rely on.
struct GraphListener : DocEventListener {
  GraphListener() { replace(this); }
  ~GraphListener() override { replace(nullptr); }
  void documentPreSave(const std::wstring& path) override { heard += L"preSave " + path + L" "; }
  void documentSaved(const std::wstring& path) override { heard += L"saved " + path + L" "; }
  void documentFullyOpened(const std::wstring& path) override { heard += L"opened " + path + L" "; }
  void relationshipGraphReady(std::shared_ptr<RelationshipGraph> ready) override { graph = ready; }
  std::wstring heard;
  std::shared_ptr<RelationshipGraph> graph;
};

class RelationshipGraphMgrTest : public DocumentsTest {
protected:
  RelationshipGraphMgrTest() { cloud.publish({"a", {{"b"}}}); }
  // The body runs before the members are destroyed, so m_flags is still intact here.
  ~RelationshipGraphMgrTest() override {
    for (const std::string& flag : m_flags) FlagsManager::get()->resetFeatureValue(flag);
  }
  void switchOn(const std::string& flag) {
    FlagsManager::get()->setFeatureValue(flag, true);
    m_flags.push_back(flag);
  }
  // Joins code and message with a space, so a successful "Log /On" reads "0 Enabled".
  static std::string run(const std::string& line) {
    const auto result = TextCommandMgr::get()->executeCommandWithoutOutput(L"RelationshipGraph." + ToIString(line));
    return formatText("%1% %2%", result.code, result.message);
  }

  CloudFolder cloud;
  GraphListener listener;
  RelationshipGraphMgr* const manager = RelationshipGraphMgr::get();

private:
  std::vector<std::string> m_flags;
};
}

TEST_F(RelationshipGraphMgrTest, ListsGraphsWhileTheyLiveAndTheirDocumentsAreOpen) {
  RelationshipGraphParams params;
  params.resolutionTime("NOW");
  // Without the ready event the graph reaches neither the listener nor the list, although the
  // caller holds it.
  params.noReadyEvent(true);
  const auto unlisted = manager->create(CloudFolder::versionUrn("a"), params).first;
  EXPECT_TRUE(unlisted && !listener.graph && manager->getRelationshipGraphs().empty());
  // create() writes back into the parameters: "NOW" is cleared, a composition is filled in and the
  // version URN is set.
  EXPECT_TRUE(params.resolutionTime().empty() && params.composition());
  EXPECT_EQ(params.versionUrn(), CloudFolder::versionUrn("a"));
  EXPECT_EQ(manager->create("unknown", params).second.downloadStatus(), eDownloadStatus::eNone);

  for (int i = 0; i < 2; ++i)
    RelationshipGraphUtility::createRelationshipGraph(CloudFolder::lineageUrn("a"), eComposition::eAsSaved, "");
  // The second announcement replaces the listener's pointer, so one graph is listed after two
  // creations.
  EXPECT_EQ(manager->getRelationshipGraphs(), std::vector{listener.graph});
  EXPECT_EQ(RelationshipGraphUtility::findGraph(CloudFolder::versionUrn("a"), eComposition::eAsSaved), listener.graph);
  // The composition is part of the search: the same version under another composition is not
  // found.
  EXPECT_FALSE(RelationshipGraphUtility::findGraph(CloudFolder::versionUrn("a"), eComposition::eLatest));
  // Closing an unrelated document keeps the entry. Closing the document of "a" drops it, even
  // though the listener still holds the graph.
  createDocument()->close();
  EXPECT_EQ(manager->getRelationshipGraphs().size(), 1u);
  CloudFolder::create(assetType(), "a")->close();
  EXPECT_TRUE(manager->getRelationshipGraphs().empty());
}

TEST_F(RelationshipGraphMgrTest, TheListenerHearsOfSavesAndOpens) {
  Document* const document = CloudFolder::create(assetType(), "a");
  Status status;
  document->save(status, nullptr);
  DocumentEvent opened(document, Event::eAfter);
  // Creating the document adds nothing to the heard text, so the event for a full open is fired by
  // hand.
  DocumentEventSource::get()->fireDocumentFullyOpened(&opened);
  EXPECT_EQ(listener.heard, formatText(L"preSave %1% saved %1% opened %1% ", CloudFolder::file("a")));
}

TEST_F(RelationshipGraphMgrTest, CommandsAnswer) {
  // The order matters, because the lines share state. "List" finds nothing until "Query" has built
  // a graph, and "Log /On" lasts until a valid "Log /Off"; the rejected "Log /Off /v" leaves
  // logging enabled.
  const std::pair<const char*, const char*> cases[] = {
      {"AddToOfflineCacheThroughRG", "1 Invalid Usage"},
      {"AddToOfflineCacheThroughRG /On /Off", "1 Invalid Parameters!"},
      {"AddToOfflineCacheThroughRG /on", "0 Enabled"},
      {"AddToOfflineCacheThroughRG /off", "0 Disabled"},
      {"BuildGraphForActiveDocument", "1 No active document found!"},
      {"List", "1 No relationshipGraph exists"},
      {"Query", "1 Command requires"},
      {"Query unknown", "1 RelationshipGraph creation failed"},
      {"Log", "0 Disabled"},
      {"Log /On", "0 Enabled"},
      {"Query urn:dm.lineage:a", "0 urn:fs.file:vf.a?version=1 AS_SAVED"},
      {"List", "0 urn:fs.file:vf.a?version=1 AS_SAVED"},
      {"Log /Off /v", "1 [/v] cannot"},
      {"Log", "0 Enabled"},
      {"Log /Off", "0 Disabled"},
      {"Validate urn:dm.lineage:a", "1 ERROR:: This text command is allowed ONLY"}};
  // The streamed part is evaluated only on failure. It then runs the command a second time, so the
  // printed answer may differ from the one that failed.
  for (const auto& [line, start] : cases) EXPECT_TRUE(run(line).starts_with(start)) << line << ": " << run(line);
}

TEST_F(RelationshipGraphMgrTest, QueryTakesItsArgumentsOnlyForOpenAsLatest) {
  std::ofstream(ToHString(CloudFolder::file("a"))) << "a";
  std::string asked;
  cloud.onQuestion = [&](const RelationshipGraphParams& params, OperationResponseInfo&) {
    // The three digits tell whether a time was given, whether a milestone is asked for and whether
    // the graph derives. "2 110" is composition 2 with a time and a milestone, without deriving.
    asked = formatText("%1% %2% %3%%4%%5%", params.versionUrn(), *params.composition(),
                       !params.resolutionTime().empty(), params.milestone(), params.derives());
  };
  const std::string line = formatText("Query \"%1%\" LATEST 2024-01-01T00:00:00 /milestone", CloudFolder::file("a"));
  run(line);
  // With the flag off the same line still succeeds in asking, but LATEST, the time and /milestone
  // are dropped.
  EXPECT_EQ(asked, CloudFolder::versionUrn("a") + " 0 000");
  switchOn("openAsLatestEnabled");
  run(line);
  EXPECT_EQ(asked, CloudFolder::versionUrn("a") + " 2 110");

  EXPECT_TRUE(run("Query a LATEST yesterday").starts_with("1"));
  // An exception from the cloud must come back as result code 1 and not escape from the command.
  cloud.onQuestion = [](auto&&...) { throw std::runtime_error("no network"); };
  EXPECT_TRUE(run(line).starts_with("1"));
  EXPECT_FALSE(RelationshipGraphLogger::isLoggingEnabled());
}

TEST_F(RelationshipGraphMgrTest, ValidateComparesTheGraphsOfBothHomes) {
  switchOn("isTallowbrookOptInEnabledHub");
  switchOn("openWithDualHomeEnabled");
  // The flag tells the two requests of one validation apart, as it is on for just one of them.
  const auto isWip = [] { return FlagsManager::get()->isFeatureEnabled("design-dual-home-open"); };
  EXPECT_TRUE(run("Validate urn:dm.lineage:a").starts_with("0 Relationship Graphs are IDENTICAL\nWIP RG Duration: "));
  EXPECT_EQ(run("Validate unknown"), "1 WIP RelationshipGraph creation failed for given lineageUrn");
  // Republishes "a" during each question with a different number for "b", 1 or 2 by the flag, so
  // the two graphs cannot match.
  cloud.onQuestion = [&](auto&&...) { cloud.publish({"a", {{"b", {}, isWip() ? 1 : 2}}}); };
  EXPECT_EQ(run("Validate urn:dm.lineage:a"), "0 Relationship Graphs are DIFFERENT\r\n");
  cloud.onQuestion = [](auto&&...) { throw std::runtime_error("no network"); };
  EXPECT_TRUE(run("Validate urn:dm.lineage:a").starts_with("1"));
  // The flag has to be restored even when the request throws, and validation announces no graph to
  // the listener.
  EXPECT_FALSE(isWip() || listener.graph);
}

TEST_F(RelationshipGraphMgrTest, TheLogWritesWhatItIsSwitchedTo) {
  const std::vector assets{CloudFolder::create(assetType(), "a")->activeAsset(),
                           CloudFolder::create(assetType(), "b")->activeAsset()};
  std::wstring log;
  AppLogMgr::receiver([&](const AppLogMgr::Entry& entry) { log += entry.text + L"|"; });
  RelationshipGraphLogger::log(L"off");
  // The message is marked verbose, so of the two rounds only the second writes it. The earlier
  // "off" is dropped because logging was disabled.
  for (const bool verbose : {false, true}) {
    RelationshipGraphLogger::enableLogging(verbose);
    RelationshipGraphLogger::log(L"verbose", std::nullopt, true);
  }
  Utility::dumpListOfComputedDocuments(assets, false);
  RelationshipGraphLogger::disableLogging();
  // The receiver refers to the local string, so it is removed before that string goes out of
  // scope.
  AppLogMgr::receiver({});
  EXPECT_EQ(log, formatText(L"verbose|\nBottom-up Computed Documents for XRefs: [%1%,  %2%]|",
                            assets[0]->document()->displayName(), assets[1]->document()->displayName()));
}
}
