#include "DataModel/MemberSet/Samples/Student.h"

#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "Platform/Base/Text.h"

namespace {
class StudentDMCallback : public Qv::DataModelCallback {
  static Qv::Student& student(Qv::Entity* pEntity) { return *static_cast<Qv::Student*>(pEntity); }
  void onPreSave(Qv::Entity* p, Qv::IWriteStreamBase*, Context) override { student(p).studentPreSaveCalled(true); }
  void onPostSave(Qv::Entity* p, Qv::IWriteStreamBase*, Context) override { student(p).studentPostSaveCalled(true); }
  void onPreLoad(Qv::Entity* p, std::uint32_t, const Qv::IReadStreamBase*, Context) override {
    student(p).studentPreLoadCalled(true);
  }
  void onPostLoad(Qv::Entity* p, std::uint32_t, const Qv::IReadStreamBase*, Context) override {
    student(p).studentPostLoadCalled(true);
  }
};
}

namespace Qv {
QV_IMPLEMENT_INTERFACE(Student, "Qv::Student", Entity, IManagerObserver)
QV_IMPLEMENT_ENTITY_CLASS(Student, Person, "ADDINID", "9B7549B0-E201-4F74-AFAD-FB1335C36945", 0)

StrongRefCreator<Student> Student::make(Segment* pSegment, const std::wstring& name, std::string ssn, bool isMale,
                                        unsigned short age, char grade, short classes, int noOfCourses,
                                        int64 noOfStudent, unsigned char rank, unsigned short noOfLab,
                                        unsigned int noOfRoom, uint64 noOfBuilding, float scores, double allowance) {
  auto* const pStudent = new Student(pSegment, name, std::move(ssn), isMale, age);
  StrongRefCreator<Student> rStudent(pStudent);
  pStudent->m_grade = grade;
  pStudent->m_classes = classes;
  pStudent->m_noOfCourses = noOfCourses;
  pStudent->m_noOfStudent = noOfStudent;
  pStudent->m_rank = rank;
  pStudent->m_noOfLab = noOfLab;
  pStudent->m_noOfRoom = noOfRoom;
  pStudent->m_noOfBuilding = noOfBuilding;
  pStudent->m_scores = scores;
  pStudent->m_allowance = allowance;
  pStudent->m_studentInfo = StudentInfo(classes, age);
  pStudent->postCreation(DataChange::eTransacted);
  return rStudent;
}

Student::Student(Segment* pSegment, const std::wstring& name, std::string ssn, bool isMale, unsigned short age)
    : Person(pSegment, name, std::move(ssn), isMale, age) {
  initializeMemberSetIfNeeded();
}

Student::Student(Segment* pSegment, uint64 id) : Person(pSegment, id) { initializeMemberSetIfNeeded(); }

void Student::initializeMemberSet(std::uint32_t, MemberSet* pSet) {
  pSet->addNewMember("grade", &m_grade);
  pSet->addNewMember("classes", &m_classes);
  pSet->addNewMember("noOfCourses", &m_noOfCourses);
  pSet->addNewMember("noOfStudent", &m_noOfStudent);
  pSet->addNewMember("rank", &m_rank);
  pSet->addNewMember("noOfLab", &m_noOfLab);
  pSet->addNewMember("noOfRoom", &m_noOfRoom);
  pSet->addNewMember("noOfBuilding", &m_noOfBuilding);
  pSet->addNewMember("scores", &m_scores);
  pSet->addNewMember("allowance", &m_allowance);
  pSet->addNewMember("birthDay", &m_birthDay);
  pSet->addNewMember("lastPromoted", &m_lastPromoted);
  pSet->addNewMember("pastPromoted", &m_pastPromoted);
  pSet->addNewMember("studentInfo", &m_studentInfo);
  static StudentDMCallback callback;
  staticMetaType()->dataModelCallback(&callback);
}

void Student::onManagerAngry(StrongRef<Manager> manager) { m_theAngryManager = PassiveRef<Entity>(manager); }

void Student::onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact) {
  if (m_theAngryManager == entity) m_theAngryManager.setNull();
}

std::wstring Student::onToString() {
  return formatText(
      L"Student grade: %1% class: %2% noOfCourses: %3% noOfStudent: %4% rank: %5% noOfLab: %6% noOfRoom: %7% "
      L"noOfBuilding: %8% scores: %9% allowance: %10% (Base %11%)",
      m_grade, m_classes, m_noOfCourses, m_noOfStudent, m_rank, m_noOfLab, m_noOfRoom, m_noOfBuilding, m_scores,
      m_allowance, Person::onToString());
}
}
