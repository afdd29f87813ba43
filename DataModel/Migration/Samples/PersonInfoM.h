#pragma once
// Sample value with a member that came as a text in version 1 and became an address in version 2.
#include "DataModel/Migration/Samples/AddressM.h"

namespace Qv {
struct PersonInfoMMigrationHelper : MigrationHelper {
  using MigrationHelper::MigrationHelper;
  std::wstring homeTown;
};

class PersonInfoM {
public:
  explicit PersonInfoM(unsigned short age = 0);
  PersonInfoM(const PersonInfoM&) = default;
  PersonInfoM& operator=(const PersonInfoM&) = default;
  virtual ~PersonInfoM() = default;
  virtual void* queryMTInterface(const ValueMetaType* metaType);

  unsigned short age() const { return m_age; }
  const AddressM& homeTownAddress() const { return m_homeTownAddress; }
  void homeTownAddress(const AddressM& address) { m_homeTownAddress = address; }
  std::wstring toString() const;
  static ConcreteValueMetaType<PersonInfoM>* s_metaType();
  void initializeMemberSet(std::uint32_t version, MemberSet* set);
  EMigrationStatus postMigrate(std::uint32_t storedVersion, const VisitorContext& context);
  QV_MIGRATION_HELPER(PersonInfoMMigrationHelper)

private:
  unsigned short m_age;
  AddressM m_homeTownAddress;
};
using PersonInfoMValueMetaType = ConcreteValueMetaType<PersonInfoM>;
}
