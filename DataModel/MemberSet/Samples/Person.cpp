/*
 * Implements the base entity of the sample people: it registers the members, changes them through
 * setters and frees the three raw pointers it owns. A setter opens an EntityChange before it
 * touches its member, and the "ToChange" functions do so before they hand out access. Initializing
 * the member set also attaches a callback to the meta type, which notes in four flags that an
 * entity was about to be saved or loaded, or had been.
 */
#include "DataModel/MemberSet/Samples/Person.h"

#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

#include <utility>

namespace {
// These hooks are also called for derived classes.
class PersonDMCallback : public Qv::DataModelCallback {
  // The cast is unchecked, so this callback must be attached to no meta type but that of Person or
  // a class derived from it.
  static Qv::Person& person(Qv::Entity* entity) { return *static_cast<Qv::Person*>(entity); }
  void onPreSave(Qv::Entity* p, Qv::IWriteStreamBase*, Context) override { person(p).personPreSaveCalled(true); }
  void onPostSave(Qv::Entity* p, Qv::IWriteStreamBase*, Context) override { person(p).personPostSaveCalled(true); }
  void onPreLoad(Qv::Entity* p, std::uint32_t, const Qv::IReadStreamBase*, Context) override {
    person(p).personPreLoadCalled(true);
  }
  void onPostLoad(Qv::Entity* p, std::uint32_t, const Qv::IReadStreamBase*, Context) override {
    person(p).personPostLoadCalled(true);
  }
};
}

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(Person, Entity, "ADDINID", "55FCAD9D-24F4-43F7-86A3-6D3736BEF994", 0)

Person::Person(Segment* segment, const std::wstring& name, std::string ssn, bool isMale, unsigned short age)
    : Entity(segment), m_name(name), m_ssn(std::move(ssn)), m_isMale(isMale), m_age(age) {
  initializeMemberSetIfNeeded();
}

// The vector starts with one element of value 0, as in the prototype. A person made with a name
// and age starts with an empty one.
Person::Person(Segment* segment, uint64 id) : Entity(segment, id), m_childAges(1) { initializeMemberSetIfNeeded(); }

Person::Person(const DummyInternalClass& prototype) : Entity(prototype), m_childAges(1) {}

// The array needs delete[], the two single objects plain delete. Pointers that were never set are
// null, which delete ignores.
Person::~Person() {
  delete[] m_pArrayData;
  delete m_pDateOfDeath;
  delete m_pPhoneNos;
}

void Person::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("name", &m_name);
  set->addNewMember("ssn", &m_ssn);
  set->addNewMember("isMale", &m_isMale);
  set->addNewMember("age", &m_age);
  set->addNewMember("title", &m_title);
  // The address is registered field by field, so a new field in Address needs its own line here.
  set->addNewMember("addressNumber", &m_address.number);
  set->addNewMember("addressStreet", &m_address.street);
  set->addNewMember("addressTown", &m_address.town);
  set->addNewMember("addressState", &m_address.state);
  set->addNewMember("addressZip", &m_address.zip);
  set->addNewMember("childAges", &m_childAges);
  set->addNewMember("parentAges", &m_parentAges);
  // The array below finds its length by this name, so the two strings must stay equal.
  set->addNewMember("arrayCount", &m_arrayCount);
  addVariableArray(set, "arrayData", &m_pArrayData, "arrayCount");
  set->addNewMember("parentsPhoneNos", &m_parentsPhoneNos);
  addPrivatePointer(set, "pPhoneNos", &m_pPhoneNos);
  addPrivatePointer(set, "pDateOfDeath", &m_pDateOfDeath);
  // Static, because the meta type is given its address and this function returns long before the
  // callback is used.
  static PersonDMCallback callback;
  s_metaType()->dataModelCallback(&callback);
}

// The EntityChange needs a variable name: an unnamed temporary would be destroyed before the
// assignment.
void Person::name(const std::wstring& name) {
  const EntityChange change(this);
  m_name = name;
}

void Person::age(unsigned short age) {
  const EntityChange change(this);
  m_age = age;
}

unsigned short& Person::ageToChange() {
  const EntityChange change(this);
  return m_age;
}

// The number isn't checked against the enumerators. As the enum has a fixed underlying type, a
// number above eDoctor (3), such as 4, is kept as it is.
void Person::title(unsigned int title) {
  const EntityChange change(this);
  m_title = ETitle(title);
}

void Person::address(const Address& address) {
  const EntityChange change(this);
  m_address = address;
}

std::vector<unsigned short>& Person::childAgesToChange() {
  const EntityChange change(this);
  return m_childAges;
}

// The index must be 0 or 1.
void Person::parentAges(unsigned short age, unsigned int index) {
  const EntityChange change(this);
  m_parentAges[index] = age;
}

// Changes just the number and doesn't resize the array, so set both when the length changes.
void Person::arrayCount(unsigned int count) {
  const EntityChange change(this);
  m_arrayCount = count;
}

// Stores the new pointer, then frees the old array. Null drops the array, but leaves the count as
// it was. Don't pass the pointer already held, as it would be freed while still stored.
void Person::arrayData(float* data) {
  const EntityChange change(this);
  delete[] std::exchange(m_pArrayData, data);
}

float* Person::arrayDataToChange() {
  const EntityChange change(this);
  return m_pArrayData;
}

void Person::parentsPhoneNos(const std::vector<unsigned int>& numbers, unsigned int index) {
  const EntityChange change(this);
  m_parentsPhoneNos[index] = numbers;
}

// Unlike the array, this object must come from plain new.
void Person::pPhoneNos(std::vector<unsigned int>* numbers) {
  const EntityChange change(this);
  delete std::exchange(m_pPhoneNos, numbers);
}

void Person::pDateOfDeath(Date* date) {
  const EntityChange change(this);
  delete std::exchange(m_pDateOfDeath, date);
}

// The title is printed as a number, for example 3 for eDoctor.
std::wstring Person::onToString() {
  return formatText(L"Person name: %1% ssn: %2% male: %3% age: %4% title %5% (Base %6%)", m_name, m_ssn, m_isMale,
                    m_age, static_cast<int>(m_title), Entity::onToString());
}
}
