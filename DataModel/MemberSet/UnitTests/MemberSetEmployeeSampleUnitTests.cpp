/*
 * Checks that entities and their members survive a trip through a file and that the load and save
 * hooks run. Each test builds people in a new segment or document, saves them, loads them again
 * and checks the copy, by single members, by whole segment snapshots or by counting hook calls.
 * The worker test also reads and writes members by id through their MemberSet, without the
 * accessors. Where people are built in an inner block, the local strong references end there, and
 * afterwards the people are found through the roots of the segment.
 */
#include "DataModel/MemberSet/UnitTests/MemberSetEmployeeSampleUnitTests.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/MemberSet/Samples/Student.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/SegmentSnapshot.h"
#include "DataModel/Utility/TestSupport/ReloadedSegment.h"
#include "DataModel/Utility/TestSupport/UnitTestUtils.h"
#include "Platform/Commands/TestFiles.h"

namespace Qv {
namespace {
// Returns the first root that converts to a T, or an empty reference if none does. The order of
// the roots decides which one that is, so the tests here keep at most one root of each class they
// ask for.
template <class T>
StrongRef<T> firstRoot(const Segment* segment) {
  std::vector<StrongRef<Entity>> roots;
  segment->rootEntities(roots);
  for (const StrongRef<Entity>& root : roots)
    if (const StrongRef<T> found = root) return found;
  return {};
}

// Gives direct access to a member inside the entity, so assigning to the result changes the
// entity. The pointer is untyped and nothing checks the cast: T must be exactly the declared type,
// as in unsigned short for age. The id must exist in this set, since the result is dereferenced at
// once. Use checkUnknown for ids that should be missing.
template <class T>
T& member(const MemberSet* set, const char* id, const StrongRef<Entity>& entity) {
  return *static_cast<T*>(set->memberData(id, entity.target()));
}
}

void TestderivedValueMetaTypeUnitTest::run() {
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  const StrongRef<Student> savedStudent =
      Student::make(finder.primarySegment(), L"Student", "ssn", true, 10, 1, 5, 1, 1, 1, 1, 1, 11, 11.0f, 1.1);
  finder.primarySegment()->addRoot(savedStudent, "Student");
  // The hook flags must start out false, or the checks after the save would prove nothing. Person
  // and student have flags of their own, so a hook that runs at just one level of the hierarchy is
  // noticed.
  QV_ASSERT_AS("rSavedStudent->personPreSaveCalled() == false", savedStudent->personPreSaveCalled() == false);
  QV_ASSERT(savedStudent->personPostSaveCalled() == false);
  QV_ASSERT(savedStudent->personPreLoadCalled() == false);
  QV_ASSERT(savedStudent->personPostLoadCalled() == false);
  QV_ASSERT(savedStudent->studentPreSaveCalled() == false);
  QV_ASSERT(savedStudent->studentPostSaveCalled() == false);
  QV_ASSERT(savedStudent->studentPreLoadCalled() == false);
  QV_ASSERT(savedStudent->studentPostLoadCalled() == false);

  const TemporaryFile file(L".zip");
  const ReloadedSegment reloaded(finder.primarySegment(), file, /*binary*/ true);
  // Read from the saved object, because the save hooks run on the original and the load hooks on
  // the copy. The load flags are therefore checked on loadedStudent further down.
  QV_ASSERT_AS("rSavedStudent->personPreSaveCalled() == true", savedStudent->personPreSaveCalled() == true);
  QV_ASSERT(savedStudent->personPostSaveCalled() == true);
  QV_ASSERT(savedStudent->studentPreSaveCalled() == true);
  QV_ASSERT(savedStudent->studentPostSaveCalled() == true);

  std::vector<StrongRef<Entity>> loadedRootEntities;
  reloaded.segment()->rootEntities(loadedRootEntities);
  QV_ASSERT(loadedRootEntities.size() == 1);
  const StrongRef<Student> loadedStudent = firstRoot<Student>(reloaded.segment());
  QV_ASSERT_OF(loadedStudent, loadedStudent->studentInfo().age() == savedStudent->studentInfo().age());
  QV_ASSERT_OF(loadedStudent, loadedStudent->studentInfo().classes() == savedStudent->studentInfo().classes());
  QV_ASSERT_OF(loadedStudent, loadedStudent->personPreLoadCalled() == true);
  QV_ASSERT_OF(loadedStudent, loadedStudent->personPostLoadCalled() == true);
  QV_ASSERT_OF(loadedStudent, loadedStudent->studentPreLoadCalled() == true);
  QV_ASSERT_OF(loadedStudent, loadedStudent->studentPostLoadCalled() == true);
}

void TestmemberSimplePersonUnitTestBinary::run() {
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  Segment* const segment = finder.primarySegment();
  // The companion is not added as a root. The saved person refers to it through bestFriend alone,
  // and the end of the test expects that this neither stores the companion nor brings the
  // reference back.
  const StrongRef<SimplePerson> companion = SimplePerson::make(segment, L"Frank", "456", false, 30);
  const StrongRef<SimplePerson> saved = SimplePerson::make(segment, L"Paul", "Paul_ssn", true, 35);
  segment->addRoot(saved, "paul");
  saved->parentsAgesToChange() = {57, 58};
  saved->parentsIDsToChange() = {30000001, 30000002};
  saved->dob(Date(25, 23, 1995));
  saved->raises(Raises(Date(1, 1, 2011), {Raise(Date(1, 1, 2011), 0.7f)}));
  saved->parents({L"Mary", L"Mike"});
  saved->memo({L"See a old friend", Date(30, 8, 2010)});
  saved->childrenToChange() = {L"Ada", L"Ben", L"Cleo"};
  saved->childrenAgesToChange() = {{L"Ada", 3}, {L"Ben", 2}, {L"Cleo", 1}};
  // F1 appears twice here, and so does 101 in the books. Where a container keeps duplicates, a
  // reload that lost one of them would break the comparison below.
  saved->friendsToChange() = {L"F1", L"F2", L"F1"};
  saved->friendsTelsToChange() = {{L"F1", 11111}, {L"F2", 22222}, {L"F1", 33333}};
  // The ordered and the unordered container get the same numbers, so both kinds are tested with
  // equal content. The two lines after the next do the same with books and pages.
  saved->telsToChange() = saved->unorderedTelsToChange() = {10000, 20000, 30000};
  saved->childrenTelsToChange() = saved->unorderedChildrenTelsToChange() = {{1, 10001}, {2, 20002}, {3, 30003}};
  saved->booksToChange() = saved->unorderedBooksToChange() = {101, 102, 101};
  saved->bookPagesToChange() = saved->unorderedBookPagesToChange() = {{101, 100}, {102, 200}, {101, 105}};
  // Set to false because a loaded person is expected to say true. The check at the end would
  // otherwise not show that this value does not come from the file.
  saved->isHappyJustNow(false);
  saved->bestFriend(companion);

  const TemporaryFile file(L".zip");
  const ReloadedSegment reloaded(segment, file, /*binary*/ true);
  std::vector<StrongRef<Entity>> entities;
  reloaded.segment()->entities(entities);
  // One entity, not two: the companion must not have been written.
  QV_ASSERT(entities.size() == 1);
  const StrongRef<SimplePerson> loaded = firstRoot<SimplePerson>(reloaded.segment());
  if (!QV_ASSERT(loaded)) return;
// clang-format off
#define QV_ACCESSORS(X)                                                                                                \
  X(name) X(ssn) X(male) X(age) X(parentsAges) X(parentsIDs) X(dob) X(raises) X(parents) X(memo) X(children)           \
  X(childrenAges) X(friends) X(friendsTels) X(tels) X(childrenTels) X(books) X(bookPages) X(unorderedTels)             \
  X(unorderedChildrenTels) X(unorderedBooks) X(unorderedBookPages)
// clang-format on
#define X(accessor) QV_ASSERT(saved->accessor() == loaded->accessor());
  // Expands to one assertion for each name in the list, for example saved->age() == loaded->age().
  // A new stored member has to be added to the list to be compared. The members isHappyJustNow and
  // bestFriend are left out because they are meant to differ after the reload.
  QV_ACCESSORS(X)
#undef X
  QV_ASSERT(loaded->isHappyJustNow());
  QV_ASSERT(loaded->bestFriend().isNull());
}

namespace {
// Expects the set of the base class, where name, ssn and age are declared. The age of 30 is fixed
// here and must stay equal to the one that changeInheritedMembers writes.
void checkInheritedMembers(const MemberSet* base, const StrongRef<Entity>& entity, const std::wstring& name,
                           const std::string& ssn) {
  const std::wstring nameRes = member<std::wstring>(base, "name", entity);
  const std::string ssnRes = member<std::string>(base, "ssn", entity);
  const unsigned short age = 30, ageRes = member<unsigned short>(base, "age", entity);
  QV_ASSERT(name == nameRes);
  QV_ASSERT(ssn == ssnRes);
  QV_ASSERT(age == ageRes);
}

void changeInheritedMembers(const MemberSet* base, const StrongRef<Entity>& entity, const std::wstring& name,
                            const std::string& ssn) {
  member<std::wstring>(base, "name", entity) = name;
  member<std::string>(base, "ssn", entity) = ssn;
  // Differs from the ages the two people are made with, 35 for the worker and 40 for the manager,
  // so reading back 30 proves that the write reached the entity.
  member<unsigned short>(base, "age", entity) = 30;
  checkInheritedMembers(base, entity, name, ssn);
}

// These texts are used twice: when the members are changed and again when run() checks them later.
// Both places must use the same constants.
constexpr const wchar_t *workerName = L"Testing Worker name member.", *managerName = L"Testing Manager name member.";
constexpr const char *workerSsn = "Testing Worker ssn member.", *managerSsn = "Testing Manager ssn member.";

// Writes each member through the set and reads it back into a separate copy before comparing. The
// worker's own members are found in its own set, the inherited ones in the base of that set.
void changeWorker(const StrongRef<Worker>& worker) {
  const float wageRate = 0.5f;
  const std::wstring job = L"Testing Worker Job Member";
  const std::vector<std::vector<unsigned short>> hoursWorked{{8, 9, 10}, {11, 12}, {13}};
  const Raises raises(Date(1, 1, 2011), {Raise(Date(1, 1, 2011), 0.7f)});
  const MemberSet* const set = worker->memberSet();
  member<float>(set, "wageRate", worker) = wageRate;
  member<std::wstring>(set, "job", worker) = job;
  member<Raises>(set, "raises", worker) = raises;
  member<std::vector<std::vector<unsigned short>>>(set, "hoursWorked", worker) = hoursWorked;
  const float wageRateRes = member<float>(set, "wageRate", worker);
  const std::wstring jobRes = member<std::wstring>(set, "job", worker);
  const Raises raisesRes = member<Raises>(set, "raises", worker);
  const auto hoursWorkedRes = member<std::vector<std::vector<unsigned short>>>(set, "hoursWorked", worker);
  QV_ASSERT(wageRate == wageRateRes);
  QV_ASSERT(job == jobRes);
  QV_ASSERT(raises == raisesRes);
  QV_ASSERT(hoursWorked == hoursWorkedRes);
  changeInheritedMembers(set->base(), worker, workerName, workerSsn);
  // The count must match the length of the array set in the next line, which is 2.
  worker->arrayCount(2);
  worker->arrayData(new float[2]{3.04f, 3.05f});
}

void changeManager(const StrongRef<Manager>& manager) {
  const unsigned int salary = 100000;
  const std::wstring dept = L"Test Manager dep member.";
  const std::vector<Date> vacationDays{Date(2, 15, 2013), Date(2, 16, 2013), Date(2, 17, 2013)};
  const MemberSet* const set = manager->memberSet();
  member<unsigned int>(set, "salary", manager) = salary;
  member<std::wstring>(set, "dept", manager) = dept;
  member<std::vector<Date>>(set, "vacationDays", manager) = vacationDays;
  const unsigned int salaryRes = member<unsigned int>(set, "salary", manager);
  const std::wstring deptRes = member<std::wstring>(set, "dept", manager);
  const std::vector<Date> vacationDaysRes = member<std::vector<Date>>(set, "vacationDays", manager);
  QV_ASSERT(salary == salaryRes);
  QV_ASSERT(dept == deptRes);
  QV_ASSERT(vacationDays == vacationDaysRes);
  changeInheritedMembers(set->base(), manager, managerName, managerSsn);
}

// Looks the ids up with operator[], which is expected to give null for an unknown one. This shows
// that the members of a derived class do not leak into the set of its base.
void checkUnknown(const MemberSet* base, std::initializer_list<const char*> ids) {
  for (const char* const id : ids) {
    const Member* const attr = (*base)[id];
    QV_ASSERT(attr == NULL);
  }
}
}

void TestmemberWorkerSampleUnitTest::run() {
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  Segment* const segment = finder.primarySegment();
  {
    const StrongRef<Manager> boss =
        Manager::make(segment, L"Maggie", "Maggie_ssn", false, 40, Date(4, 4, 2004), 100000, L"Building", {});
    const StrongRef<Worker> junior =
        Worker::make(segment, L"Jim", "Jim_ssn", true, 25, Date(1, 1, 2001), 0.6f, L"Software Engineer", boss);
    const StrongRef<Worker> principal = Worker::make(segment, L"Peter", "Peter_ssn", true, 35, Date(3, 3, 2003), 0.8f,
                                                     L"Principle, Software Engineer", {});
    const StrongRef<Worker> senior =
        Worker::make(segment, L"Sam", "Sam_ssn", true, 30, Date(2, 2, 2002), 0.7f, L"Senior Software Engineer", {});
    boss->addGroups(senior);
    segment->addRoot(boss, "Maggie");
    segment->addRoot(principal, "Peter");
  }
  const StrongRef<Worker> worker = firstRoot<Worker>(segment);
  const StrongRef<Manager> manager = firstRoot<Manager>(segment);
  if (!QV_ASSERT_AS("rWorker", worker) || !QV_ASSERT(manager)) return;
  changeWorker(worker);
  changeManager(manager);
  // The worker is checked again after the manager has been changed. Both use the same ids for
  // their inherited members, so a write that landed in the wrong entity would show up here.
  checkInheritedMembers(worker->memberSet()->base(), worker, workerName, workerSsn);
  checkUnknown(worker->memberSet()->base(), {"wageRate", "job", "raises", "hoursWorked"});
  checkInheritedMembers(manager->memberSet()->base(), manager, managerName, managerSsn);
  checkUnknown(manager->memberSet()->base(), {"salary", "dept"});

  // Taken after the changes and before the save, so that it holds the values which the file should
  // give back.
  const SegmentSnapshot savedData(segment, SegmentSnapshot::eTraversal);
  const TemporaryFile file(L".zip");
  const ReloadedSegment reloaded(segment, file, /*binary*/ true);
  const SegmentSnapshot loadedData(reloaded.segment(), SegmentSnapshot::eTraversal);
  std::vector<StrongRef<Entity>> rootEntities2;
  reloaded.segment()->rootEntities(rootEntities2);
  QV_ASSERT(rootEntities2.size() == 2);
  const StrongRef<Worker> worker2 = firstRoot<Worker>(reloaded.segment());
  const StrongRef<Manager> manager2 = firstRoot<Manager>(reloaded.segment());
  QV_ASSERT_OF(worker2, worker2->wageRate() == worker->wageRate());
  QV_ASSERT_OF(worker2, worker2->job() == worker->job());
  QV_ASSERT_OF(worker2, worker2->raises() == worker->raises());
  QV_ASSERT_OF(worker2, worker2->hoursWorked() == worker->hoursWorked());
  QV_ASSERT_OF(manager2, manager2->salary() == manager->salary());
  QV_ASSERT_OF(manager2, manager2->dept() == manager->dept());
  QV_ASSERT_OF(manager2, manager2->vacationDays() == manager->vacationDays());
  // The lists are compared by size and by the id of their first entity, since the loaded group
  // member is another object than the saved one.
  QV_ASSERT_OF(manager2,
               manager2->groups().size() == 1 && manager2->groups().front()->id() == manager->groups().front()->id());
  QV_ASSERT(savedData == loadedData);
}

void TestnestedMemberMapUnitTestXML::run() {
  const TemporaryFile file(L".zip");
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  Document* const document = utils.createServerDocument(file, 2, /*withSample*/ true);
  if (!QV_ASSERT_AS("pDoc", document)) return;
  Asset* const asset = document->asset(0u);
  // Copied, because the asset goes away with its document. After the reload the asset is looked up
  // by this name.
  const std::wstring assetName = asset->name();
  // Links the first asset to the second before any person refers across. The map filled below
  // holds a reference from the near segment to Fay in the far one.
  const XAssetRef* const assetRef =
      asset->addAssetRef(document->asset(1u), LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
  if (!QV_ASSERT_AS("pAssetRef", assetRef)) return;
  Segment* const near = asset->segment(SegmentType::eDesign);
  Segment* const far = document->asset(1u)->segment(SegmentType::eDesign);
  {
    const StrongRef<SimplePerson> farRef = SimplePerson::make(far, L"Fay", "123", false, 20);
    const StrongRef<SimplePerson> companion = SimplePerson::make(near, L"Frank", "456", false, 30);
    const StrongRef<SimplePerson> subject = SimplePerson::make(near, L"Paul", "Paul_ssn", true, 35);
    near->addRoot(subject, "paul");
    far->addRoot(farRef, "fay");
    SimplePerson::Connections& connections = subject->connectSimplePersonsToChange();
    // Three cases go into the map, each as key and as value: a person of the same segment, a null
    // reference and a person of the other asset. Paul then has three connections.
    for (const StrongRef<SimplePerson>& person : {companion, StrongRef<SimplePerson>(), farRef})
      connections.emplace(person, person);
  }
  const SegmentSnapshot savedData(near, SegmentSnapshot::eTraversal);
  utils.saveDocument(document, /*binary*/ false);
  utils.closeServerDocument(document);

  const Document* const doc_load = utils.openServerDocument(file, /*fullyLoad*/ true);
  QV_ASSERT_OF(doc_load, doc_load->assets() == 2);
  const Asset* const asset_load = doc_load ? doc_load->asset(assetName) : nullptr;
  if (!QV_ASSERT(asset_load)) return;
  const SegmentSnapshot loadedData(asset_load->segment(SegmentType::eDesign), SegmentSnapshot::eTraversal);
  // Both documents are closed before the snapshots are compared, so the snapshots have to hold
  // their own data and not refer to the segments.
  utils.closeServerDocument(file);
  QV_ASSERT(savedData == loadedData);
}

namespace {
// The hook must have run exactly once for the entity, for its plain value member and for each
// value in its map. A count of 0 means a value was missed, and 2 that it was registered twice.
void checkPostLoadCalls(const StrongRef<Employee>& employee) {
  if (!QV_ASSERT_AS("rEmployee", employee)) return;
  QV_ASSERT(employee->postAssetLoadCount() == 1);
  QV_ASSERT(employee->hireDate().postAssetLoadCount() == 1);
  for (const auto& ref : employee->promotionDates()) QV_ASSERT(ref.second.postAssetLoadCount() == 1);
}
}

void TestpostAssetLoadForValueMetaTypeUnitTest::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  const TemporaryFile file(L".zip");
  Document* const document = utils.createServerDocument(file, 1, /*withSample*/ false);
  if (!QV_ASSERT_AS("pDoc", document)) return;
  {
    Segment* const segment = document->asset(0u)->segment(SegmentType::eDesign);
    const StrongRef<Manager> manager =
        Manager::make(segment, L"Maggie", "Maggie_ssn", false, 40, Date(4, 4, 2004), 100000, L"Building", {});
    const StrongRef<Worker> worker = Worker::make(segment, L"Peter", "Peter_ssn", true, 35, Date(3, 3, 2003), 0.8f,
                                                  L"Principle, Software Engineer", {});
    // The manager gets one date and the worker three, so maps with a single entry and with several
    // are covered. For the worker, checkPostLoadCalls compares five counts: its own, the hire date
    // and the three promotions.
    manager->promotionDatesToChange() = {{10, Date(10, 10, 2002)}};
    worker->promotionDatesToChange() = {{11, Date(22, 12, 2003)}, {12, Date(22, 12, 2004)}, {13, Date(22, 12, 2005)}};
    segment->addRoot(manager, "Maggie");
    segment->addRoot(worker, "Peter");
  }
  document->markDirty(true);
  utils.saveDocument(document);
  utils.closeServerDocument(document);

  const Document* const doc_load = utils.openServerDocument(file, /*fullyLoad*/ true);
  if (!QV_ASSERT(doc_load)) return;
  const Segment* const segment = doc_load->asset(0u)->segment(SegmentType::eDesign);
  std::vector<StrongRef<Entity>> roots;
  segment->rootEntities(roots);
  QV_ASSERT(roots.size() == 2);
  // Drops the strong references, so that none of them outlives the document, which is closed at
  // the end. The references made for the two checks end with their statements.
  roots.clear();
  checkPostLoadCalls(firstRoot<Worker>(segment));
  checkPostLoadCalls(firstRoot<Manager>(segment));
  utils.closeServerDocument(file);
}
}
