#pragma once
// A sample entity whose members lie in an implementation object. It manages employees, which may observe it.
#include "DataModel/MemberSet/Samples/Employee.h"

#include <list>
#include <memory>

namespace Qv {
class Manager : public Employee {
public:
  static constexpr const char *s_salary = "salary", *s_dept = "dept", *s_manages = "manages", *s_groups = "groups";
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  static StrongRefCreator<Manager> make(Segment* segment, const std::wstring& name, const std::string& ssn, bool isMale,
                                        unsigned short age, const Date& hireDate, unsigned int salary,
                                        const std::wstring& dept, const StrongRef<Manager>& managedBy);
  explicit Manager(const DummyInternalClass& prototype);

  unsigned int salary() const;
  void salary(unsigned int salary);
  unsigned int& salaryToChange();
  const std::wstring& dept() const;
  void dept(const std::wstring& dept);
  std::wstring& deptToChange();

  // A managed employee refers to its manager, and observes it if the employee's class is an observer.
  const std::vector<StrongRef<Employee>>& manages() const;
  void addManages(StrongRef<Employee> employee);
  void removeManages(unsigned int index);  // the employee keeps its reference to the manager
  void removeManages(StrongRef<Employee> employee);
  const std::list<StrongRef<Employee>>& groups() const;
  void addGroups(const StrongRef<Employee>& employee);
  void removeGroups(const StrongRef<Employee>& employee);
  void getAngry();  // calls all observers that are an IManagerObserver
  MemberSet* memberSet() const;
  void version(std::uint32_t version) { migratingVersion(s_metaType(), version); }
  MigrationHelper*& migrationHelper() { return m_pMigrationHelper; }

protected:
  Manager(Segment* segment, uint64 id);
  std::wstring onToString() override;
  QV_ENTITY_CLASS(Manager)

private:
  Manager(Segment* segment, const std::wstring& name, std::string ssn, bool isMale, unsigned short age,
          const Date& hireDate, unsigned int salary, const std::wstring& dept, const StrongRef<Manager>& managedBy);
  ~Manager() override;

  struct ManagerData;
  MigrationHelper* m_pMigrationHelper = nullptr;
  std::unique_ptr<ManagerData> m_pData;  // null only in the prototype
};
using ManagerMetaType = ConcreteEntityMetaType<Manager>;
}
