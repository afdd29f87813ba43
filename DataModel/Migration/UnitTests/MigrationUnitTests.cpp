/*
 * Writes documents in the schema of an older version, opens them in the current one, and checks
 * the migrated values and the logs of migrator runs. A typical test makes a
 * MigrationUnitTestContext, then an OldFile that puts the old schema in force; it fills the
 * document, and OldFile saves, closes, ends the old schema and reopens. Pointers from before the
 * close are dead then, and entities are fetched again by root name. DocumentChain does the same
 * for three linked documents, and the last tests check files that must be refused.
 */
#include "DataModel/Migration/UnitTests/MigrationUnitTests.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Migration/Samples/InternWorkerM.h"
#include "DataModel/Migration/Samples/ManagerM.h"
#include "DataModel/Migration/Samples/MigratorRuns.h"
#include "DataModel/Migration/Samples/SimplePersonM.h"
#include "DataModel/Migration/Samples/SimpleStudentM.h"
#include "DataModel/Migration/Samples/StudentM.h"
#include "DataModel/Migration/Samples/WorkerM.h"
#include "DataModel/Migration/UnitTests/MigrationDebugHelper.h"
#include "DataModel/Migration/UnitTests/MigrationUnitTestContext.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"

#include <array>
#include <functional>
#include <optional>

namespace Qv {
namespace {
using MigratorNames = std::vector<std::string>;
using OldVersions = std::vector<std::pair<MetaType*, unsigned>>;

// Writes a file in the old schema, closes it, and opens it again in the current one. The old schema is in force from
// the constructor on.
class OldFile {
public:
  // The context has to be made first, so that it outlives this object, whose destructor closes a
  // document of its types. The MigrationDebugHelper already exists when this body runs, because
  // its member initializer builds it in place.
  OldFile(MigrationUnitTestContext& context, const OldVersions& versions) : m_context(context) {
    for (const auto& [metaType, version] : versions) m_oldSchema->changeMetaTypeVersion(metaType, version);
  }
  ~OldFile() {
    // The references go before the document whose entities they hold. Members are destroyed after
    // this body, so if a test stops early the document is still closed in the old schema. A
    // document with two assets lies in the same scratch file, so closing by path covers it too.
    m_prepared.clear();
    m_context.closeNewDoc1();
  }
  OldFile(const OldFile&) = delete;
  OldFile& operator=(const OldFile&) = delete;
  MigrationDebugHelper& oldSchema() { return *m_oldSchema; }

  // Gives an entity the helpers that hold its old members.
  template <class T>
  T* prepare(T* entity) {
    // The helpers have to exist before oldMember is used on a member that lies in them. The
    // reference noted below lets release undo both steps before the document closes.
    entity->doInitializeMigrationHelpers();
    entity->markMigrating();
    m_prepared.emplace_back(entity);
    return entity;
  }

  void save(Document* document) {
    // oldMember gives out a plain reference, and no setter notices a write through it, so
    // everything is marked dirty by hand. Otherwise the empty document from the first save could
    // remain on disk.
    for (unsigned i = 0; i < document->assets(); ++i) document->asset(i)->markDirty(/*newRevision*/ true);
    document->markDirty(/*newVersion*/ true);
    QV_ASSERT(m_context.m_utils.saveDocument(document));
  }
  void release() {
    for (; !m_prepared.empty(); m_prepared.pop_back()) {
      m_prepared.back()->doUninitializeMigrationHelpers();
      m_prepared.back()->clearMigrating();
    }
  }
  // Besides restoring the schema, this empties the logs of asset and document migrators, so what a
  // test finds in them comes from the opening that follows.
  void endOldSchema() { m_oldSchema.reset(); }
  void close() {
    // The order matters: the helpers go while the document is open, the document goes while the
    // schema still matches its objects, and then the current schema returns.
    release();
    m_context.closeNewDoc1();
    endOldSchema();
  }

  // Saves and closes the filled document of one asset, and opens it again, which migrates it.
  void migrate(const std::function<void()>& afterSave = [] {}) {
    save(m_context.m_pNewDoc1);
    // The file is written by now but the old schema still holds, which is the moment to delete the
    // helpers of value structs.
    afterSave();
    close();
    m_context.reopenNewDoc1();
  }
  StrongRef<Entity> root(const std::string& name) const { return m_context.m_pNewSegment1->rootEntity(name); }

  // Saves the migrated document. The application is asked before that replaces the old file.
  void saveMigrated() {
    MigrationUnitTestContext& context = m_context;
    // The handler must live during the save, as it is told of the migrated document there and
    // answers that saving may proceed. Reopening left the asset clean, so the document is marked
    // dirty first.
    const MigrationDebugDocMgmtHandler handler(/*allowSaving*/ true);
    context.m_pNewDoc1->markDirty(/*newVersion*/ true);
    context.m_utils.saveDocument(context.m_pNewDoc1);
    const std::vector<std::wstring>& migratedFilesPaths = handler.migratedFilesPaths();
    QV_ASSERT(migratedFilesPaths.size() == 1 && migratedFilesPaths[0] == context.m_migrationFile.toString());
  }

private:
  MigrationUnitTestContext& m_context;
  // Optional, so that the old schema can end while this object lives on to close the reopened
  // document. It is destroyed after m_prepared, which is declared below it.
  std::optional<MigrationDebugHelper> m_oldSchema{std::in_place};
  std::vector<StrongRef<Entity>> m_prepared;
};

// Finds a member in the version of the class that is in force.
template <class Member, class Class>
Member& oldMember(Class* entity, const std::string& id) {
  // The static type of the pointer picks the class whose member set is searched, and the version
  // in force decides which members that set has. Member must be the exact type in that version,
  // for example unsigned short for the experience of a WorkerM in version 1, because the cast from
  // an untyped address checks nothing. The entity is converted first, so that the address is that
  // of its Entity part.
  return *static_cast<Member*>(Class::s_metaType()->memberSet()->memberData(id, static_cast<Entity*>(entity)));
}

template <class T>
T* addedAsRoot(const StrongRefCreator<T>& entity, const std::string& name) {
  entity->segment()->addRoot(entity, name);
  return entity.target();
}

ManagerM* addManager(Segment* segment, const std::string& name = "Manager0") {
  return addedAsRoot(ManagerM::make(segment, ToIString(name), DateM(9, 23, 2000), 200, L"MFG", {}), name);
}

StudentM* addStudent(Segment* segment) {
  return addedAsRoot(StudentM::make(segment, L"Student0", 1, 11, 1, 1, 1, 1, 1, 11, 11.0f, 1.1), "Student0");
}

StudentInfoM seniorStudentInfo() { return StudentInfoM("Senior High School:2", 16); }

RaiseM raiseOf(const DateM& date) {
  RaiseM raise;
  raise.date(date);
  return raise;
}

RaisesM raisesOf(const DateM& date) {
  RaisesM raises;
  raises.nextDueRaise(date);
  raises.pastRaises().push_back(raiseOf(date));
  return raises;
}

void setShareAndStock(ManagerM* manager, unsigned share, unsigned stock) {
  // Needs a prepared manager and a version of ManagerM that has both members; the tests use
  // version 2. Migration adds the share to the stock, so 1000 and 2000 become 3000.
  oldMember<unsigned>(manager, "share") = share;
  oldMember<unsigned>(manager, "stock") = stock;
}

void checkRuns(const char* list, const MigratorNames& ran, const MigratorNames& expected) {
  // Each assertion also compares the sizes, so one run too many or too few fails all of them, and
  // the size is tested before the index is used. The expected list must not be empty, as nothing
  // would be asserted then.
  for (std::size_t i = 0; i < expected.size(); ++i) {
    const std::string text =
        formatText("%1%.size() == %2% && %1%[%3%] == _DNGH(\"%4%\")", list, expected.size(), i, expected[i]);
    QV_ASSERT_AS(text.c_str(), ran.size() == expected.size() && ran[i] == expected[i]);
  }
}

void checkAssetRuns(const MigratorNames& expected) { checkRuns("assetMigratorNames", ranAssetMigrators(), expected); }
void checkDocumentRuns(const MigratorNames& expected) {
  checkRuns("docMigratorNames", ranDocumentMigrators(), expected);
}

// The asset migrators that the context declares, with `before` in front of them and `after` behind them.
MigratorNames declaredMigrators(MigratorNames before = {}, const MigratorNames& after = {}) {
  // The order is that of the append calls in the context's constructor, with the numbers 0, 3, 1,
  // 2 and 0. A migrator added there has to be added here at the same place.
  before.insert(before.end(), {"TestDummyServerAssetMigrator", "TestEntityAddedAssetMigrator", "StudentMAssetMigrator",
                               "SimplePersonMAssetMigrator", "TestAlwaysRunMeIfMigrationAssetMigrator"});
  before.insert(before.end(), after.begin(), after.end());
  return before;
}
}

// ---- Members that came, went or changed their type ----

void TestmigrationNewMemberAddedTest::run() {
  MigrationUnitTestContext context(this);
  OldFile file(context, {{ManagerM::s_metaType(), 0}, {RaiseM::s_metaType(), 0}});
  Segment* const segment = context.createNewDoc1(/*binary*/ true);
  // The manager is made and added as a root while the arguments are evaluated, so the worker gets
  // a finished one. Neither is prepared, as the test writes no old member.
  addedAsRoot(WorkerM::make(segment, L"Worker0", DateM(8, 1, 2005), addManager(segment)), "Worker0");
  file.migrate();

  const StrongRef<ManagerM> manager = file.root("Manager0");
  QV_ASSERT_OF(manager, manager->stock() == 100);
  file.saveMigrated();
}

void TestmigrationMemberDeletedTest::run() {
  MigrationUnitTestContext context(this);
  OldFile file(context, {{ManagerM::s_metaType(), 2}});
  setShareAndStock(file.prepare(addManager(context.createNewDoc1(/*binary*/ true))), 1000, 2000);
  file.migrate();

  const StrongRef<ManagerM> manager = file.root("Manager0");
  QV_ASSERT_OF(manager, manager->stock() == 3000);
  file.saveMigrated();
}

void TestmigrationBaseMemberDeletedTest::run() {
  MigrationUnitTestContext context(this);
  // ManagerM goes back for share and stock, as in the test above; EmployeeM goes back as well for
  // graphicsNode, a member that comes from the base class.
  OldFile file(context, {{ManagerM::s_metaType(), 2}, {EmployeeM::s_metaType(), 1}});
  Segment* const segment = context.createNewDoc1(/*binary*/ true);
  ManagerM* const manager = file.prepare(addManager(segment));
  oldMember<StrongRef<EmployeeNodeM>>(manager, "graphicsNode") =
      addedAsRoot(EmployeeNodeM::make(segment, manager), "EmployeeNode0");
  setShareAndStock(manager, 1000, 2000);
  file.migrate();

  const StrongRef<ManagerM> managerRef = file.root("Manager0");
  QV_ASSERT_OF(managerRef, managerRef->hireDate() == DateM(9, 23, 2000));
  QV_ASSERT_OF(managerRef, managerRef->stock() == 3000);
  file.saveMigrated();
}

void TestmigrationMemberTypeChangedTest::run() {
  MigrationUnitTestContext context(this);
  OldFile file(context, {{WorkerM::s_metaType(), 1}, {RaiseM::s_metaType(), 2}, {DateM::s_metaType(), 0}});
  Segment* const segment = context.createNewDoc1(/*binary*/ true);
  WorkerM* const worker = addedAsRoot(WorkerM::make(segment, L"Worker1", DateM(8, 1, 2005)), "Worker1");
  // In version 1 the experience is a number, and in the current version a text: 5 has to come back
  // as Y5M0.
  oldMember<unsigned short>(file.prepare(worker), "experience") = 5;
  file.migrate();

  const StrongRef<WorkerM> workerRef = file.root("Worker1");
  QV_ASSERT_OF(workerRef, workerRef->experience() == _DNGH("Y5M0"));
  QV_ASSERT_OF(workerRef, workerRef->hireDate() == DateM(8, 1, 2005));
  file.saveMigrated();
}

void TestmigrationNewBaseMemberAddedTest::run() {
  MigrationUnitTestContext context(this);
  OldFile file(context, {{WorkerM::s_metaType(), 0}, {PersonM::s_metaType(), 0}, {PersonInfoM::s_metaType(), 0}});
  Segment* const segment = context.createNewDoc1(/*binary*/ true);
  ManagerM* const manager = file.prepare(addManager(segment));
  file.prepare(addedAsRoot(WorkerM::make(segment, L"Worker0", DateM(8, 1, 2005), manager), "Worker0"));
  file.prepare(addStudent(segment))->studentInfo(seniorStudentInfo());
  file.migrate();

  const StrongRef<StudentM> student = file.root("Student0");
  QV_ASSERT_OF(student, student->studentInfo().classes() == "Senior High School:2");
  // The test gives no home town, so this text has to come from the migration.
  QV_ASSERT_OF(student, student->studentInfo().homeTownAddress().m_town == _DNGI("homeTownMigrated"));
  file.saveMigrated();
}

void TestmigrationBaseMemberTypeChangedTest::run() {
  MigrationUnitTestContext context(this);
  OldFile file(context, {{PersonInfoM::s_metaType(), 1}});
  StudentM* const student = addStudent(context.createNewDoc1(/*binary*/ true));
  StudentInfoM info = seniorStudentInfo();
  // A value struct is no Entity, so prepare doesn't apply; the helpers are made by hand, before
  // homeTown is written.
  file.oldSchema().createMigrationHelpers(StudentInfoM::s_metaType(), &info);
  *static_cast<std::wstring*>(PersonInfoM::s_metaType()->memberSet()->memberData("homeTown", &info)) = L"Changchun";
  student->studentInfo(info);  // the copied value uses the helpers of the original
  // The student's copy relies on the helpers of info, so they have to last through the save, and
  // they have to be deleted before the old schema ends. The callback runs between the two.
  file.migrate([&] { file.oldSchema().deleteMigrationHelpers(StudentInfoM::s_metaType(), &info); });

  const StrongRef<StudentM> studentRef = file.root("Student0");
  QV_ASSERT_OF(studentRef, studentRef->studentInfo().classes() == "Senior High School:2");
  QV_ASSERT_OF(studentRef, studentRef->studentInfo().homeTownAddress().m_town == _DNGI("Changchun"));
  file.saveMigrated();
}

// ---- Members that moved ----

void TestmigrationDataMembersMovingToLeafTest::run() {
  MigrationUnitTestContext context(this);
  OldFile file(context, {{StudentM::s_metaType(), 1}, {PersonM::s_metaType(), 1}});
  // With 1 stored, the application's migrators 1, 2 and 3 are all due, among them
  // StudentMAssetMigrator. This has to come before the document is created and saved, since new
  // data is stored with this number.
  file.oldSchema().changeAssetTypeVersion(&context.m_assetType, 1);
  // The student is held as a PersonM because the old members belong to that class; with a StudentM
  // pointer, oldMember would search the member set of StudentM.
  PersonM* const person = file.prepare(addStudent(context.createNewDoc1(/*binary*/ true)));
  auto& phoneNos = oldMember<std::vector<unsigned>[2]>(person, "parentsPhoneNos");
  phoneNos[0] = {24681012};
  phoneNos[1] = {13579110};
  auto& ages = oldMember<unsigned short[2]>(person, "parentAges");
  ages[0] = 72;
  ages[1] = 65;
  file.migrate();

  const StrongRef<StudentM> student = file.root("Student0");
  QV_ASSERT_AS(
      "rStudent.isNotNull() && rStudent->parentsPhoneNos(0).size() == 1 && rStudent->parentsPhoneNos(0)[0] == 24681012",
      student.isNotNull() && student->parentsPhoneNos(0).size() == 1 && student->parentsPhoneNos(0)[0] == 24681012);
  QV_ASSERT_AS(
      "rStudent.isNotNull() && rStudent->parentsPhoneNos(1).size() == 1 && rStudent->parentsPhoneNos(1)[0] == 13579110",
      student.isNotNull() && student->parentsPhoneNos(1).size() == 1 && student->parentsPhoneNos(1)[0] == 13579110);
  QV_ASSERT_AS("rStudent.isNotNull() && rStudent->parentAges(0) == 72",
               student.isNotNull() && student->parentAges(0) == 72);
  QV_ASSERT_AS("rStudent.isNotNull() && rStudent->parentAges(1) == 65",
               student.isNotNull() && student->parentAges(1) == 65);
  file.saveMigrated();
  checkAssetRuns(declaredMigrators());
}

void TestmigrationDataMembersMovingToParentTest::run() {
  MigrationUnitTestContext context(this);
  OldFile file(context, {{StudentM::s_metaType(), 0}, {PersonM::s_metaType(), 0}});
  file.oldSchema().changeAssetTypeVersion(&context.m_assetType, 1);
  // The opposite direction: the student keeps its own type here, as version 0 of StudentM holds
  // birthDay, which now belongs to the base class.
  oldMember<DateM>(file.prepare(addStudent(context.createNewDoc1(/*binary*/ true))), "birthDay") = DateM(10, 28, 2011);
  file.migrate();

  const StrongRef<StudentM> student = file.root("Student0");
  QV_ASSERT_OF(student, student->birthDay() == DateM(10, 28, 2011));
  file.saveMigrated();
  checkAssetRuns(declaredMigrators());
}

void TestmigrationDataMembersMovingToRelativeTest::run() {
  MigrationUnitTestContext context(this);
  OldFile file(context, {{StudentM::s_metaType(), 2}, {StudentInfoM::s_metaType(), 1}});
  file.oldSchema().changeAssetTypeVersion(&context.m_assetType, 1);
  StudentM* const student = file.prepare(addStudent(context.createNewDoc1(/*binary*/ true)));
  // This info is given no promotions, so those found in it after migration must have come from the
  // old members of the student.
  student->studentInfo(seniorStudentInfo());
  oldMember<RaiseM>(student, "lastPromoted") = raiseOf(DateM(11, 9, 2011));
  oldMember<RaisesM>(student, "pastPromoted") = raisesOf(DateM(10, 23, 2011));
  file.migrate();

  const StrongRef<StudentM> studentRef = file.root("Student0");
  QV_ASSERT_AS("rStudent.isNotNull() && rStudent->studentInfo().lastPromoted().date() == DateM(11, 9, 2011)",
               studentRef.isNotNull() && studentRef->studentInfo().lastPromoted().date() == DateM(11, 9, 2011));
  QV_ASSERT_AS(
      "rStudent.isNotNull() && rStudent->studentInfo().pastPromoted().pastRaises().size() == 1 && "
      "rStudent->studentInfo().pastPromoted().pastRaises()[0].date() == DateM(10, 23, 2011)",
      studentRef.isNotNull() && studentRef->studentInfo().pastPromoted().pastRaises().size() == 1 &&
          studentRef->studentInfo().pastPromoted().pastRaises()[0].date() == DateM(10, 23, 2011));
  file.saveMigrated();
  checkAssetRuns(declaredMigrators());
}

void TestsegmentMigrationDataMembersMovingToRelativeTest::run() {
  MigrationUnitTestContext context(this);
  OldFile file(context, {{StudentM::s_metaType(), 4}, {StudentInfoM::s_metaType(), 2}});
  // The number of the segment type goes back, not that of the asset type, so
  // StudentMSegmentMigrator with its number 1 is due.
  file.oldSchema().changeSegmentTypeVersion(&context.m_designSegmentType, 1);
  StudentM* const student = file.prepare(addStudent(context.createNewDoc1(/*binary*/ true)));
  student->studentInfo(seniorStudentInfo());
  oldMember<unsigned char>(student, "id") = 11;
  file.migrate();

  const StrongRef<StudentM> studentRef = file.root("Student0");
  QV_ASSERT_AS("rStudent.isNotNull() && rStudent->studentInfo().id() == 11",
               studentRef.isNotNull() && studentRef->studentInfo().id() == 11);
  file.saveMigrated();
  // The end of the old schema doesn't empty the log of segment migrators; it was emptied when file
  // was made.
  checkRuns("segmentMigratorNames", ranSegmentMigrators(), {"StudentMSegmentMigrator"});
}

// ---- Classes with another base ----

void TestmigrationReparentByAddNewParentTest::run() {
  MigrationUnitTestContext context(this);
  OldFile file(context, {{InternWorkerM::s_metaType(), 0}});
  Segment* const segment = context.createNewDoc1(/*binary*/ true);
  InternWorkerM* const worker =
      file.prepare(addedAsRoot(InternWorkerM::make(segment, L"Worker1", DateM(8, 1, 2005), 100, L"MFG"), "Worker1"));
  worker->experience("Y5M3");
  worker->sickLeaveDays(2);
  file.migrate();

  const StrongRef<InternWorkerM> workerRef = file.root("Worker1");
  QV_ASSERT_OF(workerRef, workerRef->experience() == _DNGH("Y5M3"));
  QV_ASSERT_OF(workerRef, workerRef->sickLeaveDays() == 2);
  file.saveMigrated();
  // The asset number was not lowered, so the migrators with numbers 1, 2 and 3 are not due. The
  // two with number 0 run because there is something to migrate.
  checkAssetRuns({"TestDummyServerAssetMigrator", "TestAlwaysRunMeIfMigrationAssetMigrator"});
}

void TestmigrationReparentByRemoveOldParentTest::run() {
  MigrationUnitTestContext context(this);
  OldFile file(context, {{SimplePersonM::s_metaType(), 0}, {PersonM::s_metaType(), 1}});
  // A stored 2 skips StudentMAssetMigrator, whose number is 1, and leaves those with 2 and 3 due.
  file.oldSchema().changeAssetTypeVersion(&context.m_assetType, 2);
  Segment* const segment = context.createNewDoc1(/*binary*/ true);
  SimplePersonM* const person = file.prepare(addedAsRoot(SimplePersonM::make(segment, L""), "SimplePerson1"));
  // In version 0 the person has a PersonM part, which is reached by its meta type. The part is
  // prepared separately, because it holds old members itself. The name is set on this part and has
  // to be found on the person after migration.
  auto* const part = static_cast<PersonM*>(static_cast<Entity*>(person->queryMTInterface(PersonM::s_metaType())));
  file.prepare(part)->name(L"SimplePerson1");
  auto& ages = oldMember<unsigned short[2]>(part, "parentAges");
  ages[0] = 72;
  ages[1] = 65;
  file.migrate();

  const StrongRef<SimplePersonM> simplePerson = file.root("SimplePerson1");
  QV_ASSERT_OF(simplePerson, simplePerson->name() == _DNGI("SimplePerson1"));
  checkAssetRuns({"TestDummyServerAssetMigrator", "TestEntityAddedAssetMigrator", "SimplePersonMAssetMigrator",
                  "TestAlwaysRunMeIfMigrationAssetMigrator"});
}

// ---- Which asset migrators run, and in what order ----

namespace {
// Checks which migrators run for a file that has seen no migrator of the application, nor of the given extensions.
void checkRunsForOldManager(MigrationUnitTestContext& context, const MigratorNames& expected,
                            const std::vector<std::string>& extensions = {}) {
  // Version 0 of ManagerM gives the opening something to migrate; the result is judged by the log
  // alone. Each call starts with empty logs and a new document in the same scratch file, so a test
  // can call this twice.
  OldFile file(context, {{ManagerM::s_metaType(), 0}});
  file.oldSchema().changeAssetTypeVersion(&context.m_assetType, 1);
  // 100 lies below the 101 and 102 that the tests give to their extension migrators, so these are
  // due.
  for (const std::string& module : extensions)
    file.oldSchema().changeAssetTypeVersion(&context.m_assetType, module, 100);
  addManager(context.createNewDoc1(/*binary*/ true));
  file.migrate();
  checkAssetRuns(expected);
}

void checkRunsAfterHandOver() {
  // TestEntityAddedAssetMigrator is not due by its number 3, as the asset number was not lowered.
  // It runs because an entity or value was handed to it during migration; without that the list
  // has two names, as for InternWorkerM.
  checkAssetRuns(
      {"TestDummyServerAssetMigrator", "TestEntityAddedAssetMigrator", "TestAlwaysRunMeIfMigrationAssetMigrator"});
}
}

void TestmigrationSpecifyOrderofAssetMigratorsTest::run() {
  MigrationUnitTestContext context(this);
  // Its place, not its number, decides when it runs: 4 is the highest number among the
  // application's migrators here, yet this one comes first.
  context.m_assetType.insertAssetMigrator(
      "TestInsertedAssetMigrator", 4, "Tests",
      "I want to this application asset migrator be executed before TestDummyServerAssetMigrator",
      "TestDummyServerAssetMigrator", /*after*/ false, "");
  checkRunsForOldManager(context, declaredMigrators({"TestInsertedAssetMigrator"}));
  context.m_assetType.eraseAssetMigrator("TestInsertedAssetMigrator", /*delayed*/ false);
  checkRunsForOldManager(context, declaredMigrators());
}

void TestmigrationAssetExtensionsMigratorsTest::run() {
  MigrationUnitTestContext context(this);
  AssetType& type = context.m_assetType;
  const std::string description = "Test case for asset migrator which have a unchanged extension name";
  type.appendAssetMigrator("TestFirstExtension1AssetMigrator", 101, "Tests", description, "Extension1");
  // Placed before the migrator with 101, so 102 runs first. Both come after the migrators of the
  // application.
  type.insertAssetMigrator("TestSecondExtension1AssetMigrator", 102, "Tests", description,
                           "TestFirstExtension1AssetMigrator", /*after*/ false, "Extension1");
  type.appendAssetMigrator("TestFirstExtension2AssetMigrator", 101, "Tests", "Test" + description, "Extension2");
  const MigratorNames extensions{"TestSecondExtension1AssetMigrator", "TestFirstExtension1AssetMigrator",
                                 "TestFirstExtension2AssetMigrator"};
  checkRunsForOldManager(context, declaredMigrators({}, extensions), {"Extension1", "Extension2"});
  for (const std::string& name : extensions) type.eraseAssetMigrator(name, /*delayed*/ false);
}

void TesttestDelayedAssetMigrator::run() {
  MigrationUnitTestContext context(this);
  AssetType& type = context.m_assetType;
  type.appendDelayedAssetMigrator("TestAppendDelayedAssetMigrator", 4, "Tests",
                                  "Test case for appending delayed asset migrator", "");
  // Delayed migrators run behind the ordinary ones, and have an order of their own: this one with
  // 5 runs before the one with 4.
  type.insertDelayedAssetMigrator("TestInsertDelayedAssetMigrator", 5, "Tests",
                                  "Test case for inserting delayed asset migrator", "TestAppendDelayedAssetMigrator",
                                  /*after*/ false, "");
  checkRunsForOldManager(context,
                         declaredMigrators({}, {"TestInsertDelayedAssetMigrator", "TestAppendDelayedAssetMigrator"}));
  type.eraseAssetMigrator("TestInsertDelayedAssetMigrator", /*delayed*/ true);
  checkRunsForOldManager(context, declaredMigrators({}, {"TestAppendDelayedAssetMigrator"}));
}

void TestmigrationEntityAddedIntoAssetMigratorTest::run() {
  MigrationUnitTestContext context(this);
  OldFile file(context, {{ManagerM::s_metaType(), 3}});
  file.prepare(addManager(context.createNewDoc1(/*binary*/ true)));
  file.migrate();
  checkRunsAfterHandOver();
}

void TestmigrationValueInstanceAddedIntoAssetMigratorTest::run() {
  MigrationUnitTestContext context(this);
  OldFile file(context, {{RaiseM::s_metaType(), 3}});
  StudentInfoM info = seniorStudentInfo();
  info.pastPromoted(raisesOf(DateM(10, 23, 2011)));
  addStudent(context.createNewDoc1(/*binary*/ true))->studentInfo(info);
  file.migrate();
  checkRunsAfterHandOver();
}

// ---- Document migrators ----

void TestmigrationDocumentMigratorTest::run() {
  MigrationUnitTestContext context(this);
  // OldFile::migrate handles the document with one asset, so its steps are written out here for
  // two, in the same order. The numbers are set before the document is created, as new data is
  // stored with them.
  const auto migrate = [&](OldFile& file, const std::vector<std::pair<std::string, unsigned>>& numbers) {
    for (const auto& [module, number] : numbers)
      file.oldSchema().changeDocumentTypeVersion(&context.m_docType, module, number);
    context.createNewDoc2(/*binary*/ true);
    setShareAndStock(file.prepare(addManager(context.m_pNewSegment2_1)), 1000, 2000);
    setShareAndStock(file.prepare(addManager(context.m_pNewSegment2_2, "Manager1")), 3000, 4000);
    file.save(context.m_pNewDoc2);
    file.release();
    context.closeNewDoc2();
    file.endOldSchema();
    context.reopenNewDoc2();
  };
  const OldVersions versions{{ManagerM::s_metaType(), 2}};
  {
    OldFile file(context, versions);
    // 1 makes both migrators of the application due. The extensions keep their current numbers, so
    // theirs don't run.
    migrate(file, {{"Application", 1}});
    const StrongRef<ManagerM> manager = context.m_pNewSegment2_1->rootEntity("Manager0");
    const StrongRef<ManagerM> manager1 = context.m_pNewSegment2_2->rootEntity("Manager1");
    // Migration of the class adds the share once, as in the tests above, and the document
    // migrators bring it in once more: 1000 + 2000 + 1000 = 4000.
    QV_ASSERT_OF(manager, manager->stock() == (1000 + 2000 + 1000));
    QV_ASSERT_OF(manager1, manager1->stock() == (3000 + 4000 + 3000));
    checkDocumentRuns({"PeekEntitiesInAllAssetsDocumentMigrator", "PeekEntitiesToMigrateDocumentMigrator"});
  }
  {  // the managers are given to a migrator that is not due
    OldFile file(context, versions);
    // 1 lies below 100 and 200, so all three extension migrators are due, while the application's
    // number stays current.
    migrate(file, {{"Extension1", 1}, {"Extension2", 1}});
    checkDocumentRuns({"TestFirstExtension1DocumentMigrator", "TestFirstExtension2DocumentMigrator",
                       "TestSecondExtension2DocumentMigrator"});
  }
  OldFile file(context, versions);
  // 101 is above 100 and below 200, so Extension2 skips its first migrator and runs its second.
  migrate(file, {{"Extension1", 1}, {"Extension2", 101}});
  checkDocumentRuns({"TestFirstExtension1DocumentMigrator", "TestSecondExtension2DocumentMigrator"});
}

// ---- Three documents, each of which references the next ----

namespace {
// Document 0 references 1, and 1 references 2. The arrays are refilled from the references at each
// opening, so pointers taken before a close must not be used after it.
class DocumentChain {
public:
  using Events = std::vector<std::pair<void*, std::string>>;
  explicit DocumentChain(UnitTestUtils& utils) : m_utils(utils) {}
  const std::wstring& path(unsigned i) const { return m_files[i].toString(); }

  void writeOld(MigrationUnitTestContext& context) {
    OldFile file(context, {{ManagerM::s_metaType(), 2}});
    file.oldSchema().changeDocumentTypeVersion(&context.m_docType, 1);
    for (const unsigned i : {0, 1, 2}) {
      documents[i] = m_utils.createServerDocument("DummyAssetType", path(i), 1, /*withSample*/ true);
      if (!documents[i]) throw Exception(L"A document of the test is missing.");
      assets[i] = documents[i]->asset(0u);
      m_utils.saveDocument(documents[i]);
      ManagerM* const manager = addManager(assets[i]->segment(SegmentType::eDesign), "Manager" + std::to_string(i));
      setShareAndStock(file.prepare(manager), 1000 + i, 2000 + i);
    }
    for (const unsigned i : {0, 1})
      assets[i]->addAssetRef(assets[i + 1], LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
    // file.save marks the assets of the document it is given, which is the first, so those of the
    // others are marked here.
    for (Asset* const asset : assets) asset->markDirty(/*newRevision*/ true);
    file.save(documents[0]);
    follow(documents[0]);
    for (const unsigned i : {0, 1}) checkLink(documents[i], documents[i + 1]);
    // The helpers go before the documents, and the old schema ends after both, when file is
    // destroyed at the end of this method.
    file.release();
    close();
  }

  void open() { follow(m_utils.openServerDocument(path(0), /*fullyLoad*/ true)); }
  void close() {
    for (const unsigned i : {0, 1, 2}) m_utils.closeServerDocument(path(i));
    QV_ASSERT_AS("pDocMgr->documents() == nDocuments", DocumentMgr::get()->documents() == m_nDocuments);
  }

  // Each event comes for the deepest document first, and for all three documents before the next event.
  void checkEvents(const TestDocumentAssetEventSite& site, const Events& afterInitialization) const {
    // Without extra events the list has 12 entries: six for half opening, three for initialization
    // and three for completed migrators. It starts with asset 2, document 2, asset 1, document 1.
    // Call this after open, so that the pointers are those of the opening that was noted.
    Events expected;
    for (const unsigned i : {2, 1, 0}) {
      expected.emplace_back(assets[i], "assetHalfOpened");
      expected.emplace_back(documents[i], "documentHalfOpened");
    }
    for (const unsigned i : {2, 1, 0}) expected.emplace_back(assets[i], "assetFullyInitialized");
    expected.insert(expected.end(), afterInitialization.begin(), afterInitialization.end());
    for (const unsigned i : {2, 1, 0}) expected.emplace_back(documents[i], "documentMigratorsCompleted");
    const Events& events = site.m_documentsEventsOrder;
    QV_ASSERT(events.size() == expected.size());
    for (std::size_t i = 0; i < expected.size(); ++i) {
      const std::string text =
          formatText("testDocumentAssetEvents.m_documentsEventsOrder[%1%] is %2%", i, expected[i].second);
      // A failed assertion doesn't end the method, so the size is tested again before the index is
      // used.
      QV_ASSERT_AS(text.c_str(), events.size() > i && events[i] == expected[i]);
    }
  }

  std::array<Document*, 3> documents{};
  std::array<Asset*, 3> assets{};

private:
  void follow(Document* top) {
    QV_ASSERT_AS("pDocMgr->documents() == nDocuments + 3", DocumentMgr::get()->documents() == m_nDocuments + 3);
    for (const unsigned i : {0, 1, 2}) {
      // The first asset comes from top, which may be null after a failed opening; the other two
      // come from reference 0 of the asset before. The throw keeps the next round from following a
      // null pointer.
      assets[i] = i != 0 ? assets[i - 1]->refdAsset(0) : top ? top->asset(0u) : nullptr;
      if (!assets[i]) throw Exception(L"A document of the test is missing.");
      documents[i] = assets[i]->document();
      QV_ASSERT(documents[i]->assets() == 1);
      QV_ASSERT(assets[i]->refdAssets() == (i == 2 ? 0u : 1u));
    }
  }

  static void checkLink(const Document* from, const Document* to) {
    LinkMgr* const linkMgr = LinkMgr::find(from);
    if (!QV_ASSERT_AS("pLinkMgr", linkMgr)) return;
    QV_ASSERT_AS("pLinkMgr->numLinks() == 1", linkMgr->numLinks() == 1);
    const std::shared_ptr<LinkInfo> linkInfo = linkMgr->linkInfo(linkMgr->getLinkName(to));
    if (!QV_ASSERT_AS("pLinkInfo", linkInfo)) return;
    QV_ASSERT(linkInfo->fromPath() == from->path());
    QV_ASSERT_AS("pLinkInfo->linkType() == LinkMgmtType::ELinkType::eRequired",
                 linkInfo->linkType() == LinkMgmtType::ELinkType::eRequired);
    QV_ASSERT(linkInfo->pathType() == LinkMgmtType::EPathType::eAbsolute);
    QV_ASSERT(linkInfo->resolvedToPath_downloadIfNeeded() == to->path());
  }

  UnitTestUtils& m_utils;
  // Counted when the chain is made, so the chain has to be made before its documents are opened;
  // follow and close compare with it.
  const unsigned m_nDocuments = DocumentMgr::get()->documents();
  const TestScratchFile m_files[3] = {{L"multiDocOpenTest0.zip", /*startClean*/ true, false},
                                      {L"multiDocOpenTest1.zip", /*startClean*/ true, false},
                                      {L"multiDocOpenTest2.zip", /*startClean*/ true, false}};
};
}

void TestmigrationMultiDocDocumentMigratorsUnitTest::run() {
  const ReferenceSpecificVersionSwitch latestVersions(false);
  MigrationUnitTestContext context(this);
  DocumentChain chain(context.m_utils);
  chain.writeOld(context);
  {
    // Subscribed before the opening and gone before the close, so the noted events are those of
    // the opening.
    const TestDocumentAssetEventSite testDocumentAssetEvents;
    chain.open();
    const std::string all = "PeekEntitiesInAllAssetsDocumentMigrator", given = "PeekEntitiesToMigrateDocumentMigrator";
    checkDocumentRuns({all, given, all, given, all, given});
    chain.checkEvents(testDocumentAssetEvents, {});
    for (const unsigned i : {0, 1, 2}) {
      const StrongRef<ManagerM> manager =
          chain.assets[i]->segment(SegmentType::eDesign)->rootEntity("Manager" + std::to_string(i));
      // The share counts twice, as in the test for one document: for i = 2 this is 2002 + 2 * 1002
      // = 4006.
      QV_ASSERT_OF(manager, manager->stock() == 2000 + i + 2 * (1000 + i));
    }
  }
  chain.close();

  {  // the last document is saved while the document that references it is closed
    // No class goes back this time, just the number of the document type. The last document is
    // stored with 2, so PeekEntitiesToMigrateDocumentMigrator is due again at its next opening.
    OldFile file(context, {});
    // The last document is still old on disk, as the chain was closed without saving. Opening
    // migrates it, and its save then asks the handlers, of which this one lets it proceed.
    const MigrationDebugDocMgmtHandler handler(/*allowSaving*/ true);
    file.oldSchema().changeDocumentTypeVersion(&context.m_docType, 2);
    Document* const alone = context.m_utils.openServerDocument(chain.path(2), /*fullyLoad*/ true);
    if (QV_ASSERT(alone)) file.save(alone);
    chain.close();
  }
  {
    const TestDocumentAssetEventSite testDocumentAssetEvents;
    chain.open();
    // The second asset references the one that was saved without it, and is told so after
    // initialization and before the document migrators complete. The argument reads assets[1]
    // after open has refilled it.
    chain.checkEvents(testDocumentAssetEvents, {{chain.assets[1], "assetOutOfContextChange"}});
  }
  chain.close();
}

// ---- Refusals ----

namespace {
void checkRefused(const MigrationUnitTestContext& context, const std::string& code) {
  Status status;
  // Goes straight to the DocumentMgr, so that the errors of the opening can be read from status.
  DocumentMgr::get()->open(context.m_migrationFile, status, nullptr);
  const std::string text = "status.isError() && status.matchingError(_DNGH(\"" + code + "\")).first";
  QV_ASSERT_AS(text.c_str(), status.isError() && status.matchingError(code).first);
}
}

void TestmigrationDisallowSchemaMigrationTest::run() {
  MigrationUnitTestContext context(this);
  const OldVersions versions{{SimpleStudentM::s_metaType(), 0}};
  OldFile file(context, versions);
  addedAsRoot(SimpleStudentM::make(context.createNewDoc1(/*binary*/ true), L"SimpleStudent0", 1, 11, 11.0f),
              "SimpleStudent0");
  file.save(context.m_pNewDoc1);
  file.close();
  checkRefused(context, "Clients don't want to support migration of some of their schema changes!");

  // The same old version is put in force again, so file and schema agree and the opening has to
  // succeed. That shows the refusal to be due to the difference, not to the file. The object also
  // closes the document at the end.
  const OldFile asWritten(context, versions);
  Status status;
  Document* const document = DocumentMgr::get()->open(context.m_migrationFile, status, nullptr);
  QV_ASSERT(status.isOk());
  if (document) document->loadAllPersistedSegments(status);
  QV_ASSERT(status.isOk());
}

void TestmigrationOpenNewVersionTest::run() {
  MigrationUnitTestContext context(this);
  OldFile file(context, {});
  addStudent(context.createNewDoc1(/*binary*/ true));
  file.save(context.m_pNewDoc1);
  // Closed without file.close, because the helper in file is needed again: here the file is
  // current, and the process is made older than it.
  context.closeNewDoc1();

  file.oldSchema().changeMetaTypeVersion(StudentM::s_metaType(), 2);
  checkRefused(context, "Forward compatibility is not supported:");
  // StudentM stays at version 2, so now the class and the asset number are both older than the
  // file.
  file.oldSchema().changeAssetTypeVersion(&context.m_assetType, 1);
  checkRefused(context, "Forward compatibility is not supported:");
}

void TestmigrationOpenOldVersionInXMLTest::run() {
  // Either difference has to bring the refusal: in the first round the class is older, in the
  // second the number of the asset type. The context and file of one round are gone before the
  // next begins.
  for (const bool isClassOlder : {true, false}) {
    MigrationUnitTestContext context(this);
    OldFile file(context, {});
    if (isClassOlder)
      file.oldSchema().changeMetaTypeVersion(StudentM::s_metaType(), 2);
    else
      file.oldSchema().changeAssetTypeVersion(&context.m_assetType, 1);
    file.prepare(addStudent(context.createNewDoc1(/*binary*/ false)));
    file.save(context.m_pNewDoc1);  // a document that is on disk stays XML when it is saved
    file.close();
    checkRefused(context, "Migration is not supported in XML model!");
  }
}
}
