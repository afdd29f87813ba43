/*
 * Implements the sample employee: its member set, its setters and its link to a manager. A new
 * employee first just stores its manager, and onPostCreation() then enters it into the manager's
 * list. The setters record their changes through EntityChange. After a segment load, a callback
 * counts the load and touches the promotion dates.
 */
#include "DataModel/MemberSet/Samples/Employee.h"

#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/Samples/EmployeeNode.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "Platform/Base/Text.h"

namespace Qv {
class EmployeeDMCallback : public DataModelCallback {
  void onPostSegmentLoad(Entity* entity) override {
    auto* const employee = static_cast<Employee*>(entity);
    ++employee->m_postAssetLoadCount;
    // The returned map is ignored. The call is made for its EntityChange, so a load also records a
    // change of the employee.
    employee->promotionDatesToChange();
  }
};

QV_IMPLEMENT_INTERFACE(Employee, "Qv::Employee", Entity)
QV_IMPLEMENT_ENTITY_CLASS(Employee, Person, "ADDINID", "60215DBF-0D9C-434C-80C9-0BF46822E655", 0)

Employee::Employee(Segment* segment, const std::wstring& name, std::string ssn, bool isMale, unsigned short age,
                   const Date& hireDate, const StrongRef<Manager>& managedBy)
    : Person(segment, name, std::move(ssn), isMale, age), m_hireDate(hireDate), m_rManagedBy(managedBy) {
  initializeMemberSetIfNeeded();
}

Employee::Employee(Segment* segment, uint64 id) : Person(segment, id) { initializeMemberSetIfNeeded(); }
Employee::Employee(const DummyInternalClass& prototype) : Person(prototype) {}
Employee::~Employee() = default;

void Employee::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("hireDate", &m_hireDate);
  set->addNewMember("vacationDays", &m_vacationDays);
  set->addNewMember("rManagedBy", &m_rManagedBy);
  set->addNewMember("rGraphicsNode", &m_rGraphicsNode);
  set->addNewMember("promotionDates", &m_promotionDates);
  // Static because the meta type is given its address and outlives this call.
  static EmployeeDMCallback callback;
  callback.performPostSegmentLoad();
  s_metaType()->dataModelCallback(&callback);
}

void Employee::onPostCreation(DataChange::ETransact transact) {
  Person::onPostCreation(transact);
  // An undo or redo restores the manager's list by itself.
  if (DataChange::test(transact, DataChange::eReplay)) return;
  // addManages() also sets the manager of this employee again, so both directions agree
  // afterwards. Without a manager there is nothing to do.
  if (Manager* const manager = m_rManagedBy.target()) manager->addManages(StrongRef<Employee>(this));
}

void Employee::vacationDays(const std::vector<Date>& days) {
  // Created before the assignment and alive until the function returns, so the write happens
  // within the recorded change.
  const EntityChange change(this);
  m_vacationDays = days;
}

void Employee::managedBy(const PassiveRef<Manager>& manager) {
  const EntityChange change(this);
  m_rManagedBy = manager;
}

void Employee::graphicsNode(const StrongRef<EmployeeNode>& node) {
  const EntityChange change(this);
  m_rGraphicsNode = node;
}

std::map<unsigned int, Date>& Employee::promotionDatesToChange() {
  const EntityChange change(this);
  return m_promotionDates;
}

std::wstring Employee::onToString() {
  return formatText(L"Employee hireDate: %1% (Base %2%)", m_hireDate.toString(), Person::onToString());
}
}
