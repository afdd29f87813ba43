// The sample managers and their employees find each other again after an undo.
#include "DataModel/Cloning/Samples/EmployeeCSample.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/PeopleSamples.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Visitor/JSONSetMembersVisitor.h"
#include "Tests/DataModel/Documents.h"

#include <functional>

namespace Qv {
namespace {
struct SampleManagersTest : DocumentsTest {
  // Each call is a transaction of its own, so an undo takes back only the work of the last call.
  void transact(const std::function<void()>& work) const {
    document->transactionMgr()->start(L"Edit");
    work();
    document->transactionMgr()->commit();
  }
  Document* const document = createDocument();
  // Initialized from document, which therefore has to be declared first.
  Segment* const segment = document->asset(0u)->segment(SegmentType::eDesign);
};

TEST_F(SampleManagersTest, AnUndoneDismissalLeadsBackToTheManager) {
  transact([&] { PeopleSamples::makeEmployees(segment); });
  const StrongRef<Manager> manager = segment->rootEntity(PeopleSamples::topManagerRoot);
  // The employees were made in an earlier transaction, so they outlast the undo of this one.
  transact([&] { manager->removeManages(manager->manages()[1]); });
  document->transactionMgr()->undo();
  EXPECT_EQ(manager->manages().at(1)->managedBy().target(), manager.target());
}

TEST_F(SampleManagersTest, AnEmployeeWhoCannotBeReachedCanBeDismissed) {
  const StrongRef<Manager> manager = Manager::make(segment, L"Ann", "1", false, 50, Date(), 1, L"", {});
  // A reference whose document isn't open is read like this.
  JSONSetMembersVisitor visitor(manager.target(), R"({"manages":[null]})");
  // The visitor has to be made ready first, and && keeps that order. The 1 is the single member in
  // the text, "manages".
  ASSERT_TRUE(visitor.makeReady() && visitor.setMembers() == 1);
  // Dismissed by position, since the null entry offers no employee to pass.
  manager->removeManages(0u);
  EXPECT_TRUE(manager->manages().empty());
}

TEST_F(SampleManagersTest, ACompanyComesBackWithItsManagers) {
  transact([&] { createEmployeeCSample(segment); });
  transact([&] { segment->removeRoot("CEO"); });
  document->transactionMgr()->undo();
  // Fetched after the undo, so the checks run on what the segment holds now and not on references
  // from before the removal.
  const EmployeeCSample company = getEmployeeCSample(segment);
  ASSERT_TRUE(company.workers[0]);
  // Checks the way back up on both levels, from the senior to the CEO and from the worker to the
  // senior.
  EXPECT_EQ(company.seniors[0]->managedBy().target(), company.ceo.target());
  EXPECT_EQ(company.workers[0]->managedBy().target(), company.seniors[0].target());
}
}
}
