/*
 * Runs the text commands that build, print, compare and log relationship graphs, and one that
 * toggles caching through them. A command checks its flags and arguments, reports unusable input
 * or a missing graph with code 1, and otherwise returns its text with code 0. Graphs are built by
 * RelationshipGraphMgr. Some commands change application-wide switches while they build, and hold
 * a SwitchBack object for each such change, so that early returns and exceptions undo it as well.
 */
#include "DataModel/RelationshipGraph/TextCommands/TextCmdRelationshipGraph.h"

#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/RelationshipGraph/RelationshipGraphLogger.h"
#include "DataModel/RelationshipGraph/RelationshipGraphMgr.h"
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/UnitTest.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Objects/Operations.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
// Restores a switch when a command ends, even if it ends by an exception.
class SwitchBack {
public:
  explicit SwitchBack(std::function<void()> action) : m_action(std::move(action)) {}
  // A copy would run the action a second time. Functions can still return a SwitchBack by value,
  // because the object is built directly in the caller's variable.
  SwitchBack(const SwitchBack&) = delete;
  SwitchBack& operator=(const SwitchBack&) = delete;
  ~SwitchBack() { runLogged("Switching back", m_action); }

private:
  const std::function<void()> m_action;
};

// The caller has to keep the result in a variable. If it were dropped, it would be destroyed at
// once, and the log would be off again before any graph is built.
[[nodiscard]] SwitchBack switchGraphLogOn() {
  // When the user has already turned the log on, the action is empty, so the log stays on after
  // the command and keeps its verbose setting.
  if (RelationshipGraphLogger::isLoggingEnabled()) return SwitchBack([] {});
  RelationshipGraphLogger::enableLogging(/*verbose*/ false);
  return SwitchBack(RelationshipGraphLogger::disableLogging);
}

// The switch is set by running another text command, whose result is ignored here.
void checkDataIntegrity(bool on) {
  TextCommandMgr::get()->executeCommand(on ? L"Options.DualHomeDataIntegrityCheck /on"
                                           : L"Options.DualHomeDataIntegrityCheck /off");
}

// Turns a file path into a document id: the file's version URI, or its lineage URI when it has no
// version. An argument that names no existing file is taken to be an id already.
std::string documentIdOfArgument(const std::wstring& idOrPath) {
  // With the error code, exists() reports a malformed or unreachable path as an error instead of
  // throwing, which matters because most ids are no valid paths.
  if (boost::system::error_code error; !boost::filesystem::exists(idOrPath, error)) return ToHString(idOrPath);
  const std::wstring version = DocumentMetaDataMgr::get()->versionUri(idOrPath);
  return ToHString(version.empty() ? DocumentMetaDataMgr::get()->lineageUri(idOrPath) : version);
}

// The first condition that fails supplies the refusal. Pass an empty string: it isn't cleared
// here, and the result is true only if it is still empty at the end.
bool isDHOpenFFEnabled(std::wstring& refusal) {
  if (Utility::openAsLatestEnabled()) {
    refusal = L"ERROR:: This text command is not available for Open As Latest.";
  } else if (!Utility::isTallowbrookOptInEnabledHub()) {
    refusal = L"ERROR:: This text command is allowed ONLY for CE and Dual Home enabled hub.";
  } else if (Test::TestMgr::get()->inTestingContext()) {
    refusal = L"ERROR: This text command is NOT allowed in testing Quillon context.";
    QV_ALERT(refusal);
  } else if (!Utility::openWithDualHomeEnabled()) {
    refusal = L"ERROR: Open with dual home feature flag is disabled";
  }
  return refusal.empty();
}

// Builds a graph and measures only the create call, in seconds. The graph is empty when the
// creation failed, so test it before use.
struct TimedGraph {
  TimedGraph(const std::string& documentId, RelationshipGraphParams& params) {
    const Utility::timer timer;
    graph = RelationshipGraphMgr::get()->create(documentId, params).first;
    seconds = timer.elapsed();
  }
  std::shared_ptr<RelationshipGraph> graph;
  double seconds;
};

TimedGraph createWipGraph(const std::string& documentId, RelationshipGraphParams& params) {
  static constexpr const char* flag = "design-dual-home-open";
  // Declared before the flag is set, so the flag is also cleared when setting it or building the
  // graph throws. It ends up false whatever it was before.
  const SwitchBack flagOff([] { IFlagsManager::instance()->setFeatureValue(flag, false); });
  IFlagsManager::instance()->setFeatureValue(flag, true);
  // The graph is built here, in the caller's object, before flagOff is destroyed. So the flag is
  // on for the whole creation and off when the caller goes on.
  return {documentId, params};
}

// The percentage is relative to the WIP time and loses its fraction: 2.0 and 2.5 seconds give
// "increased by 25%", 3.0 and 2.0 give -33.3 and so "decreased by 33%". A change below one percent
// adds no such text.
std::wstring compareDurations(double wip, double pim) {
  const std::wstring text = formatText(L"\nWIP RG Duration: %1% (seconds)\nPIM RG Duration: %2% (seconds)", wip, pim);
  // A WIP time of zero would mean a division by zero, so it counts as no change.
  const long long percent = wip > 0 ? static_cast<long long>((pim - wip) / wip * 100) : 0;
  if (percent == 0) return text;
  return text + formatText(percent > 0 ? L" [i.e. increased by %1%" : L" [i.e. decreased by %1%", std::abs(percent)) +
         L"% compared to WIP]";
}
}

TextCmdRelationshipGraphAddToOfflineCacheThroughRG::TextCmdRelationshipGraphAddToOfflineCacheThroughRG()
    : TextCommand(L"RelationshipGraph", L"AddToOfflineCacheThroughRG",
                  L"[/On] [/Off] Toggle Cache Through RG Feature") {}

TextCommandResult TextCmdRelationshipGraphAddToOfflineCacheThroughRG::onExecute(
    const TextCommandParameters& parameters) {
  const bool on = parameters.hasFlag(L"On"), off = parameters.hasFlag(L"Off");
  if (on && off) return {1, L"Invalid Parameters!"};
  if (!on && !off) return {1, L"Invalid Usage: use either /On or /Off flag"};
  Utility::setAddToOfflineCacheThroughRGEnabled(on);
  // The state is read back, so the reply tells what is in force and not just what was asked for.
  return {0,
          Utility::isAddToOfflineCacheThroughRGEnabled() ? L"Enabled Cache Through RG" : L"Disabled Cache Through RG"};
}

TextCmdRelationshipGraphBuildGraphForActiveDocument::TextCmdRelationshipGraphBuildGraphForActiveDocument()
    : TextCommand(L"RelationshipGraph", L"BuildGraphForActiveDocument", L"Build Graph for active document") {}

TextCommandResult TextCmdRelationshipGraphBuildGraphForActiveDocument::onExecute(const TextCommandParameters&) {
  std::wstring error;
  Document* const document = Utility::getDefaultDocument(error);
  if (!document) return {1, L"No active document found!"};
  // The log stays on until the reply has been built, so it covers toString() as well as the
  // creation.
  const SwitchBack log = switchGraphLogOn();
  const auto graph = RelationshipGraphMgr::get()->create(document, /*followDerived*/ true, false);
  if (!graph) return {1, L"RelationshipGraph creation failed for active Document."};
  return {0, graph->toString()};
}

TextCmdRelationshipGraphList::TextCmdRelationshipGraphList()
    : TextCommand(L"RelationshipGraph", L"List", L"Dump all active relationship graphs.") {}

TextCommandResult TextCmdRelationshipGraphList::onExecute(const TextCommandParameters&) {
  std::wstring text;
  for (const auto& graph : RelationshipGraphMgr::get()->getRelationshipGraphs()) text += graph->toString() + L"\n";
  // Each graph adds at least a line break, so the text is empty only when the manager lists no
  // graph.
  if (text.empty()) return {1, L"No relationshipGraph exists for active document"};
  return {0, text};
}

TextCmdRelationshipGraphLog::TextCmdRelationshipGraphLog()
    : TextCommand(
          L"RelationshipGraph", L"Log",
          L"[/On] / [/Off] Relationship Graph log. Use [/ON] along with [/v] for more RelationshipGraph details.") {}

// /On wins when both flags are given. With neither flag nothing changes, and the reply just
// reports the current state.
TextCommandResult TextCmdRelationshipGraphLog::onExecute(const TextCommandParameters& parameters) {
  if (parameters.hasFlag(L"On")) {
    RelationshipGraphLogger::enableLogging(parameters.hasFlag(L"v"));
  } else if (parameters.hasFlag(L"Off")) {
    if (parameters.hasFlag(L"v")) return {1, L"[/v] cannot be used with [/off]."};
    RelationshipGraphLogger::disableLogging();
  }
  return {0, RelationshipGraphLogger::isLoggingEnabled() ? L"Enabled Relationship Graph log"
                                                         : L"Disabled Relationship Graph log"};
}

TextCmdRelationshipGraphQuery::TextCmdRelationshipGraphQuery()
    : TextCommand(
          L"RelationshipGraph", L"Query",
          formatText(L"Query relationship graph for given documentId(i.e. lineageUrn, versionUri) or filePath(full "
                     L"path within double quotes) along with an optional composition [%1%(default), %2% or %3%] and "
                     L"local time. Optionally add flag to consider for the given documentId.Note that the flag will "
                     L"be considered only when lineage is passed by documentId.",
                     GDXUtility::getAsSavedStr(), GDXUtility::getWorkingStr(), GDXUtility::getLatestStr())) {}

TextCommandResult TextCmdRelationshipGraphQuery::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0)
    return {1, L"Command requires at least one argument: documentId(i.e. lineageUrn, versionUri)/FilePath"};
  const std::string documentId = documentIdOfArgument(parameters[0]);
  RelationshipGraphParams params;
  params.composition(Utility::getDefaultComposition());
  // The composition, time and flags of the command line count only with Open As Latest. Otherwise
  // they are ignored, and the default composition applies.
  if (Utility::openAsLatestEnabled()) {
    params.composition(Utility::getCompositionFromStr(parameters[1]));
    params.resolutionTime(Iso8601DateTime::localTimeToUTCString(ToHString(parameters[2])));
    params.milestone(parameters.hasFlag(L"milestone"));
    params.derives(parameters.hasFlag(L"derives"));
  }

  const SwitchBack log = switchGraphLogOn();
  // Declared before the check is turned off, so that it is turned on again even if the creation
  // throws. Being declared after the log's object, it also acts before the log is switched back.
  const SwitchBack integrityCheck([] { checkDataIntegrity(true); });
  checkDataIntegrity(false);
  const TimedGraph result(documentId, params);
  if (!result.graph)
    return {1, L"RelationshipGraph creation failed for given documentId(i.e. lineageUrn, versionUri) or FilePath."};
  return {0, result.graph->toString() + formatText(L"\nElapsed time: %1%", result.seconds) + L"\r\n==============="};
}

TextCmdRelationshipGraphValidate::TextCmdRelationshipGraphValidate()
    : TextCommand(L"RelationshipGraph", L"Validate", L"Compare WIPRG and PIMRG") {}

TextCommandResult TextCmdRelationshipGraphValidate::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"Command requires at least one argument: documentId(i.e. lineageUrn)"};
  if (std::wstring refusal; !isDHOpenFFEnabled(refusal)) return {1, refusal};
  // Unlike in Query, the argument is used as an id directly, so a file path isn't looked up.
  const std::string documentId = ToHString(parameters[0]);
  RelationshipGraphParams params;
  params.workflowId("CreateWIPRGForDataIntegrity");
  params.noReadyEvent(true);

  const SwitchBack integrityCheck([] { checkDataIntegrity(true); });
  // This has to be complete before the second graph is built: the feature flag is off again on
  // return, and that is what makes the two creations differ. Both use the same parameters.
  const TimedGraph wip = createWipGraph(documentId, params);
  if (!wip.graph) return {1, L"WIP RelationshipGraph creation failed for given lineageUrn"};
  checkDataIntegrity(false);
  const TimedGraph pim(documentId, params);
  if (!pim.graph) return {1, L"PIM RelationshipGraph creation failed for given lineageUrn"};
  if (wip.graph->isSame(pim.graph, /*deep*/ true))
    return {0, L"Relationship Graphs are IDENTICAL" + compareDurations(wip.seconds, pim.seconds) + L"\r\n"};
  RelationshipGraphUtility::dumpRelationshipGraphs(wip.graph, pim.graph);
  // Code 0 means that the comparison took place, not that the graphs match. A caller has to read
  // the text, which gives durations only for identical graphs.
  return {0, L"Relationship Graphs are DIFFERENT\r\n"};
}
}
