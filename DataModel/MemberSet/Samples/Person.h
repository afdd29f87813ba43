#pragma once
// A sample entity with members of nearly every kind. The other people of the sample company derive from it.
#include "DataModel/MemberSet/Samples/Date.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"
#include "DataModel/entity/EntityChange.h"

#include <string>
#include <vector>

namespace Qv {
struct Address {
  unsigned int number = 0;
  std::wstring street, town, state;
  unsigned int zip = 99999;
};

class Person : public Entity {
public:
  enum ETitle : unsigned int { eNone, eMister, eMissis, eDoctor };
  explicit Person(const DummyInternalClass& prototype);

  // Setters and "ToChange" functions record the change. Write through the returned reference afterwards.
  const std::wstring& name() const { return m_name; }
  void name(const std::wstring& name);
  const std::string& ssn() const { return m_ssn; }
  bool isMale() const { return m_isMale; }
  unsigned short age() const { return m_age; }
  void age(unsigned short age);
  unsigned short& ageToChange();
  ETitle title() const { return m_title; }
  void title(unsigned int title);
  void address(const Address& address);
  unsigned int addressNumber() const { return m_address.number; }
  const std::wstring& addressStreet() const { return m_address.street; }
  const std::wstring& addressTown() const { return m_address.town; }
  const std::wstring& addressState() const { return m_address.state; }
  unsigned int addressZip() const { return m_address.zip; }
  const std::vector<unsigned short>& childAges() const { return m_childAges; }
  std::vector<unsigned short>& childAgesToChange();
  const unsigned short* parentAges() const { return m_parentAges; }
  void parentAges(unsigned short age, unsigned int index);
  unsigned int arrayCount() const { return m_arrayCount; }
  void arrayCount(unsigned int count);  // the array must have this many elements
  const float* arrayData() const { return m_pArrayData; }
  // The array must come from new[]. This setter, pPhoneNos() and pDateOfDeath() take ownership of their pointer.
  void arrayData(float* data);
  float* arrayDataToChange();
  const std::vector<unsigned int>* parentsPhoneNos() const { return m_parentsPhoneNos; }
  void parentsPhoneNos(const std::vector<unsigned int>& numbers, unsigned int index);
  const std::vector<unsigned int>* pPhoneNos() const { return m_pPhoneNos; }
  void pPhoneNos(std::vector<unsigned int>* numbers);
  const Date* pDateOfDeath() const { return m_pDateOfDeath; }
  void pDateOfDeath(Date* date);

  // The callback of the class sets these.
  bool personPreSaveCalled() const { return m_preSaveCalled; }
  void personPreSaveCalled(bool called) { m_preSaveCalled = called; }
  bool personPostSaveCalled() const { return m_postSaveCalled; }
  void personPostSaveCalled(bool called) { m_postSaveCalled = called; }
  bool personPreLoadCalled() const { return m_preLoadCalled; }
  void personPreLoadCalled(bool called) { m_preLoadCalled = called; }
  bool personPostLoadCalled() const { return m_postLoadCalled; }
  void personPostLoadCalled(bool called) { m_postLoadCalled = called; }

protected:
  Person(Segment* segment, const std::wstring& name, std::string ssn, bool isMale, unsigned short age);
  Person(Segment* segment, uint64 id);
  ~Person() override;
  std::wstring onToString() override;
  QV_ENTITY_CLASS(Person)

private:
  std::wstring m_name;
  std::string m_ssn;
  bool m_isMale = false;
  unsigned short m_age = 0;
  ETitle m_title = eNone;
  Address m_address;
  std::vector<unsigned short> m_childAges;
  unsigned short m_parentAges[2] = {0, 0};
  unsigned int m_arrayCount = 0;
  float* m_pArrayData = nullptr;  // this object owns this pointer and m_pPhoneNos and m_pDateOfDeath
  std::vector<unsigned int> m_parentsPhoneNos[2];
  std::vector<unsigned int>* m_pPhoneNos = nullptr;
  Date* m_pDateOfDeath = nullptr;
  bool m_preSaveCalled = false;
  bool m_postSaveCalled = false;
  bool m_preLoadCalled = false;
  bool m_postLoadCalled = false;
};
using PersonMetaType = ConcreteEntityMetaType<Person>;
}
