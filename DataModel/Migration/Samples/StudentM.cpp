#include "DataModel/Migration/Samples/StudentM.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Migration/Samples/MigratorRuns.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/EntityChange.h"
#include "Platform/Base/Text.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(StudentM, PersonM, "ADDINID", "239577E0-7004-413F-A4F4-CD21FEF4CEF9", 5)

StrongRefCreator<StudentM> StudentM::make(Segment* segment, const std::wstring& name, char grade, short classes,
                                          int noOfCourses, long long noOfStudent, unsigned char rank,
                                          unsigned short noOfLab, unsigned noOfRoom, unsigned long long noOfBuilding,
                                          float scores, double allowance) {
  auto* const student = new StudentM(segment, name);
  student->m_grade = grade;
  student->m_classes = classes;
  student->m_noOfCourses = noOfCourses;
  student->m_noOfStudent = noOfStudent;
  student->m_rank = rank;
  student->m_noOfLab = noOfLab;
  student->m_noOfRoom = noOfRoom;
  student->m_noOfBuilding = noOfBuilding;
  student->m_scores = scores;
  student->m_allowance = allowance;
  return created(student);
}

StudentM::StudentM(Segment* segment, const std::wstring& name) : PersonM(segment, name) {
  initializeMemberSetIfNeeded();
}
StudentM::StudentM(Segment* segment, uint64 id) : PersonM(segment, id) { initializeMemberSetIfNeeded(); }

void StudentM::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  set->addNewMember("grade", &m_grade);
  set->addNewMember("classes", &m_classes);
  set->addNewMember("noOfCourses", &m_noOfCourses);
  set->addNewMember("noOfStudent", &m_noOfStudent);
  set->addNewMember("rank", &m_rank);
  set->addNewMember("noOfLab", &m_noOfLab);
  set->addNewMember("noOfRoom", &m_noOfRoom);
  set->addNewMember("noOfBuilding", &m_noOfBuilding);
  set->addNewMember("scores", &m_scores);
  set->addNewMember("allowance", &m_allowance);
  set->addNewMember("studentInfo", &m_studentInfo);
  if (version == 0) migrationHelper().addNewMember(set, "birthDay", &StudentMMigrationHelper::birthDay);
  if (version <= 2) {
    migrationHelper().addNewMember(set, "lastPromoted", &StudentMMigrationHelper::lastPromoted);
    migrationHelper().addNewMember(set, "pastPromoted", &StudentMMigrationHelper::pastPromoted);
  }
  if (version >= 2) {
    set->addNewMember("parentsPhoneNos", &m_parentsPhoneNos);
    set->addNewMember("parentAges", &m_parentAges);
  }
  if (version == 4) migrationHelper().addNewMember(set, "id", &StudentMMigrationHelper::id);
}

EMigrationStatus StudentM::postMigrate(std::uint32_t storedVersion) {
  if (storedVersion == 3) return EMigrationStatus::eComplete;
  if (storedVersion == 0) birthDay(migrationHelper()->birthDay);
  if (const PersonMMigrationHelper* const person = PersonM::migrationHelper().get(); person && storedVersion <= 1) {
    for (const unsigned parent : {0, 1}) {
      parentsPhoneNos(person->parentsPhoneNos[parent], parent);
      parentAges(person->parentAges[parent], parent);
    }
  }
  if (storedVersion <= 2)
    requiredMigrator(asset()->assetMigrator("StudentMAssetMigrator"))->addEntity(this);
  else
    requiredMigrator(segment()->segmentMigrator("StudentMSegmentMigrator"))->addEntity(this);
  return EMigrationStatus::eIncomplete;
}

void StudentM::studentInfo(const StudentInfoM& studentInfo) {
  const EntityChange change(this);
  m_studentInfo = studentInfo;
}

void StudentM::parentAges(unsigned short age, unsigned index) {
  const EntityChange change(this);
  m_parentAges[index] = age;
}

void StudentM::parentsPhoneNos(const std::vector<unsigned>& numbers, unsigned index) {
  const EntityChange change(this);
  m_parentsPhoneNos[index] = numbers;
}

std::wstring StudentM::onToString() {
  return formatText(
      L"Student grade: %1% class: %2% noOfCourses: %3% noOfStudent: %4% rank: %5% noOfLab: %6% noOfRoom: %7% "
      L"noOfBuilding: %8% scores: %9% allowance: %10% (Base %11%)",
      m_grade, m_classes, m_noOfCourses, m_noOfStudent, m_rank, m_noOfLab, m_noOfRoom, m_noOfBuilding, m_scores,
      m_allowance, PersonM::onToString());
}

void StudentMAssetMigrator::migrate() {
  for (const StrongRef<StudentM> student : entitesToMigrate()) {
    student->m_studentInfo.lastPromoted(student->migrationHelper()->lastPromoted);
    student->m_studentInfo.pastPromoted(student->migrationHelper()->pastPromoted);
  }
  recordAssetMigratorRun(name());
}

void StudentMSegmentMigrator::migrate() {
  for (const StrongRef<StudentM> student : entitesToMigrate())
    student->m_studentInfo.id(student->migrationHelper()->id);
  recordSegmentMigratorRun(name());
}
}
