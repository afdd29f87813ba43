/*
 * Declares the value that a student holds as its info, with the access to migration state that its
 * meta type works with.
 */
#pragma once
// A sample value that is derived from PersonInfo.
#include "DataModel/MemberSet/Samples/PersonInfo.h"

namespace Qv {
class StudentInfo : public PersonInfo {
public:
  // Serves as the default constructor too, giving 0 classes and age 0.
  explicit StudentInfo(short classes = 0, unsigned short age = 0);
  void* queryMTInterface(const ValueMetaType* metaType) override;

  short classes() const { return m_classes; }
  std::wstring toString() const;
  // Returned by reference, so that the caller can set it.
  std::uint32_t& migratingVersion() { return m_migratingVersion; }
  MigrationHelper*& migrationHelper() { return m_pMigrationHelper; }
  static ConcreteValueMetaType<StudentInfo>* s_metaType();
  void initializeMemberSet(std::uint32_t version, MemberSet* set);

private:
  std::uint32_t m_migratingVersion = 0;
  MigrationHelper* m_pMigrationHelper = nullptr;
  short m_classes;
};
using StudentInfoValueMetaType = ConcreteValueMetaType<StudentInfo>;
}
