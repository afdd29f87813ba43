// The commands that make sample people and change them.
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/PeopleSamples.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Commands/TextCommand.h"
#include "Tests/DataModel/Documents.h"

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
  document->path(L"/staff.design");
  ASSERT_EQ(execute(L"MemberSet.CreateEmployeeSample \"/staff.design\" Design").code, 0);
  Segment* const segment = document->activeAsset()->segment(SegmentType::eDesign);
  const StrongRef<Manager> top = segment->rootEntity(PeopleSamples::topManagerRoot);
  ASSERT_TRUE(top);
  const StrongRef<Manager> second = top->manages()[0];
  const StrongRef<Worker> worker = second->manages()[0];

  EXPECT_EQ(execute(L"MemberSet.ChangeEmployeeSample \"/staff.design\" Design much").code, 1);
  EXPECT_EQ(top->salary(), 150000u);
  EXPECT_EQ(execute(L"MemberSet.ChangeEmployeeSample \"/staff.design\" Design 1.2").code, 0);
  EXPECT_EQ(top->salary(), 180000u);
  EXPECT_EQ(second->salary(), 120000u);
  ASSERT_EQ(worker->raises().pastRaises().size(), 4u);
  EXPECT_EQ(worker->raises().pastRaises().back(), Raise(Date(1, 6, 2010), 1.2f));
}

TEST_F(SampleCommandsTest, WithoutTheAssetANewDocumentIsFilled) {
  EXPECT_EQ(execute(L"MemberSet.CreateSampleForTest").message, L"Design segment does not exist!");
  EXPECT_EQ(execute(L"MemberSet.SimpleSample nowhere").message, L"Design segment does not exist!");
  createDocument();
  EXPECT_EQ(execute(L"MemberSet.SimpleSample").code, 0);
  ASSERT_EQ(DocumentMgr::get()->documents(), 2u);
  EXPECT_EQ(DocumentMgr::get()->document(1)->asset(0u)->segment(SegmentType::eDesign)->rootEntities(), 3u);
}
}
}
