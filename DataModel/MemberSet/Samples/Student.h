/*
 * Declares an entity that adds plain numbers, dates, raises and a nested value to a person. Its
 * constructors are protected, so outside code gets new students from make(). Besides the data, it
 * keeps four flags for the save and load steps and a reference to an angry manager, which the
 * observer functions maintain.
 */
#pragma once
// A sample entity with numbers of each size, which also observes managers.
#include "DataModel/MemberSet/Samples/IManagerObserver.h"
#include "DataModel/MemberSet/Samples/Person.h"
#include "DataModel/MemberSet/Samples/Raise.h"
#include "DataModel/MemberSet/Samples/StudentInfo.h"
#include "DataModel/Refs/PassiveRef.h"

namespace Qv {
class Student : public Person, public IManagerObserver {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  static StrongRefCreator<Student> make(Segment* segment, const std::wstring& name, std::string ssn, bool isMale,
                                        unsigned short age, char grade, short classes, int noOfCourses,
                                        int64 noOfStudent, unsigned char rank, unsigned short noOfLab,
                                        unsigned int noOfRoom, uint64 noOfBuilding, float scores, double allowance);

  const StudentInfo& studentInfo() const { return m_studentInfo; }
  // Turns the passive reference into a strong one, so the caller holds the manager by a StrongRef
  // while using it.
  StrongRef<Entity> theAngryManager() const { return StrongRef<Entity>(m_theAngryManager.getTarget()); }

  // The callback of the class sets these.
  bool studentPreSaveCalled() const { return m_preSaveCalled; }
  // The callback only passes true, so a flag stays set until someone passes false here. Reset it
  // before checking a second save or load.
  void studentPreSaveCalled(bool called) { m_preSaveCalled = called; }
  bool studentPostSaveCalled() const { return m_postSaveCalled; }
  void studentPostSaveCalled(bool called) { m_postSaveCalled = called; }
  bool studentPreLoadCalled() const { return m_preLoadCalled; }
  void studentPreLoadCalled(bool called) { m_preLoadCalled = called; }
  bool studentPostLoadCalled() const { return m_postLoadCalled; }
  void studentPostLoadCalled(bool called) { m_postLoadCalled = called; }

protected:
  Student(Segment* segment, const std::wstring& name, std::string ssn, bool isMale, unsigned short age);
  // Takes no field values: the numbers keep the zeros given below until something else fills them
  // in.
  Student(Segment* segment, uint64 id);
  ~Student() override = default;
  std::wstring onToString() override;
  void onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact transact) override;
  void onManagerAngry(StrongRef<Manager> manager) override;
  // Does nothing, so theAngryManager() still returns the manager after its anger is over. Another
  // angry manager replaces it, and its own deletion clears it.
  void onManagerAngryDone(StrongRef<Manager>) override {}
  QV_ENTITY_CLASS(Student)

private:
  char m_grade = 0;
  short m_classes = 0;
  int m_noOfCourses = 0;
  int64 m_noOfStudent = 0;
  unsigned char m_rank = 0;
  unsigned short m_noOfLab = 0;
  unsigned int m_noOfRoom = 0;
  uint64 m_noOfBuilding = 0;
  float m_scores = 0;
  double m_allowance = 0;
  Date m_birthDay;
  // make() has no parameters for the dates and raises, so a new student starts with their default
  // values.
  Raise m_lastPromoted;
  Raises m_pastPromoted;
  StudentInfo m_studentInfo;
  PassiveRef<Entity> m_theAngryManager;
  bool m_preSaveCalled = false;
  bool m_postSaveCalled = false;
  bool m_preLoadCalled = false;
  bool m_postLoadCalled = false;
};
using StudentMetaType = ConcreteEntityMetaType<Student>;
}
