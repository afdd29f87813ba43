/*
 * Declares a value type whose three parameters lie in one array but are read, set and stored under
 * separate names. The migration functions and initializeMemberSet() are there for its meta type.
 */
#pragma once
// The parameters of a tangent point.
#include "DataModel/MemberSet/ConcreteValueMetaType.h"

#include <string>

namespace Qv {
class TangentPointData final {
public:
  TangentPointData();  // sets all parameters to -1
  TangentPointData(double param0, double param1, double param2) : m_params{param0, param1, param2} {}
  virtual void* queryMTInterface(const MetaType* metaType);

  double tangentPointParam0() const { return m_params[0]; }
  void tangentPointParam0(double param) { m_params[0] = param; }
  double tangentPointParam1() const { return m_params[1]; }
  void tangentPointParam1(double param) { m_params[1] = param; }
  double tangentPointParam2() const { return m_params[2]; }
  void tangentPointParam2(double param) { m_params[2] = param; }
  bool operator==(const TangentPointData& other) const;  // true when the parameters are nearly equal
  std::wstring toString() const;

  // Returned by reference, like the helper below, so that the caller can set it.
  std::uint32_t& migratingVersion() { return m_migratingVersion; }
  MigrationHelper*& migrationHelper() { return m_pMigrationHelper; }
  // No version has needed a helper yet.
  void createMigrationHelper(const VisitorContext&) {}
  // False, as there is never a helper to delete.
  bool deleteMigrationHelper(const VisitorContext&) { return false; }
  static ConcreteValueMetaType<TangentPointData>* s_metaType();
  void initializeMemberSet(std::uint32_t version, MemberSet* set);

private:
  std::uint32_t m_migratingVersion = 0;
  MigrationHelper* m_pMigrationHelper = nullptr;
  // The default constructor keeps these values. The other one replaces them all:
  // TangentPointData(0.5, 1, 2) holds 0.5, 1 and 2.
  double m_params[3] = {-1, -1, -1};
};
using TangentPointDataValueMetaType = ConcreteValueMetaType<TangentPointData>;
}
