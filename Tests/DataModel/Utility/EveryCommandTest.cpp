// Runs every command of the library without parameters, with nonsense and with stale handles.
#include "DataModel/MemberSet/Samples/PeopleSamples.h"
#include "DataModel/Request/Request.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/SegmentSnapshot.h"
#include "DataModel/Utility/CommandHandles.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Tests/CrashReport.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/TemporaryFolder.h"

#include <set>

namespace Qv {
namespace {
class EveryCommandTest : public DocumentsTest {
protected:
  // Some commands make a file whose name is nonsense.
  EveryCommandTest() { std::filesystem::current_path(m_folder.path()); }
  // Some commands take a handle for a number: of minutes, of runs, or of requests until one fails. These lines set the
  // numbers back.
  ~EveryCommandTest() override {
    for (const wchar_t* const line :
         {L"AutoSave.FinishAutomation", L"Options.CrashRecoveryTime 5", L"Options.AutoVersioningTime 60",
          L"Options.RandomTestRunTimes 1", L"Options.RandomTestMaxDocCount 0"})
      succeeds(line);
    Request::countdownToBadStatus(0);
    std::filesystem::current_path(m_formerFolder);
  }

  static Segment* designOf(const Document* document) { return document->asset(0u)->segment(SegmentType::eDesign); }

  // Makes unsaved work in the latest document, which is also the current one.
  static unsigned int makeWork() {
    Document* const document = createDocument();
    PeopleSamples::makeEmployees(designOf(document));
    CommandHandles<Document>::makeCurrent(document);
    CommandHandles<Asset>::makeCurrent(document->asset(0u));
    CommandHandles<Segment>::makeCurrent(designOf(document));
    return document->sessionWideID();
  }

  static std::wstring stateOf(unsigned int handle) {
    const Document* const document = CommandHandles<Document>::find(handle);
    if (!document) return L"closed";
    return std::to_wstring(document->allAssets()) +
           SegmentSnapshot(designOf(document), SegmentSnapshot::eAll).snapshot();
  }

  static std::vector<std::wstring> badInputs() {
    // Uses up handles, so that no stale handle is also an entity's id.
    for (int i = 0; i < 3; ++i) createDocument()->close();
    Document* const gone = createDocument();
    const std::wstring segment = std::to_wstring(designOf(gone)->sessionWideID());
    const std::wstring words[] = {L"nonsense",
                                  L"\"\"",
                                  L"-1",
                                  L"99999999999999999999",
                                  L"{\"a\":[",
                                  L"[null]",
                                  std::to_wstring(gone->sessionWideID()),
                                  std::to_wstring(gone->asset(0u)->sessionWideID()),
                                  segment,
                                  L"(" + segment + L";0)",
                                  L"{\"segId\":" + segment + L",\"entityId\":0,\"rootId\":\"\"}"};
    gone->close();
    std::vector<std::wstring> inputs{L"", L"/nonsense"};
    for (const std::wstring& word : words) {
      inputs.push_back(word);
      inputs.push_back(word + L' ' + word);
      inputs.push_back(L"{} " + word + L' ' + word + L' ' + word);
    }
    return inputs;
  }

  // Whether the command succeeds. Two failures are meant to raise an alert: opening a file that isn't there, and making
  // a document of a type without segments.
  static bool succeeds(const std::wstring& line) {
    const std::string text = ToHString(line) + '\n';
    const CrashReport crashReport(text);
    Alerts alerts;
    const TextCommandResult result = TextCommandMgr::get()->executeCommandWithoutOutput(line);
    EXPECT_TRUE(result.code == 0 || !result.message.empty());
    for (const std::wstring& alert : alerts.take()) {
      const bool isMissingFile = result.code != 0 && (alert == L"false" || alert == L"No such file or directory");
      const bool isSecondSample = result.code == 0 && alert == L"!_rootEntity(id)";
      EXPECT_TRUE(isMissingFile || isSecondSample || alert == L"Test::TestMgr::get()->testing()") << ToHString(alert);
    }
    return result.code == 0;
  }

  // Removes what commands leave in the process when they take nonsense for a name.
  static void cleanUp() {
    for (const wchar_t* const line : {L"StrongRef.StopTracking", L"TestTransaction.StopMgr", L"DocumentMgt.CloseAll"})
      succeeds(line);
    while (Segment::standaloneSegments() != 0) Segment::standaloneSegment(0u)->close();
  }

  const TemporaryFolder m_folder;
  const std::filesystem::path m_formerFolder = std::filesystem::current_path();
};

TEST_F(EveryCommandTest, BadInputLosesNothing) {
  // These close the latest document when they get no parameter.
  const std::set<std::wstring> closeTheLatest{L"DocumentMgt.Close", L"PDocument.Close"};
  const std::set<std::wstring> obeyWhateverFollows{
      L"DocumentMgt.CloseAll",          L"PDocument.CloseAll",     L"MemberSet.ChangeEmployeeSample",
      L"MemberSet.CreateSampleForTest", L"MemberSet.SimpleSample", L"TestHelper.CreateNameValueMapTestor",
      L"MemberSet.CreateEmployeeSample"};
  const std::vector<std::wstring> inputs = badInputs();
  for (const TextCommand* const command : TextCommandMgr::get()->commands()) {
    // The tests of scripting bind this command to Python, so it is never removed.
    if (command->group() == L"Echo") continue;
    const std::wstring name = command->group() + L'.' + command->name();
    for (const std::wstring& input : inputs) {
      SCOPED_TRACE(ToHString(name + L' ' + input + L" (no document)"));
      succeeds(name + L' ' + input);
      cleanUp();
    }
    unsigned int work = 0;
    std::wstring before;
    for (const std::wstring& input : inputs) {
      SCOPED_TRACE(ToHString(name + L' ' + input));
      if (DocumentMgr::get()->documents() == 0) {
        work = makeWork();
        before = stateOf(work);
      }
      const bool succeeded = succeeds(name + L' ' + input);
      const bool hasNoParameter = TextCommandParameters::parse(input).parameters() == 0;
      const bool wasAsked = obeyWhateverFollows.count(name) || (hasNoParameter && closeTheLatest.count(name));
      if (succeeded) succeeds(L"StrongRef.StopTracking");
      EXPECT_TRUE((succeeded && wasAsked) || stateOf(work) == before) << "The document has changed";
      if (succeeded) cleanUp();
    }
    cleanUp();
  }
}
}
}
