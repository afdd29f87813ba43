/*
 * Gives the stream tests a segment in a package, ways to save and load it, and direct access to
 * the bytes of its parts. A test fills the segment, saves it, reads or replaces parts through
 * bytes, and then loads. Errors come back as a Status, so a test can expect them. The thread and
 * persistence options are shared by all tests of the process, so the destructor sets them back.
 */
#include "Tests/DataModel/Stream/SegmentStreams.h"

#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/Samples/EmployeeNode.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/MemberSet/Samples/Student.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/MultiThread/SegmentDataLoader.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Events/OptionGroups.h"

#include <limits>

namespace Qv {
// The stream folder is in the document's package, so the package must be there before the first
// save or access to a part.
SegmentStreams::SegmentStreams() {
  Status status;
  finder.document()->impl()->zipPackage(ZipPackage::create({}, status));
}

// This also runs when an ASSERT leaves a test early, so the next test doesn't inherit its options.
SegmentStreams::~SegmentStreams() {
  MultiThreadOptionGroup::multiThreadLoad(true);
  MultiThreadOptionGroup::multiThreadSave(true);
  PersistenceOptionGroup::binaryPersistence(true);
}

std::string SegmentStreams::bytes(const wchar_t* part) {
  ZipPart* const found = folder()->getPart(part);
  // The text keeps a missing part apart from an empty one, which gives "".
  if (!found) return "no part";
  std::string bytes(found->size(), '\0');
  found->seek(0);
  found->read(bytes.data(), static_cast<unsigned int>(bytes.size()));
  // The part keeps its read position, so it goes back to the start for the load that may follow.
  found->seek(0);
  return bytes;
}

void SegmentStreams::bytes(const wchar_t* part, const std::string& bytes) {
  // Tests put short streams over longer ones and rely on the part holding only the new bytes.
  ZipPart* const found = folder()->createPart(part, 0, 0x1000);
  found->write(bytes.data(), static_cast<unsigned int>(bytes.size()));
  found->seek(0);
}

Status SegmentStreams::save() {
  Status status;
  segment->save(status);
  return status;
}

Status SegmentStreams::load() {
  Status status;
  segment->impl()->releaseEntities();
  EXPECT_EQ(segment->entities(), 0u);
  try {
    segment->loadMeta(status);
    // The bulk stream is read only after the meta stream gave its ids and positions without a
    // complaint. An exception from either step becomes an error in the status, so callers check
    // one thing.
    if (status.isOk()) SegmentDataLoader({segment}, MultiThreadOptionGroup::multiThreadLoad()).load(status);
  } catch (const std::exception& e) {
    status.add(StatusCode::makeError(e));
  }
  return status;
}

StrongRef<Manager> SegmentStreams::makeManager(const std::wstring& name) {
  // The manager isn't a root yet. The caller must add it or refer to it from something reachable,
  // or a save leaves it out.
  return Manager::make(segment, name, "1", false, 50, Date(25, 12, 2001), 150000, L"Building", {});
}

void SegmentStreams::makePeople() {
  const StrongRef<Manager> manager = makeManager(L"Ann");
  // 70000 characters are more than a 16-bit length can count. The explicit 3 keeps the null byte
  // inside the second text.
  const StrongRef<Worker> worker = Worker::make(segment, std::wstring(70000, L'ß'), std::string("a\0b", 3), true, 40,
                                                Date(1, 2, 3), 10, L"", manager);
  const StrongRef<SimplePerson> person = SimplePerson::make(segment, L"\U0001F600\n", "\xff", true, 65535);
  const StrongRef<SimplePerson> friendOfPerson = SimplePerson::make(segment, L"", "", false, 0);
  // NaN is unequal even to itself, yet snapshots taken before and after a load must be equal.
  const StrongRef<Student> student =
      Student::make(segment, L"Sam", "4", true, 20, 'A', -2, -3, std::numeric_limits<int64>::min(), 5, 6, 7, ~0ull,
                    -std::numeric_limits<float>::infinity(), std::numeric_limits<double>::quiet_NaN());
  manager->addGroups(worker);
  manager->arrayCount(3);
  manager->arrayData(new float[3]{1, 2, 3});
  manager->pPhoneNos(new std::vector<unsigned int>(5000, 7));
  manager->parentsPhoneNos({5, 6}, 1);
  manager->pDateOfDeath(new Date(1, 1, 2101));
  worker->raisesToChange().pastRaises().emplace_back(Date(4, 4, 2004), std::numeric_limits<float>::denorm_min());
  using Hours = std::vector<std::vector<unsigned short>>;
  *static_cast<Hours*>(worker->memberSet()->memberData("hoursWorked", worker.target())) = {{8, 9}, {}, {65535}};
  worker->promotionDatesToChange() = {{1, Date(1, 1, 1)}, {2, Date(2, 2, 2)}};
  worker->graphicsNode(EmployeeNode::make(segment, worker));
  person->childrenToChange() = {L"b", L"", L"a"};
  person->friendsToChange() = {L"x", L"x"};
  person->friendsTelsToChange() = {{L"x", 1}, {L"x", 2}};
  // The products wrap at 65536, so 9 * 7919 = 71271 becomes 5735. As 7919 is odd, all 50 values
  // still differ, and they don't arrive in order.
  for (unsigned short i = 0; i < 50; ++i) person->telsToChange().insert(static_cast<unsigned short>(i * 7919));
  person->bookPagesToChange() = {{1, 2}, {5, 6}, {1, 9}, {3, 4}, {1, 2}};
  person->connectSimplePersonsToChange()[friendOfPerson] = friendOfPerson;
  // The map also gets an entry whose key and value are both null.
  person->connectSimplePersonsToChange()[{}] = {};
  person->memo({L"memo", Date(1, 2, 3)});
  person->addValue("numbers", new std::vector<int>{1, 2, 3});
  person->addValue("who", new StrongRef<Entity>(student));
  person->addValue("empty", new std::string);
  segment->addRoot(manager, "manager");
  segment->addRoot(worker, "worker");
  segment->addRoot(person, "person");
  // The student is reached by two root names and by the value "who", but must be stored as one
  // entity.
  segment->addRoot(student, "a second name");
  segment->addRoot(student, "student");
}
}
