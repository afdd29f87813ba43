/*
 * Declares a small copyable value that holds an age, 0 by default, together with the functions
 * that connect it to its meta type.
 */
#pragma once
// A sample value that is the base of StudentInfo.
#include "DataModel/MemberSet/ConcreteValueMetaType.h"

#include <string>

namespace Qv {
class PersonInfo {
public:
  explicit PersonInfo(unsigned short age = 0);
  // Copying doesn't call initializeValue(); the version and the helper pointer are copied as they
  // are.
  PersonInfo(const PersonInfo&) = default;
  PersonInfo& operator=(const PersonInfo&) = default;
  virtual ~PersonInfo() = default;
  // Virtual, so that a derived value can answer for its own meta type.
  virtual void* queryMTInterface(const ValueMetaType* metaType);

  unsigned short age() const { return m_age; }
  std::wstring toString() const;
  std::uint32_t& migratingVersion() { return m_migratingVersion; }
  MigrationHelper*& migrationHelper() { return m_pMigrationHelper; }
  static ConcreteValueMetaType<PersonInfo>* s_metaType();
  void initializeMemberSet(std::uint32_t version, MemberSet* set);

private:
  std::uint32_t m_migratingVersion = 0;
  MigrationHelper* m_pMigrationHelper = nullptr;
  unsigned short m_age;
};
using PersonInfoValueMetaType = ConcreteValueMetaType<PersonInfo>;
}
