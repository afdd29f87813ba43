/*
 * Keeps the strong references to a manager's employees and tells interested observers when the
 * manager gets angry. An employee enters itself in the list from its constructor, and leaves it
 * through one of the two remove functions.
 */
#include "DataModel/Cloning/Samples/ManagerC.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/entity/EntityChange.h"

#include <algorithm>

namespace Qv {
// The type is complete only in this file, so the destructor, which deletes it, has to be defined
// here too.
struct ManagerC::Data {
  std::vector<StrongRef<EmployeeC>> manages;
};

QV_IMPLEMENT_INTERFACE(IManagerCObserver, "Qv::IManagerCObserver", INonTxdEntityObserver)
QV_IMPLEMENT_ENTITY_CLASS(ManagerC, EmployeeC, "", "9EEA08DB-5A57-4215-87E6-794DE3C2349E", 0)

StrongRefCreator<ManagerC> ManagerC::make(Segment* segment, const std::wstring& name, const DateC& hireDate,
                                          const StrongRef<ManagerC>& manager) {
  return created(new ManagerC(segment, name, hireDate, manager));
}

ManagerC::ManagerC(Segment* segment, const std::wstring& name, const DateC& hireDate,
                   const StrongRef<ManagerC>& manager)
    : EmployeeC(segment, name, hireDate, manager), m_pData(new Data) {
  // m_pData must exist by now, since initializeMemberSet() takes the address of the list in it.
  initializeMemberSetIfNeeded();
}

ManagerC::ManagerC(Segment* segment, uint64 id) : EmployeeC(segment, id), m_pData(new Data) {
  initializeMemberSetIfNeeded();
}

// The employees keep their passive references to the manager. These read as null now, and work again after an undo.
ManagerC::~ManagerC() = default;

void ManagerC::initializeMemberSet(std::uint32_t, MemberSet* set) {
  addImplMember(set, "manages", &m_pData->manages, m_pData);
}

const std::vector<StrongRef<EmployeeC>>& ManagerC::manages() const { return m_pData->manages; }

void ManagerC::addManages(const StrongRef<EmployeeC>& employee) { m_pData->manages.push_back(employee); }

void ManagerC::removeManages(const StrongRef<EmployeeC>& employee) {
  const auto found = std::find(m_pData->manages.begin(), m_pData->manages.end(), employee);
  if (found == m_pData->manages.end()) return;
  // Keeps the employee until the list is complete again, since its end records the state of this manager.
  const StrongRef<EmployeeC> removed = *found;
  m_pData->manages.erase(found);
}

void ManagerC::removeManages(unsigned index) {
  if (index >= m_pData->manages.size()) return;
  // This overload records the change itself, after the range check, so an index past the end
  // records nothing.
  const EntityChange change(this);
  m_pData->manages.erase(m_pData->manages.begin() + index);
}

void ManagerC::getAngry() {
  std::vector<IEntityObserver*> observers;
  entityObservers(observers);
  const StrongRef<ManagerC> self(this);
  // With observers A and B the order is A angry, B angry, A done, B done. The loop walks a copied
  // list, so an observer may unsubscribe during a call, and it is then skipped.
  for (const auto handler : {&IManagerCObserver::onManagerAngry, &IManagerCObserver::onManagerAngryDone})
    for (IEntityObserver* const observer : observers)
      if (observer && hasEntityObserver(observer) && observer->isSameOrDerivedFrom(IManagerCObserver::interfaceId()))
        (static_cast<IManagerCObserver*>(observer)->*handler)(self);
}
}
