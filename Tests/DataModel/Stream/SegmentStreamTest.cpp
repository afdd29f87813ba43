// Segments written to their streams and read back, whole and damaged.
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/MemberSet/Samples/EmployeeNode.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/MemberSet/Samples/Student.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/MultiThread/SegmentDataLoader.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/SegmentSnapshot.h"
#include "DataModel/Utility/SegmentFinder.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/DataModel/entity/Node.h"
#include <limits>

namespace Qv {
namespace {
struct SegmentStreamTest : DocumentsTest {
  SegmentStreamTest() {
    Status status;
    finder.document()->impl()->zipPackage(ZipPackage::create({}, status));
  }
  ~SegmentStreamTest() override { MultiThreadOptionGroup::multiThreadLoad(true); }

  const SegmentFinder finder{SegmentFinder::makeNewThenDelete()};
  Segment* const segment = finder.primarySegment();
  ZipFolder* folder() { return segment->impl()->streamFolder(); }

  std::string bytes(const wchar_t* name) {
    ZipPart* const pPart = folder()->getPart(name);
    std::string bytes(pPart->size(), '\0');
    pPart->seek(0);
    pPart->read(bytes.data(), static_cast<unsigned int>(bytes.size()));
    pPart->seek(0);
    return bytes;
  }
  void bytes(const wchar_t* name, const std::string& bytes) {
    ZipPart* const pPart = folder()->createPart(name, 0, 0x1000);
    pPart->write(bytes.data(), static_cast<unsigned int>(bytes.size()));
    pPart->seek(0);
  }
  Status save() {
    Status status;
    segment->save(status);
    return status;
  }
  Status load() {
    Status status;
    segment->impl()->releaseEntities();
    EXPECT_EQ(segment->entities(), 0u);
    try {
      segment->loadMeta(status);
      if (status.isOk()) SegmentDataLoader({segment}, MultiThreadOptionGroup::multiThreadLoad()).load(status);
    } catch (const std::exception& e) {
      status.add(StatusCode::makeError(e));
    }
    return status;
  }
  StrongRef<Manager> makeManager(const std::wstring& name) {
    return Manager::make(segment, name, "1", false, 50, Date(25, 12, 2001), 150000, L"Building", {});
  }
  void makePeople();
};

// Every kind of member, with empty, odd and large values.
void SegmentStreamTest::makePeople() {
  const StrongRef<Manager> manager = makeManager(L"Ann");
  const StrongRef<Worker> worker =
      Worker::make(segment, std::wstring(70000, L'ß'), std::string("a\0b", 3), true, 40, Date(1, 2, 3), 10, L"", manager);
  const StrongRef<SimplePerson> person = SimplePerson::make(segment, L"\U0001F600\n", "\xff", true, 65535);
  const StrongRef<SimplePerson> friendOfPerson = SimplePerson::make(segment, L"", "", false, 0);
  const StrongRef<Student> student =
      Student::make(segment, L"Sam", "4", true, 20, 'A', -2, -3, std::numeric_limits<int64>::min(), 5, 6, 7, ~0ull,
                    -std::numeric_limits<float>::infinity(), std::numeric_limits<double>::denorm_min());
  manager->addGroups(worker);
  manager->arrayCount(3);
  manager->arrayData(new float[3]{1, 2, 3});
  manager->pPhoneNos(new std::vector<unsigned int>(100000, 7));
  manager->parentsPhoneNos({5, 6}, 1);
  manager->pDateOfDeath(new Date(1, 1, 2101));
  worker->raisesToChange().pastRaises().emplace_back(Date(4, 4, 2004), 1.5f);
  worker->promotionDatesToChange() = {{1, Date(1, 1, 1)}, {2, Date(2, 2, 2)}};
  worker->graphicsNode(EmployeeNode::make(segment, worker));
  person->childrenToChange() = {L"b", L"", L"a"};
  person->friendsToChange() = {L"x", L"x"};
  person->friendsTelsToChange() = {{L"x", 1}, {L"x", 2}};
  person->telsToChange() = {7};
  person->bookPagesToChange() = {{1, 2}, {1, 2}};
  person->connectSimplePersonsToChange()[friendOfPerson] = friendOfPerson;
  person->connectSimplePersonsToChange()[{}] = {};
  person->memo({L"memo", Date(1, 2, 3)});
  person->addValue("numbers", new std::vector<int>{1, 2, 3});
  person->addValue("who", new StrongRef<Entity>(student));
  person->addValue("empty", new std::string);
  segment->addRoot(manager, "manager");
  segment->addRoot(worker, "worker");
  segment->addRoot(person, "person");
  segment->addRoot(student, "a second name");
  segment->addRoot(student, "student");
}

TEST_F(SegmentStreamTest, WhatIsReadIsWrittenAgain) {
  makePeople();
  EXPECT_TRUE(save().isOk());
  const std::string bulk = bytes(L"BulkStream.dat"), meta = bytes(L"MetaStream.dat");
  const SegmentSnapshot before(segment, SegmentSnapshot::eTraversal);
  for (const bool multiThreaded : {false, true}) {
    MultiThreadOptionGroup::multiThreadLoad(multiThreaded);
    const Status loaded = load();
    ASSERT_TRUE(loaded.isOk()) << ToHString(loaded.toString());
    EXPECT_EQ(segment->entities(), 6u);
    const SegmentSnapshot after(segment, SegmentSnapshot::eTraversal);
    EXPECT_EQ(ToHString(after.differenceText(before)), "");
    EXPECT_TRUE(after == before);
    EXPECT_TRUE(save().isOk());
    EXPECT_TRUE(bytes(L"BulkStream.dat") == bulk);
    EXPECT_EQ(bytes(L"MetaStream.dat").size(), meta.size());
  }
  const uint64 nextId = segment->getHighestId();
  EXPECT_GT(makeManager(L"New")->id(), 5u);
  EXPECT_EQ(segment->getHighestId(), nextId + 1);
}

TEST_F(SegmentStreamTest, NothingIsReadFromAnEmptySegment) {
  EXPECT_TRUE(save().isOk());
  EXPECT_EQ(bytes(L"BulkStream.dat"), "");
  EXPECT_TRUE(load().isOk());
  EXPECT_EQ(segment->entities(), 0u);
}

// Whatever is wrong with a stream: an error, and no entity.
TEST_F(SegmentStreamTest, DamagedStreams) {
  using EntityTests::Node;
  segment->addRoot(Node::make(segment, L"first"), "root");
  const StrongRef<Manager> manager = makeManager(L"Ann");
  manager->pPhoneNos(new std::vector<unsigned int>{110, 112});
  manager->addValue("number", new int(1));
  segment->addRoot(manager, "manager");
  const_cast<StrongRef<Manager>&>(manager).reset();
  ASSERT_TRUE(save().isOk());
  const std::string bulk = bytes(L"BulkStream.dat"), meta = bytes(L"MetaStream.dat");
  const Alerts alerts;
  const auto expectError = [&](const wchar_t* name, const std::string& damaged, const std::string& what) {
    bytes(L"BulkStream.dat", bulk);
    bytes(L"MetaStream.dat", meta);
    bytes(name, damaged);
    for (const bool multiThreaded : {false, true}) {
      MultiThreadOptionGroup::multiThreadLoad(multiThreaded);
      EXPECT_TRUE(load().isError()) << what;
      EXPECT_EQ(segment->entities(), 0u) << what;
      EXPECT_FALSE(segment->isBulkLoaded()) << what;
    }
  };
  for (std::size_t cut = 0; cut < bulk.size(); ++cut)
    expectError(L"BulkStream.dat", bulk.substr(0, cut), "bulk stream cut at " + std::to_string(cut));
  for (std::size_t cut = 0; cut < meta.size(); ++cut)
    expectError(L"MetaStream.dat", meta.substr(0, cut), "meta stream cut at " + std::to_string(cut));
  // Every byte but one is right: mostly an error, sometimes another value, never more than that.
  for (std::size_t i = 0; i < bulk.size(); ++i) {
    std::string damaged = bulk;
    damaged[i] ^= 0x55;
    bytes(L"MetaStream.dat", meta);
    bytes(L"BulkStream.dat", damaged);
    const Status status = load();
    EXPECT_EQ(segment->entities() == 0, status.isError()) << "byte " << i;
  }
  bytes(L"BulkStream.dat", bulk);
  EXPECT_TRUE(load().isOk());
  EXPECT_EQ(segment->entities(), 2u);
}
}
}
