// The sample classes in a segment. Their states come back, and visitors walk over them.
#include "DataModel/MemberSet/Samples/EmployeeNode.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/MockEntity.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/MemberSet/Samples/Student.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/MultiThread/SegmentDataLoader.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Stream/BinaryBulkLoadVisitor.h"
#include "DataModel/Stream/BinaryBulkSaveVisitor.h"
#include "DataModel/Visitor/ReachableEntitiesVisitor.h"
#include "DataModel/Visitor/SetMapVisitorWithLambda.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/ZipPackage.h"

#include <functional>
#include <gtest/gtest.h>
#include <thread>

namespace Qv {
namespace {
// Gives the tests one transient segment and two helpers that move an entity through bytes: state()
// saves it into a package part and returns the content, restore() writes such content into a part
// and loads it into an entity that already exists. Both report to the shared status, which a test
// has to check itself.
struct SamplesTest : testing::Test {
  // Runs after the locals of the test body have gone, so the references that a test held no longer
  // keep entities alive when the segment closes.
  ~SamplesTest() override { EXPECT_TRUE(segment->close()); }
  // Stands before package because members are initialized in the order of their declaration, and
  // the initializer of package passes this one to create.
  Status status;
  std::unique_ptr<ZipPackage> package = ZipPackage::create({}, status);
  Segment* const segment = Segment::makeTransientStandalone("samples");

  StrongRef<Manager> makeManager(const StrongRef<Manager>& boss = {}) {
    return Manager::make(segment, L"Ann", "1", false, 50, Date(25, 12, 2001), 150000, L"Building", boss);
  }
  StrongRef<Worker> makeWorker(const StrongRef<Manager>& boss) {
    return Worker::make(segment, L"Bob", "2", true, 40, Date(1, 2, 2003), 10, L"Mason", boss);
  }
  std::string state(const StrongRef<Entity>& entity) {
    ZipPart* const part = package->getRoot()->createPart(L"State", 0, 0x1000);
    BinaryBulkSaveVisitor(entity.target(), part).save(status);
    part->seek(0);
    std::string bytes(part->size(), '\0');
    part->read(bytes.data(), static_cast<unsigned int>(bytes.size()));
    return bytes;
  }
  void restore(const StrongRef<Entity>& entity, const std::string& bytes) {
    ZipPart* const part = package->getRoot()->createPart(L"State", 0, 0x1000);
    part->write(bytes.data(), static_cast<unsigned int>(bytes.size()));
    part->seek(0);
    BinaryBulkLoadVisitor(entity.target(), part).load(status);
  }
};

TEST_F(SamplesTest, StatesComeBack) {
  const StrongRef<Manager> manager = makeManager();
  const StrongRef<Worker> worker = makeWorker(manager);
  const StrongRef<SimplePerson> person = SimplePerson::make(segment, L"Zoë", "3", true, 30);
  const StrongRef<Student> student =
      Student::make(segment, L"Sam", "4", true, 20, 'A', -2, -3, -4, 5, 6, 7, 8, 0.5f, 0.25);
  const StrongRef<EmployeeNode> node = EmployeeNode::make(segment, worker);
  const struct {
    StrongRef<Entity> entity;
    std::function<void()> change;
  } cases[] = {
      {manager,
       [&] {
         manager->salary(7);
         manager->dept(L"");
         manager->removeManages(worker);
         manager->addGroups(worker);
         manager->arrayCount(3);
         manager->arrayData(new float[3]{1, 2, 3});
         manager->pPhoneNos(new std::vector<unsigned int>{110, 112});
         manager->parentsPhoneNos({5, 6}, 1);
         manager->pDateOfDeath(new Date(1, 1, 2101));
       }},
      {worker,
       [&] {
         worker->raisesToChange().pastRaises().emplace_back(Date(4, 4, 2004), 1.5f);
         worker->graphicsNode(node);
         worker->promotionDatesToChange() = {{1, Date(1, 1, 1)}, {2, Date(2, 2, 2)}};
       }},
      {person,
       [&] {
         person->childrenToChange() = {L"b", L"a"};
         person->friendsTelsToChange() = {{L"x", 1}, {L"x", 2}};
         person->telsToChange() = {7};
         // Here and with the best friend below, the person refers to itself, so its state holds
         // references to the very entity that is being loaded.
         person->connectSimplePersonsToChange()[person] = person;
         person->isHappyJustNow(false);  // files don't store this member, but an undo restores it
         person->bestFriend(person);
         person->memo({L"memo", Date(1, 2, 3)});
       }},
      {student, [&] { student->pDateOfDeath(new Date()); }},
  };
  // A case is changed, taken back, changed again and taken back again, like an undo, a redo and an
  // undo. The first check matters most: if the change didn't show in the bytes, the comparisons
  // after it would pass without proving anything.
  for (const auto& c : cases) {
    const std::string before = state(c.entity);
    const std::wstring text = c.entity->toString();
    c.change();
    const std::string after = state(c.entity);
    EXPECT_NE(before, after) << ToHString(text);
    restore(c.entity, before);
    EXPECT_EQ(state(c.entity), before) << ToHString(text);
    EXPECT_EQ(c.entity->toString(), text);
    restore(c.entity, after);
    EXPECT_EQ(state(c.entity), after) << ToHString(text);
    // Leaves the entity as it was made, because the checks after the loop expect the manager to
    // manage the worker again.
    restore(c.entity, before);
  }
  EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
  EXPECT_EQ(manager->manages()[0], worker);
  EXPECT_TRUE(student->studentPreSaveCalled() && student->personPostLoadCalled());
}

TEST_F(SamplesTest, HooksAfterALoadRunOnceForEachObject) {
  const StrongRef<Worker> worker = makeWorker({});
  worker->promotionDatesToChange() = {{1, Date(1, 1, 1)}, {2, Date(2, 2, 2)}};
  worker->vacationDays({Date(3, 3, 3)});
  const std::string bytes = state(worker);
  // Both passes load the same bytes into the same worker, so its count rises from 1 to 2. The
  // dates show 1 after either pass, because a load doesn't add to the counts of the dates from the
  // load before.
  for (const bool multiThreaded : {false, true}) {
    SegmentDataLoader loader({}, multiThreaded);
    // The segment is given a plain pointer to a loader that dies with this pass. So it is set
    // before the load, and taken away again once the callbacks have run.
    segment->impl()->setSegmentDataLoader(&loader);
    restore(worker, bytes);
    loader.processCallbacks(status);
    segment->impl()->setSegmentDataLoader(nullptr);
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
    EXPECT_EQ(worker->postAssetLoadCount(), multiThreaded ? 2 : 1);
    EXPECT_EQ(worker->vacationDays()[0].postAssetLoadCount(), 1);
    for (const auto& [number, date] : worker->promotionDates()) EXPECT_EQ(date.postAssetLoadCount(), 1) << number;
  }
}

TEST_F(SamplesTest, MembersAreFoundByIdThroughTheBaseClasses) {
  const StrongRef<Manager> manager = makeManager();
  const MemberSet& set = *manager->memberSet();
  // The names come in alphabetical order, but index 0 is salary, so a position in this text is no
  // index. The size of 4 leaves out inherited members such as age, which the search by id still
  // finds in the base.
  EXPECT_EQ(set.getMembersInfo(), L"MemberSet information: size=4 Names=dept groups manages salary");
  EXPECT_EQ(set.member(0)->id(), "salary");
  EXPECT_EQ(set.member("age")->memberSet()->name(), "Person");
  EXPECT_EQ(set.member("rManagedBy")->toString().substr(0, 21), L"Member id: rManagedBy");
  EXPECT_EQ(set.member("none"), nullptr);
  *static_cast<unsigned int*>(set.memberData(Manager::s_salary, manager.target())) = 100000;
  // The write above went to the address that the member set returned. The getter sees 100000
  // instead of the 150000 from makeManager, so the address was that of the member.
  EXPECT_EQ(manager->salary(), 100000u);
}

TEST_F(SamplesTest, OneThreadFillsAMemberSet) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) threads.emplace_back([this] { MockEntity::make(segment), StudentInfo(); });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(StudentInfo::s_metaType()->memberSet(~0u)->size(), 1u);
  EXPECT_EQ(StudentInfo::s_metaType()->memberSet(0)->base(), PersonInfo::s_metaType()->memberSet(0));
}

TEST_F(SamplesTest, ReachableAndLeakedEntities) {
  const StrongRef<Manager> root = makeManager();
  StrongRef<Manager> last = root;
  std::vector<StrongRef<Manager>> chain;  // so long that a recursive walk would overflow the stack
  for (int i = 0; i < 30000; ++i) chain.push_back(last = makeManager(last));
  const StrongRef<EmployeeNode> leaked = EmployeeNode::make(segment, root);
  Segment* const otherSegment = Segment::makeTransientStandalone("other");
  StrongRef<Entity> other = MockEntity::make(otherSegment);
  // The two segments refer to each other through named values, so the walk has to cross into the
  // other segment and must not run in circles.
  root->addValue("other", new StrongRef<Entity>(other));
  other->addValue("root", new StrongRef<Entity>(root));
  segment->addRoot(root, "root");

  {
    // Both visitors live in this block, so the entity sets they hold are gone before the links are
    // undone below.
    ReachableEntitiesVisitor visitor(segment);
    visitor.calculateResults(true);
    EXPECT_TRUE(visitor.visitorStatus().isOk());
    const ReachableEntitiesVisitor::Entities& reachable = visitor.reachableEntities();
    EXPECT_EQ(reachable.size(), chain.size() + 2);  // two more: the root, and the entity of the other segment
    EXPECT_TRUE(std::ranges::all_of(chain, [&](const auto& manager) { return reachable.contains(manager); }));
    EXPECT_TRUE(reachable.contains(other) && !reachable.contains(leaked));
    // The leaked node refers to the root, but nothing leads from the root to the node. A link
    // counts in its own direction only.
    EXPECT_EQ(std::set<StrongRef<Entity>>(visitor.leakedEntities()), std::set<StrongRef<Entity>>{leaked});
    EXPECT_TRUE(visitor.reachableValueTypes().count(Date::s_metaType()));
    EXPECT_EQ(visitor.leakedEntitiesTraversed(), leaked->toString() + L"\r\n");

    ReachableEntitiesVisitor fromOther(otherSegment, {other});
    fromOther.calculateResults(false);
    EXPECT_TRUE(fromOther.reachableEntities().contains(other) && fromOther.reachableEntities().contains(root));
  }
  root->deleteValue("other");
  other->deleteValue("root");
  other.reset();
  // While the vector still holds the managers, each lets go of the one below it. Otherwise the end
  // of the first could end the next and so on, 30000 calls deep.
  for (const auto& manager : chain) manager->removeManages(0);
  root->removeManages(0);
  segment->removeRoot("root");
  EXPECT_TRUE(otherSegment->close());
}

TEST_F(SamplesTest, ValuesInMapsAndPayRaises) {
  const StrongRef<Manager> manager = makeManager();
  const StrongRef<Worker> worker = makeWorker(manager);
  worker->promotionDatesToChange() = {{1, Date(1, 1, 1)}, {2, Date(2, 2, 2)}};
  std::string found;
  const auto visit = [&](const char* memberId) {
    SetMapVisitorWithLambda visitor(
        worker, memberId, Date::s_metaType(),
        [&](void*, MemberMetaType* meta, const VisitorContext&) { return found += meta->name() + " ", true; },
        [&](void* p, ValueMetaType*, const VisitorContext&) {
          return found += ToHString(static_cast<Date*>(p)->toString()) + " ", true;
        });
    visitor.followStrongRefs(false);
    visitor.visit();
    EXPECT_TRUE(visitor.visitorStatus().isOk());
    return std::exchange(found, {});
  };
  // The values are reported before the member that contains them, hence Map comes last. A plain
  // date member gets no call of its own, and a member without dates gives an empty text.
  EXPECT_EQ(visit("promotionDates"), "1/1/1 2/2/2 Map ");
  EXPECT_EQ(visit("hireDate"), "1/2/2003 ");
  EXPECT_EQ(visit("age"), "");

  const StrongRef<Student> student = Student::make(segment, L"Sam", "4", true, 20, 'A', 1, 1, 1, 1, 1, 1, 1, 1, 1);
  int infos = 0;  // counts the values of a derived type
  SetMapVisitorWithLambda ofBase(
      student, "studentInfo", PersonInfo::s_metaType(),
      [](void*, MemberMetaType*, const VisitorContext&) { return true; },
      [&](void*, ValueMetaType*, const VisitorContext&) { return ++infos > 0; });
  ofBase.visit();
  EXPECT_EQ(infos, 1);

  WorkerPayRaiseVisitor visitor(segment);
  visitor.raise(Raise(Date(), 1.2f));
  // 150000 times 1.2 makes 180000. The visitor was given just the segment, and finds the manager
  // and the worker in it by itself.
  EXPECT_EQ(manager->salary(), 180000u);
  EXPECT_EQ(worker->raises().pastRaises().size(), 1u);
}
}
}
