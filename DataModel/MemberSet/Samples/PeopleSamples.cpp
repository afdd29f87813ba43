/*
 * Builds sample people in a segment and registers them under root names. The employees form a
 * hierarchy of which just the top manager becomes a root, while the simple persons and the
 * one-of-each samples are roots themselves. Root names are assigned through addRoot(), which first
 * moves a former holder of the name out of the way, so the samples can be made repeatedly in one
 * segment.
 */
#include "DataModel/MemberSet/Samples/PeopleSamples.h"

#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/MemberSet/Samples/Student.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Base/Text.h"

namespace Qv::PeopleSamples {
namespace {
// Sets members for which Manager::make() has no parameter. The indexed setters write to arrays of
// two, hence the indexes 0 and 1.
void fillPersonMembers(Manager& manager) {
  manager.address({10, L"Downing Street", L"London", L"UK", 1});
  for (const unsigned short age : {7, 9, 11}) manager.childAgesToChange().push_back(age);
  manager.parentAges(55, 0);
  manager.parentAges(54, 1);
  // The manager takes ownership and frees the array with delete[], so it must come from new[]. The
  // count set next must match its two elements.
  manager.arrayData(new float[2]());
  manager.arrayCount(2);
  // Fetch this pointer after arrayData() has stored the new array, because a pointer fetched
  // earlier would refer to the one just freed.
  float* const array = manager.arrayDataToChange();
  array[0] = 1.0f;
  array[1] = 3.14f;
  manager.parentsPhoneNos({1, 2}, 0);
  manager.parentsPhoneNos({3, 4}, 1);
  // Ownership of both objects passes to the manager, so nothing is deleted here.
  manager.pPhoneNos(new std::vector<unsigned int>{1, 2});
  manager.pDateOfDeath(new Date(1, 1, 2011));
}

void fillContainers(SimplePerson& person) {
  for (const unsigned short age : {57, 58}) person.parentsAgesToChange().push_back(age);
  person.parents({L"Fred", L"Mary"});
  // This is an ordered set, so iteration gives A, B, C whatever the order of insertion.
  person.childrenToChange().insert({L"B", L"A", L"C"});
  person.childrenAgesToChange().insert({{L"B", 1}, {L"A", 2}, {L"C", 3}});
  // A multiset keeps duplicates: "F1" is stored twice, which makes three elements. The multimap
  // below likewise keeps both 10011 and 30033 for "F1".
  person.friendsToChange().insert({L"F1", L"F2", L"F1"});
  person.friendsTelsToChange().insert({{L"F1", 10011}, {L"F2", 20022}, {L"F1", 30033}});
  person.telsToChange().insert({10000, 20000, 30000});
  person.childrenTelsToChange().insert({{1, 10001}, {2, 20002}, {3, 30003}});
  // Both containers accept repeated keys, so book 101 occurs twice and has the page counts 100 and
  // 105.
  person.booksToChange().insert({101, 102, 101});
  person.bookPagesToChange().insert({{101, 100}, {102, 200}, {101, 105}});
  person.dob(Date(25, 12, 1955));
}
}

// The former holder must be looked up before the name is given away. If "mike" belongs to an
// entity with id 42, that entity is added as "mike_42", and then the new entity gets "mike".
void addRoot(const StrongRef<Entity>& entity, const std::string& name) {
  Segment* const segment = entity->segment();
  if (const StrongRef<Entity> former = segment->rootEntity(name))
    segment->addRoot(former, name + '_' + std::to_string(former->id()));
  segment->addRoot(entity, name);
}

// Managers are made before the people they manage, because make() takes the manager as an
// argument. George has none and gets null.
void makeEmployees(Segment* segment) {
  const StrongRef<Manager> george =
      Manager::make(segment, L"George", "George_ssn", true, 45, Date(5, 5, 2005), 150000, L"Construction", nullptr);
  const StrongRef<Manager> helen =
      Manager::make(segment, L"Helen", "Helen_ssn", false, 40, Date(4, 4, 2004), 100000, L"Building", george);
  const StrongRef<Worker> ian =
      Worker::make(segment, L"Ian", "Ian_ssn", true, 25, Date(1, 1, 2001), 0.6f, L"Software Engineer", helen);
  const StrongRef<Worker> jack =
      Worker::make(segment, L"Jack", "Jack_ssn", true, 30, Date(2, 2, 2002), 0.7f, L"Senior Software Engineer", helen);
  // No variable is kept for Karl, since nothing is changed on him later.
  Worker::make(segment, L"Karl", "Karl_ssn", true, 35, Date(3, 3, 2003), 0.8f, L"Principle, Software Engineer", george);
  ian->title(4);
  jack->title(Person::eNone);
  helen->title(Person::eDoctor);
  jack->vacationDays({Date(1, 1, 2011), Date(12, 25, 2011)});
  ian->raises(Raises(Date(1, 1, 2011),
                     {Raise(Date(1, 1, 2008), 0.6f), Raise(Date(1, 1, 2009), 0.7f), Raise(Date(1, 1, 2010), 0.8f)}));
  fillPersonMembers(*george);
  addRoot(george, topManagerRoot);
}

void makeSimplePersons(Segment* segment) {
  const StrongRef<SimplePerson> larry = SimplePerson::make(segment, L"Larry", "Larry_ssn", true, 25),
                                mike = SimplePerson::make(segment, L"Mike", "Mike_ssn", true, 30),
                                nick = SimplePerson::make(segment, L"Nick", "Nick_ssn", true, 35);
  fillContainers(*nick);
  larry->raises(Raises(Date(1, 1, 2011), {Raise(Date(1, 1, 2011), 0.7f)}));
  addRoot(larry, "larry");
  addRoot(mike, "mike");
  addRoot(nick, "nick");
}

void makeOneOfEach(Segment* segment) {
  addRoot(SimplePerson::make(segment, L"simplePerson", "simplePerson_ssn", true, 35), "simplePerson");
  // These employees are made without a manager, so no hierarchy leads to them and they get roots
  // of their own.
  addRoot(Worker::make(segment, L"worker1", "234", true, 35, Date(2005, 7, 1), 0.7f, L"Engineer", nullptr), "worker1");
  addRoot(Worker::make(segment, L"worker2", "345", true, 25, Date(2004, 3, 5), 0.8f, L"Engineer", nullptr), "worker2");
  addRoot(Manager::make(segment, L"manager", "123", true, 40, Date(2000, 4, 1), 15000, L"Manager", nullptr), "manager");
  addRoot(Student::make(segment, L"student", "ssn", true, 10, 1, 5, 1, 1, 1, 1, 1, 11, 11.0f, 1.1), "student");
}
}
