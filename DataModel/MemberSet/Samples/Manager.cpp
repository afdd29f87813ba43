/*
 * Implements a sample manager, an employee who has a salary, a department and lists of other
 * employees. The data lives in a separate ManagerData, and the member set is given pointers into
 * it. Adding an employee to the managed list also sets that employee's manager and subscribes the
 * employee if it is an observer. getAngry() then notifies the subscribed observers in two rounds.
 */
#include "DataModel/MemberSet/Samples/Manager.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/Samples/IManagerObserver.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/InterfaceOf.h"

#include <algorithm>

namespace Qv {
// The constructor fills this with a braced list in the order of the fields, so a new order here
// needs the same order there.
struct Manager::ManagerData {
  unsigned int salary = 0;
  std::wstring dept;
  std::vector<StrongRef<Employee>> manages;
  std::list<StrongRef<Employee>> groups;
};

QV_IMPLEMENT_INTERFACE(IManagerObserver, "Qv::IManagerObserver", IEntityObserver)
QV_IMPLEMENT_INTERFACE(Manager, "Qv::Manager", Employee)
QV_IMPLEMENT_ENTITY_CLASS(Manager, Employee, "", "B7E8995A-707F-4096-B6E8-C6ECF4A6000D", 0)

namespace {
// Null when the employee isn't an observer, or its document isn't open.
IEntityObserver* asObserver(const StrongRef<Employee>& employee) {
  return interfaceOf<IEntityObserver>(employee.target());
}
}

StrongRefCreator<Manager> Manager::make(Segment* segment, const std::wstring& name, const std::string& ssn, bool isMale,
                                        unsigned short age, const Date& hireDate, unsigned int salary,
                                        const std::wstring& dept, const StrongRef<Manager>& managedBy) {
  return created(new Manager(segment, name, ssn, isMale, age, hireDate, salary, dept, managedBy));
}

Manager::Manager(Segment* segment, const std::wstring& name, std::string ssn, bool isMale, unsigned short age,
                 const Date& hireDate, unsigned int salary, const std::wstring& dept,
                 const StrongRef<Manager>& managedBy)
    : Employee(segment, name, std::move(ssn), isMale, age, hireDate, managedBy),
      m_pData(new ManagerData{salary, dept, {}, {}}) {
  initializeMemberSetIfNeeded();
}

Manager::Manager(Segment* segment, uint64 id) : Employee(segment, id), m_pData(new ManagerData) {
  initializeMemberSetIfNeeded();
}

Manager::Manager(const DummyInternalClass& prototype) : Employee(prototype) {}

// Defined here, where ManagerData is a complete type.
Manager::~Manager() = default;

void Manager::initializeMemberSet(std::uint32_t, MemberSet* set) {
  addImplMember(set, s_salary, &m_pData->salary, m_pData);
  addImplMember(set, s_dept, &m_pData->dept, m_pData);
  // Of the four members, this list alone is flagged to allow references to transient targets.
  addImplMember(set, s_manages, &m_pData->manages, m_pData)->set(Member::eRefToTransientAllowed);
  addImplMember(set, s_groups, &m_pData->groups, m_pData);
}

MemberSet* Manager::memberSet() const { return s_metaType()->memberSet(); }

// ---- Salary and department ----

unsigned int Manager::salary() const { return m_pData->salary; }
const std::wstring& Manager::dept() const { return m_pData->dept; }

void Manager::salary(unsigned int salary) {
  const EntityChange change(this);
  m_pData->salary = salary;
}

// Records the change at once, so it is noted whether or not the caller writes to the result.
unsigned int& Manager::salaryToChange() {
  const EntityChange change(this);
  return m_pData->salary;
}

void Manager::dept(const std::wstring& dept) {
  const EntityChange change(this);
  m_pData->dept = dept;
}

std::wstring& Manager::deptToChange() {
  const EntityChange change(this);
  return m_pData->dept;
}

// ---- Employees ----

const std::vector<StrongRef<Employee>>& Manager::manages() const { return m_pData->manages; }
const std::list<StrongRef<Employee>>& Manager::groups() const { return m_pData->groups; }

// The employee must have a target, since it is dereferenced below. Duplicates aren't checked, so
// adding the same employee twice lists it twice.
void Manager::addManages(StrongRef<Employee> employee) {
  if (IEntityObserver* const observer = asObserver(employee)) subscribe(observer);
  const EntityChange change(this);
  m_pData->manages.push_back(employee);
  // This records a separate change on the employee, next to the one on the manager.
  employee->managedBy(PassiveRef<Manager>(this));
}

void Manager::removeManages(unsigned int index) {
  auto& manages = m_pData->manages;
  // An index past the end is ignored before any change is recorded.
  if (index >= manages.size()) return;
  const EntityChange change(this);
  // Must come before the erase, which destroys the entry that the observer is taken from.
  if (IEntityObserver* const observer = asObserver(manages[index])) unsubscribe(observer);
  manages.erase(manages.begin() + index);
}

// The argument is a copy, so it stays valid even if the caller passes an entry of the list that is
// erased here. At most the first match is removed. The employee loses its manager and its
// subscription even if it wasn't in the list.
void Manager::removeManages(StrongRef<Employee> employee) {
  const EntityChange change(this);
  auto& manages = m_pData->manages;
  const auto found = std::find(manages.begin(), manages.end(), employee);
  if (found != manages.end()) manages.erase(found);
  employee->managedBy({});
  if (IEntityObserver* const observer = asObserver(employee)) unsubscribe(observer);
}

void Manager::addGroups(const StrongRef<Employee>& employee) { m_pData->groups.push_back(employee); }

void Manager::removeGroups(const StrongRef<Employee>& employee) {
  auto& groups = m_pData->groups;
  const auto found = std::find(groups.begin(), groups.end(), employee);
  if (found != groups.end()) groups.erase(found);
}

// Observers A and B are called in this order: A angry, B angry, A done, B done.
void Manager::getAngry() {
  // A handler may subscribe or unsubscribe observers, so the loops run over a copy of the list.
  std::vector<IEntityObserver*> observers;
  entityObservers(observers);
  const StrongRef<Manager> self(this);
  const auto tell = [&](void (IManagerObserver::*handler)(StrongRef<Manager>)) {
    // Each observer is looked up again right before its call, because an earlier handler may have
    // removed it. That test must precede the type query, which uses the pointer. The cast is valid
    // only after the query has confirmed the interface.
    for (IEntityObserver* observer : observers)
      if (observer && hasEntityObserver(observer) && observer->isSameOrDerivedFrom(IManagerObserver::interfaceId()))
        (static_cast<IManagerObserver*>(observer)->*handler)(self);
  };
  tell(&IManagerObserver::onManagerAngry);
  tell(&IManagerObserver::onManagerAngryDone);
}

std::wstring Manager::onToString() {
  return formatText(L"Manager dept: %1% salary: %2% (Base %3%)", m_pData->dept, m_pData->salary,
                    Employee::onToString());
}
}
