// The commands that make sample people and change them.
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/PeopleSamples.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/TemporaryFolder.h"

namespace Qv {
namespace {
class SampleCommandsTest : public DocumentsTest {
protected:
  static TextCommandResult execute(const std::wstring& line) {
    return TextCommandMgr::get()->executeCommandWithoutOutput(line);
  }
};

TEST_F(SampleCommandsTest, ARaiseReachesEveryEmployee) {
  Document* const document = createDocument();
  // The document is not saved. The path only gives the commands a name by which to find it.
  document->path(L"/staff.design");
  ASSERT_EQ(execute(L"MemberSet.CreateEmployeeSample \"/staff.design\" Design").code, 0);
  Segment* const segment = document->activeAsset()->segment(SegmentType::eDesign);
  const StrongRef<Manager> top = segment->rootEntity(PeopleSamples::topManagerRoot);
  ASSERT_TRUE(top);
  const StrongRef<Manager> second = top->manages()[0];
  const StrongRef<Worker> worker = second->manages()[0];

  // "much" is not a number, so the command fails and the salary stays as it was.
  EXPECT_EQ(execute(L"MemberSet.ChangeEmployeeSample \"/staff.design\" Design much").code, 1);
  EXPECT_EQ(top->salary(), 150000u);
  EXPECT_EQ(execute(L"MemberSet.ChangeEmployeeSample \"/staff.design\" Design 1.2").code, 0);
  // 150,000 times 1.2. The references taken before the command see the new salaries, so the people
  // are changed in place.
  EXPECT_EQ(top->salary(), 180000u);
  EXPECT_EQ(second->salary(), 120000u);
  // The new raise is the last of the four and keeps the factor from the command line.
  ASSERT_EQ(worker->raises().pastRaises().size(), 4u);
  EXPECT_EQ(worker->raises().pastRaises().back(), Raise(Date(1, 6, 2010), 1.2f));
}

TEST_F(SampleCommandsTest, EachSampleLeavesTheFormerOnes) {
  const TemporaryFolder folder;
  const std::wstring file = (folder.path() / "staff.design").wstring();
  Document* document = createDocument();
  ASSERT_TRUE(document->path(file));
  Alerts alerts;
  const auto makeSample = [] { EXPECT_EQ(execute(L"MemberSet.CreateEmployeeSample /inActiveAsset").code, 0); };
  // How many people and roots there are, and who has the name.
  const auto state = [&] {
    // Looks everything up again through the captured variable, because the document is closed and
    // replaced by another object further down.
    const Segment* const segment = document->activeAsset()->segment(SegmentType::eDesign);
    std::vector<StrongRef<Entity>> people;
    segment->entities(people);
    return std::tuple(people.size(), segment->rootEntities(), segment->rootEntity(PeopleSamples::topManagerRoot)->id());
  };
  makeSample();
  const auto one = state();
  // A transaction around the whole command lets a single undo take back the second sample and
  // nothing else.
  document->transactionMgr()->start(L"Another", L"", Change::eIdentified, L"", L"");
  makeSample();
  document->transactionMgr()->commit();
  const auto two = state();
  // Each sample adds five people and one root. The name of the top manager now leads to the newest
  // one, whose id is five higher than that of the first.
  EXPECT_EQ(two, std::tuple(10u, 2u, std::get<2>(one) + 5));
  document->transactionMgr()->undo();
  EXPECT_EQ(state(), one);
  document->transactionMgr()->redo();
  EXPECT_EQ(state(), two);

  Status status;
  EXPECT_TRUE(document->save(status)) << ToHString(status.toString());
  document->close();
  // The old pointer must not be used after close(), so the variable takes the reopened document
  // before state() is called again.
  document = DocumentMgr::get()->open(file, status);
  ASSERT_TRUE(document) << ToHString(status.toString());
  document->activeAsset()->fullyInitializeIfNeeded(status);
  EXPECT_EQ(state(), two);
  makeSample();
  EXPECT_EQ(std::get<0>(state()), 15u);
  EXPECT_EQ(std::get<1>(state()), 3u);
  // The parentheses make a vector of two equal texts: over the whole test this alert has to be
  // raised exactly twice.
  EXPECT_EQ(alerts.take(), std::vector<std::wstring>(2, L"!_rootEntity(id)"));
}

TEST_F(SampleCommandsTest, WithoutTheAssetANewDocumentIsFilled) {
  // No document is open yet, so there is no segment to fill, whether or not an asset is named.
  EXPECT_EQ(execute(L"MemberSet.CreateSampleForTest").message, L"Design segment does not exist!");
  EXPECT_EQ(execute(L"MemberSet.SimpleSample nowhere").message, L"Design segment does not exist!");
  createDocument();
  EXPECT_EQ(execute(L"MemberSet.SimpleSample").code, 0);
  // The command leaves the open document alone and adds a second one. The check also guards
  // document(1) in the next line.
  ASSERT_EQ(DocumentMgr::get()->documents(), 2u);
  EXPECT_EQ(DocumentMgr::get()->document(1)->asset(0u)->segment(SegmentType::eDesign)->rootEntities(), 3u);
}
}
}
