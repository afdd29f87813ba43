#include "DataModel/MemberSet/Samples/Employee.h"

#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/Samples/EmployeeNode.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "Platform/Base/Text.h"

namespace Qv {
class EmployeeDMCallback : public DataModelCallback {
  void onPostSegmentLoad(Entity* pEntity) override {
    auto* const pEmployee = static_cast<Employee*>(pEntity);
    ++pEmployee->m_postAssetLoadCount;
    pEmployee->promotionDatesToChange();
  }
};

QV_IMPLEMENT_INTERFACE(Employee, "Qv::Employee", Entity)
QV_IMPLEMENT_ENTITY_CLASS(Employee, Person, "ADDINID", "60215DBF-0D9C-434C-80C9-0BF46822E655", 0)

Employee::Employee(Segment* pSegment, const std::wstring& name, std::string ssn, bool isMale, unsigned short age,
                   const Date& hireDate, const StrongRef<Manager>& managedBy)
    : Person(pSegment, name, std::move(ssn), isMale, age), m_hireDate(hireDate), m_rManagedBy(managedBy) {
  initializeMemberSetIfNeeded();
}

Employee::Employee(Segment* pSegment, uint64 id) : Person(pSegment, id) { initializeMemberSetIfNeeded(); }
Employee::Employee(const DummyInternalClass& prototype) : Person(prototype) {}
Employee::~Employee() = default;

void Employee::initializeMemberSet(std::uint32_t, MemberSet* pSet) {
  pSet->addNewMember("hireDate", &m_hireDate);
  pSet->addNewMember("vacationDays", &m_vacationDays);
  pSet->addNewMember("rManagedBy", &m_rManagedBy);
  pSet->addNewMember("rGraphicsNode", &m_rGraphicsNode);
  pSet->addNewMember("promotionDates", &m_promotionDates);
  static EmployeeDMCallback callback;
  callback.performPostSegmentLoad();
  staticMetaType()->dataModelCallback(&callback);
}

void Employee::onPostCreation(DataChange::ETransact transact) {
  Person::onPostCreation(transact);
  if (DataChange::test(transact, DataChange::eReplay)) return;  // the replay restores the manager's list as well
  if (Manager* const pManager = m_rManagedBy.target()) pManager->addManages(StrongRef<Employee>(this));
}

void Employee::vacationDays(const std::vector<Date>& days) {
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
