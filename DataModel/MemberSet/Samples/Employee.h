/*
 * Declares a sample person who is employed, used to exercise dates, collections and both kinds of
 * references in a member set. Setters record changes, and getters return references to the stored
 * members. New employees are built from full data, while the constructor with an id leaves the
 * employee's own members at their defaults.
 */
#pragma once
// A sample entity with dates, a reference to its manager, and a graphics node that it owns.
#include "DataModel/MemberSet/Samples/Person.h"
#include "DataModel/Refs/PassiveRef.h"

#include <map>

namespace Qv {
// Manager derives from Employee, so including its header here would make a circle.
class EmployeeNode;
class Manager;

class Employee : public Person {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  explicit Employee(const DummyInternalClass& prototype);

  const Date& hireDate() const { return m_hireDate; }
  const std::vector<Date>& vacationDays() const { return m_vacationDays; }
  void vacationDays(const std::vector<Date>& days);
  const PassiveRef<Manager>& managedBy() const { return m_rManagedBy; }
  void managedBy(const PassiveRef<Manager>& manager);
  void resetManagedBy() { m_rManagedBy.setNull(); }  // doesn't record the change
  const StrongRef<EmployeeNode>& graphicsNode() const { return m_rGraphicsNode; }
  void graphicsNode(const StrongRef<EmployeeNode>& node);
  const std::map<unsigned int, Date>& promotionDates() const { return m_promotionDates; }
  // The change is recorded by the call itself, even if the caller then leaves the map alone.
  std::map<unsigned int, Date>& promotionDatesToChange();
  int postAssetLoadCount() const { return m_postAssetLoadCount; }
  MemberSet* memberSet() const { return s_metaType()->memberSet(); }
  void version(std::uint32_t version) { migratingVersion(s_metaType(), version); }
  MigrationHelper*& migrationHelper() { return m_pMigrationHelper; }

protected:
  Employee(Segment* segment, const std::wstring& name, std::string ssn, bool isMale, unsigned short age,
           const Date& hireDate, const StrongRef<Manager>& managedBy);
  Employee(Segment* segment, uint64 id);
  ~Employee() override;
  std::wstring onToString() override;
  void onPostCreation(DataChange::ETransact transact) override;
  QV_ENTITY_CLASS(Employee)

private:
  // The callback raises the private load counter.
  friend class EmployeeDMCallback;
  Date m_hireDate;
  std::vector<Date> m_vacationDays;
  // Passive, because a manager holds its employees by strong references, and the two shouldn't
  // hold each other.
  PassiveRef<Manager> m_rManagedBy;
  StrongRef<EmployeeNode> m_rGraphicsNode;
  std::map<unsigned int, Date> m_promotionDates;
  int m_postAssetLoadCount = 0;
  MigrationHelper* m_pMigrationHelper = nullptr;
};
using EmployeeMetaType = ConcreteEntityMetaType<Employee>;
}
