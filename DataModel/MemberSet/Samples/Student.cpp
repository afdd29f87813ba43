/*
 * Creates students, tells the data model about their fields and records which save and load steps
 * have reached them. make() builds the object, fills in the numbers that the constructor doesn't
 * take and hands it to created(). Both constructors set up the member set if needed, and that step
 * also registers the callback whose four functions set flags on the student. Apart from this, a
 * student remembers the manager that last became angry until that manager is about to be deleted.
 */
#include "DataModel/MemberSet/Samples/Student.h"

#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "Platform/Base/Text.h"

namespace {
// Holds no state, so one object can serve many students. The cast in student() is unchecked: the
// entity must really be a Student, which is why the callback is set on the meta type of Student.
class StudentDMCallback : public Qv::DataModelCallback {
  static Qv::Student& student(Qv::Entity* entity) { return *static_cast<Qv::Student*>(entity); }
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

StrongRefCreator<Student> Student::make(Segment* segment, const std::wstring& name, std::string ssn, bool isMale,
                                        unsigned short age, char grade, short classes, int noOfCourses,
                                        int64 noOfStudent, unsigned char rank, unsigned short noOfLab,
                                        unsigned int noOfRoom, uint64 noOfBuilding, float scores, double allowance) {
  auto* const student = new Student(segment, name, std::move(ssn), isMale, age);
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
  // The info holds its own copies: with classes 3 and age 20, m_classes and
  // studentInfo().classes() both start at 3, but a later change of one doesn't reach the other.
  student->m_studentInfo = StudentInfo(classes, age);
  // Comes last, so that created() receives a student whose numbers are already set.
  return created(student);
}

Student::Student(Segment* segment, const std::wstring& name, std::string ssn, bool isMale, unsigned short age)
    : Person(segment, name, std::move(ssn), isMale, age) {
  initializeMemberSetIfNeeded();
}

Student::Student(Segment* segment, uint64 id) : Person(segment, id) { initializeMemberSetIfNeeded(); }

void Student::initializeMemberSet(std::uint32_t, MemberSet* set) {
  // The flags and m_theAngryManager are left out of the set, so code that works through the member
  // set doesn't see them.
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
  set->addNewMember("birthDay", &m_birthDay);
  set->addNewMember("lastPromoted", &m_lastPromoted);
  set->addNewMember("pastPromoted", &m_pastPromoted);
  set->addNewMember("studentInfo", &m_studentInfo);
  // Static because the meta type is given its address, which must stay valid after this function
  // returns.
  static StudentDMCallback callback;
  s_metaType()->dataModelCallback(&callback);
}

void Student::onManagerAngry(StrongRef<Manager> manager) { m_theAngryManager = PassiveRef<Entity>(manager); }

void Student::onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact) {
  // The deletion of another observed entity leaves the reference as it is.
  if (m_theAngryManager == entity) m_theAngryManager.setNull();
}

std::wstring Student::onToString() {
  // The placeholders follow the order of the arguments, so a new field needs both. The last one
  // takes the text of the base class.
  return formatText(
      L"Student grade: %1% class: %2% noOfCourses: %3% noOfStudent: %4% rank: %5% noOfLab: %6% noOfRoom: %7% "
      L"noOfBuilding: %8% scores: %9% allowance: %10% (Base %11%)",
      m_grade, m_classes, m_noOfCourses, m_noOfStudent, m_rank, m_noOfLab, m_noOfRoom, m_noOfBuilding, m_scores,
      m_allowance, Person::onToString());
}
}
