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
template <class T>
StrongRef<T> firstRoot(const Segment* pSegment) {
  std::vector<StrongRef<Entity>> roots;
  pSegment->rootEntities(roots);
  for (const StrongRef<Entity>& root : roots)
    if (const StrongRef<T> found = root) return found;
  return {};
}

template <class T>
T& member(const MemberSet* pSet, const char* id, const StrongRef<Entity>& entity) {
  return *static_cast<T*>(pSet->memberData(id, entity.target()));
}
}

void TestderivedValueMetaTypeUnitTest::run() {
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  const StrongRef<Student> rSavedStudent =
      Student::make(finder.primarySegment(), L"Student", "ssn", true, 10, 1, 5, 1, 1, 1, 1, 1, 11, 11.0f, 1.1);
  finder.primarySegment()->addRoot(rSavedStudent, "Student");
  QV_ASSERT(rSavedStudent->personPreSaveCalled() == false);
  QV_ASSERT(rSavedStudent->personPostSaveCalled() == false);
  QV_ASSERT(rSavedStudent->personPreLoadCalled() == false);
  QV_ASSERT(rSavedStudent->personPostLoadCalled() == false);
  QV_ASSERT(rSavedStudent->studentPreSaveCalled() == false);
  QV_ASSERT(rSavedStudent->studentPostSaveCalled() == false);
  QV_ASSERT(rSavedStudent->studentPreLoadCalled() == false);
  QV_ASSERT(rSavedStudent->studentPostLoadCalled() == false);

  const TemporaryFile file(L".zip");
  const ReloadedSegment reloaded(finder.primarySegment(), file, /*binary*/ true);
  QV_ASSERT(rSavedStudent->personPreSaveCalled() == true);
  QV_ASSERT(rSavedStudent->personPostSaveCalled() == true);
  QV_ASSERT(rSavedStudent->studentPreSaveCalled() == true);
  QV_ASSERT(rSavedStudent->studentPostSaveCalled() == true);

  std::vector<StrongRef<Entity>> loadedRootEntities;
  reloaded.segment()->rootEntities(loadedRootEntities);
  QV_ASSERT(loadedRootEntities.size() == 1);
  const StrongRef<Student> rLoadedStudent = firstRoot<Student>(reloaded.segment());
  QV_ASSERT_OF(rLoadedStudent, rLoadedStudent->studentInfo().age() == rSavedStudent->studentInfo().age());
  QV_ASSERT_OF(rLoadedStudent, rLoadedStudent->studentInfo().classes() == rSavedStudent->studentInfo().classes());
  QV_ASSERT_OF(rLoadedStudent, rLoadedStudent->personPreLoadCalled() == true);
  QV_ASSERT_OF(rLoadedStudent, rLoadedStudent->personPostLoadCalled() == true);
  QV_ASSERT_OF(rLoadedStudent, rLoadedStudent->studentPreLoadCalled() == true);
  QV_ASSERT_OF(rLoadedStudent, rLoadedStudent->studentPostLoadCalled() == true);
}

void TestmemberSimplePersonUnitTestBinary::run() {
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  Segment* const pSegment = finder.primarySegment();
  const StrongRef<SimplePerson> rFriend = SimplePerson::make(pSegment, L"Frank", "456", false, 30);
  const StrongRef<SimplePerson> rSaved = SimplePerson::make(pSegment, L"Paul", "Paul_ssn", true, 35);
  pSegment->addRoot(rSaved, "paul");
  rSaved->parentsAgesToChange() = {57, 58};
  rSaved->parentsIDsToChange() = {30000001, 30000002};
  rSaved->dob(Date(25, 23, 1995));
  rSaved->raises(Raises(Date(1, 1, 2011), {Raise(Date(1, 1, 2011), 0.7f)}));
  rSaved->parents({L"Mary", L"Mike"});
  rSaved->memo({L"See a old friend", Date(30, 8, 2010)});
  rSaved->childrenToChange() = {L"Ada", L"Ben", L"Cleo"};
  rSaved->childrenAgesToChange() = {{L"Ada", 3}, {L"Ben", 2}, {L"Cleo", 1}};
  rSaved->friendsToChange() = {L"F1", L"F2", L"F1"};
  rSaved->friendsTelsToChange() = {{L"F1", 11111}, {L"F2", 22222}, {L"F1", 33333}};
  rSaved->telsToChange() = rSaved->unorderedTelsToChange() = {10000, 20000, 30000};
  rSaved->childrenTelsToChange() = rSaved->unorderedChildrenTelsToChange() = {{1, 10001}, {2, 20002}, {3, 30003}};
  rSaved->booksToChange() = rSaved->unorderedBooksToChange() = {101, 102, 101};
  rSaved->bookPagesToChange() = rSaved->unorderedBookPagesToChange() = {{101, 100}, {102, 200}, {101, 105}};
  rSaved->isHappyJustNow(false);
  rSaved->bestFriend(rFriend);

  const TemporaryFile file(L".zip");
  const ReloadedSegment reloaded(pSegment, file, /*binary*/ true);
  std::vector<StrongRef<Entity>> entities;
  reloaded.segment()->entities(entities);
  QV_ASSERT(entities.size() == 1);
  const StrongRef<SimplePerson> rLoaded = firstRoot<SimplePerson>(reloaded.segment());
  if (!QV_ASSERT(rLoaded)) return;
// clang-format off
#define QV_ACCESSORS(X)                                                                                                \
  X(name) X(ssn) X(isMale) X(age) X(parentsAges) X(parentsIDs) X(dob) X(raises) X(parents) X(memo) X(children)         \
  X(childrenAges) X(friends) X(friendsTels) X(tels) X(childrenTels) X(books) X(bookPages) X(unorderedTels)             \
  X(unorderedChildrenTels) X(unorderedBooks) X(unorderedBookPages)
// clang-format on
#define X(accessor) QV_ASSERT(rSaved->accessor() == rLoaded->accessor());
  QV_ACCESSORS(X)
#undef X
  QV_ASSERT(rLoaded->isHappyJustNow());
  QV_ASSERT(rLoaded->bestFriend().isNull());
}

namespace {
void checkInheritedMembers(const MemberSet* pBase, const StrongRef<Entity>& entity, const std::wstring& name,
                           const std::string& ssn) {
  const std::wstring nameRes = member<std::wstring>(pBase, "name", entity);
  const std::string ssnRes = member<std::string>(pBase, "ssn", entity);
  const unsigned short age = 30, ageRes = member<unsigned short>(pBase, "age", entity);
  QV_ASSERT(name == nameRes);
  QV_ASSERT(ssn == ssnRes);
  QV_ASSERT(age == ageRes);
}

void changeInheritedMembers(const MemberSet* pBase, const StrongRef<Entity>& entity, const std::wstring& name,
                            const std::string& ssn) {
  member<std::wstring>(pBase, "name", entity) = name;
  member<std::string>(pBase, "ssn", entity) = ssn;
  member<unsigned short>(pBase, "age", entity) = 30;
  checkInheritedMembers(pBase, entity, name, ssn);
}

constexpr const wchar_t *workerName = L"Testing Worker name member.", *managerName = L"Testing Manager name member.";
constexpr const char *workerSsn = "Testing Worker ssn member.", *managerSsn = "Testing Manager ssn member.";

void changeWorker(const StrongRef<Worker>& rWorker) {
  const float wageRate = 0.5f;
  const std::wstring job = L"Testing Worker Job Member";
  const std::vector<std::vector<unsigned short>> hoursWorked{{8, 9, 10}, {11, 12}, {13}};
  const Raises raises(Date(1, 1, 2011), {Raise(Date(1, 1, 2011), 0.7f)});
  const MemberSet* const pSet = rWorker->memberSet();
  member<float>(pSet, "wageRate", rWorker) = wageRate;
  member<std::wstring>(pSet, "job", rWorker) = job;
  member<Raises>(pSet, "raises", rWorker) = raises;
  member<std::vector<std::vector<unsigned short>>>(pSet, "hoursWorked", rWorker) = hoursWorked;
  const float wageRateRes = member<float>(pSet, "wageRate", rWorker);
  const std::wstring jobRes = member<std::wstring>(pSet, "job", rWorker);
  const Raises raisesRes = member<Raises>(pSet, "raises", rWorker);
  const auto hoursWorkedRes = member<std::vector<std::vector<unsigned short>>>(pSet, "hoursWorked", rWorker);
  QV_ASSERT(wageRate == wageRateRes);
  QV_ASSERT(job == jobRes);
  QV_ASSERT(raises == raisesRes);
  QV_ASSERT(hoursWorked == hoursWorkedRes);
  changeInheritedMembers(pSet->base(), rWorker, workerName, workerSsn);
  rWorker->arrayCount(2);
  rWorker->arrayData(new float[2]{3.04f, 3.05f});
}

void changeManager(const StrongRef<Manager>& rManager) {
  const unsigned int salary = 100000;
  const std::wstring dept = L"Test Manager dep member.";
  const std::vector<Date> vacationDays{Date(2, 15, 2013), Date(2, 16, 2013), Date(2, 17, 2013)};
  const MemberSet* const pSet = rManager->memberSet();
  member<unsigned int>(pSet, "salary", rManager) = salary;
  member<std::wstring>(pSet, "dept", rManager) = dept;
  member<std::vector<Date>>(pSet, "vacationDays", rManager) = vacationDays;
  const unsigned int salaryRes = member<unsigned int>(pSet, "salary", rManager);
  const std::wstring deptRes = member<std::wstring>(pSet, "dept", rManager);
  const std::vector<Date> vacationDaysRes = member<std::vector<Date>>(pSet, "vacationDays", rManager);
  QV_ASSERT(salary == salaryRes);
  QV_ASSERT(dept == deptRes);
  QV_ASSERT(vacationDays == vacationDaysRes);
  changeInheritedMembers(pSet->base(), rManager, managerName, managerSsn);
}

void checkUnknown(const MemberSet* pBase, std::initializer_list<const char*> ids) {
  for (const char* const id : ids) {
    const Member* const attr = (*pBase)[id];
    QV_ASSERT(attr == NULL);
  }
}
}

void TestmemberWorkerSampleUnitTest::run() {
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  Segment* const pSegment = finder.primarySegment();
  {
    const StrongRef<Manager> boss =
        Manager::make(pSegment, L"Maggie", "Maggie_ssn", false, 40, Date(4, 4, 2004), 100000, L"Building", {});
    const StrongRef<Worker> junior =
        Worker::make(pSegment, L"Jim", "Jim_ssn", true, 25, Date(1, 1, 2001), 0.6f, L"Software Engineer", boss);
    const StrongRef<Worker> principal = Worker::make(pSegment, L"Peter", "Peter_ssn", true, 35, Date(3, 3, 2003), 0.8f,
                                                     L"Principle, Software Engineer", {});
    const StrongRef<Worker> senior =
        Worker::make(pSegment, L"Sam", "Sam_ssn", true, 30, Date(2, 2, 2002), 0.7f, L"Senior Software Engineer", {});
    boss->addGroups(senior);
    pSegment->addRoot(boss, "Maggie");
    pSegment->addRoot(principal, "Peter");
  }
  const StrongRef<Worker> rWorker = firstRoot<Worker>(pSegment);
  const StrongRef<Manager> rManager = firstRoot<Manager>(pSegment);
  if (!QV_ASSERT(rWorker) || !QV_ASSERT(rManager)) return;
  changeWorker(rWorker);
  changeManager(rManager);
  checkInheritedMembers(rWorker->memberSet()->base(), rWorker, workerName, workerSsn);
  checkUnknown(rWorker->memberSet()->base(), {"wageRate", "job", "raises", "hoursWorked"});
  checkInheritedMembers(rManager->memberSet()->base(), rManager, managerName, managerSsn);
  checkUnknown(rManager->memberSet()->base(), {"salary", "dept"});

  const SegmentSnapshot savedData(pSegment, SegmentSnapshot::eTraversal);
  const TemporaryFile file(L".zip");
  const ReloadedSegment reloaded(pSegment, file, /*binary*/ true);
  const SegmentSnapshot loadedData(reloaded.segment(), SegmentSnapshot::eTraversal);
  std::vector<StrongRef<Entity>> rootEntities2;
  reloaded.segment()->rootEntities(rootEntities2);
  QV_ASSERT(rootEntities2.size() == 2);
  const StrongRef<Worker> rWorker2 = firstRoot<Worker>(reloaded.segment());
  const StrongRef<Manager> rManager2 = firstRoot<Manager>(reloaded.segment());
  QV_ASSERT_OF(rWorker2, rWorker2->wageRate() == rWorker->wageRate());
  QV_ASSERT_OF(rWorker2, rWorker2->job() == rWorker->job());
  QV_ASSERT_OF(rWorker2, rWorker2->raises() == rWorker->raises());
  QV_ASSERT_OF(rWorker2, rWorker2->hoursWorked() == rWorker->hoursWorked());
  QV_ASSERT_OF(rManager2, rManager2->salary() == rManager->salary());
  QV_ASSERT_OF(rManager2, rManager2->dept() == rManager->dept());
  QV_ASSERT_OF(rManager2, rManager2->vacationDays() == rManager->vacationDays());
  QV_ASSERT_OF(rManager2, rManager2->groups().size() == 1 &&
                              rManager2->groups().front()->id() == rManager->groups().front()->id());
  QV_ASSERT(savedData == loadedData);
}

void TestnestedMemberMapUnitTestXML::run() {
  const TemporaryFile file(L".zip");
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  Document* const pDoc = utils.createServerDocument(file, 2, /*withSample*/ true);
  if (!QV_ASSERT(pDoc)) return;
  Asset* const pAsset = pDoc->asset(0u);
  const std::wstring assetName = pAsset->name();
  const XAssetRef* const pAssetRef =
      pAsset->addAssetRef(pDoc->asset(1u), LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
  if (!QV_ASSERT(pAssetRef)) return;
  Segment* const pNear = pAsset->segment(SegmentType::eDesign);
  Segment* const pFar = pDoc->asset(1u)->segment(SegmentType::eDesign);
  {
    const StrongRef<SimplePerson> rFar = SimplePerson::make(pFar, L"Fay", "123", false, 20);
    const StrongRef<SimplePerson> rFriend = SimplePerson::make(pNear, L"Frank", "456", false, 30);
    const StrongRef<SimplePerson> rSubject = SimplePerson::make(pNear, L"Paul", "Paul_ssn", true, 35);
    pNear->addRoot(rSubject, "paul");
    pFar->addRoot(rFar, "fay");
    SimplePerson::Connections& connections = rSubject->connectSimplePersonsToChange();
    for (const StrongRef<SimplePerson>& person : {rFriend, StrongRef<SimplePerson>(), rFar})
      connections.emplace(person, person);
  }
  const SegmentSnapshot savedData(pNear, SegmentSnapshot::eTraversal);
  utils.saveDocument(pDoc, /*binary*/ false, /*waitForUpload*/ false);
  utils.closeServerDocument(pDoc);

  const Document* const pDoc_load = utils.openServerDocument(file, /*fullyLoad*/ true);
  QV_ASSERT_OF(pDoc_load, pDoc_load->assets() == 2);
  const Asset* const pAsset_load = pDoc_load ? pDoc_load->asset(assetName) : nullptr;
  if (!QV_ASSERT(pAsset_load)) return;
  const SegmentSnapshot loadedData(pAsset_load->segment(SegmentType::eDesign), SegmentSnapshot::eTraversal);
  utils.closeServerDocument(file);
  QV_ASSERT(savedData == loadedData);
}

namespace {
void checkPostLoadCalls(const StrongRef<Employee>& rEmployee) {
  if (!QV_ASSERT(rEmployee)) return;
  QV_ASSERT(rEmployee->postAssetLoadCount() == 1);
  QV_ASSERT(rEmployee->hireDate().postAssetLoadCount() == 1);
  for (const auto& ref : rEmployee->promotionDates()) QV_ASSERT(ref.second.postAssetLoadCount() == 1);
}
}

void TestpostAssetLoadForValueMetaTypeUnitTest::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  const TemporaryFile file(L".zip");
  Document* const pDoc = utils.createServerDocument(file, 1, /*withSample*/ false);
  if (!QV_ASSERT(pDoc)) return;
  {
    Segment* const pSegment = pDoc->asset(0u)->segment(SegmentType::eDesign);
    const StrongRef<Manager> rManager =
        Manager::make(pSegment, L"Maggie", "Maggie_ssn", false, 40, Date(4, 4, 2004), 100000, L"Building", {});
    const StrongRef<Worker> rWorker = Worker::make(pSegment, L"Peter", "Peter_ssn", true, 35, Date(3, 3, 2003), 0.8f,
                                                   L"Principle, Software Engineer", {});
    rManager->promotionDatesToChange() = {{10, Date(10, 10, 2002)}};
    rWorker->promotionDatesToChange() = {{11, Date(22, 12, 2003)}, {12, Date(22, 12, 2004)}, {13, Date(22, 12, 2005)}};
    pSegment->addRoot(rManager, "Maggie");
    pSegment->addRoot(rWorker, "Peter");
  }
  pDoc->markDirty(true);
  utils.saveDocument(pDoc, /*binary*/ true, /*waitForUpload*/ false);
  utils.closeServerDocument(pDoc);

  const Document* const pDoc_load = utils.openServerDocument(file, /*fullyLoad*/ true);
  if (!QV_ASSERT(pDoc_load)) return;
  const Segment* const pSegment = pDoc_load->asset(0u)->segment(SegmentType::eDesign);
  std::vector<StrongRef<Entity>> roots;
  pSegment->rootEntities(roots);
  QV_ASSERT(roots.size() == 2);
  roots.clear();
  checkPostLoadCalls(firstRoot<Worker>(pSegment));
  checkPostLoadCalls(firstRoot<Manager>(pSegment));
  utils.closeServerDocument(file);
}
}
