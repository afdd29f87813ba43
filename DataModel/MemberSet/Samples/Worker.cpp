/*
 * Implements the paid worker, the shared observer of entity events and the visitor that raises
 * pay. Setters of a worker hold an EntityChange while they assign, and the observer functions keep
 * track of the entity that announced a change. The visitor collects the entities of a segment when
 * it is built. raise() then stores the raise and starts the visit, during which onVisit() changes
 * workers and managers in different ways.
 */
#include "DataModel/MemberSet/Samples/Worker.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Base/Text.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(Worker, "Qv::Worker", Employee, IEntityObserver)
QV_IMPLEMENT_ENTITY_CLASS(Worker, Employee, "ADDINID", "915642BA-B868-420E-97C0-BAD43F266CA2", 0)

StrongRefCreator<Worker> Worker::make(Segment* segment, const std::wstring& name, const std::string& ssn, bool isMale,
                                      unsigned short age, const Date& hireDate, float wageRate, const std::wstring& job,
                                      const StrongRef<Manager>& managedBy) {
  return created(new Worker(segment, name, ssn, isMale, age, hireDate, wageRate, job, managedBy));
}

Worker::Worker(Segment* segment, const std::wstring& name, const std::string& ssn, bool isMale, unsigned short age,
               const Date& hireDate, float wageRate, const std::wstring& job, const StrongRef<Manager>& managedBy)
    : Employee(segment, name, ssn, isMale, age, hireDate, managedBy), m_wageRate(wageRate), m_job(job) {
  initializeMemberSetIfNeeded();
}

Worker::Worker(Segment* segment, uint64 id) : Employee(segment, id) { initializeMemberSetIfNeeded(); }

void Worker::initializeMemberSet(std::uint32_t, MemberSet* set) {
  // The reference to the changed entity isn't added, so the member set doesn't know it.
  set->addNewMember("wageRate", &m_wageRate);
  set->addNewMember("job", &m_job);
  set->addNewMember("raises", &m_raises);
  set->addNewMember("hoursWorked", &m_hoursWorked);
}

MemberSet* Worker::memberSet() const { return s_metaType()->memberSet(); }

void Worker::wageRate(float rate) {
  // Declared before the assignment and destroyed after it, so the new value is set within its
  // lifetime. It needs a name: an unnamed temporary would be gone before the assignment.
  const EntityChange change(this);
  m_wageRate = rate;
}

void Worker::raises(const Raises& raises) {
  const EntityChange change(this);
  m_raises = raises;
}

Raises& Worker::raisesToChange() {
  const EntityChange change(this);
  return m_raises;
}

void Worker::onObservedEntityPreChange(StrongRef<Entity> entity, DataChange::ETransact, const DataChange::EChangeType&,
                                       DataChange*) {
  m_changeEntity = PassiveRef<Entity>(entity);
}

// Doesn't compare entities: the deletion of any observed entity clears the reference.
void Worker::onObservedEntityPreDeletion(StrongRef<Entity>, DataChange::ETransact) { m_changeEntity.setNull(); }

std::wstring Worker::onToString() {
  return formatText(L"Worker wageRate: %1% job: %2% (Base %3%)", m_wageRate, m_job, Employee::onToString());
}

WorkerObserver* WorkerObserver::get() {
  // One observer for the whole program, built at the first call. For a change, preChange()
  // replaces the text and postChange() appends to it, giving "preChangepostChange".
  static WorkerObserver observer;
  return &observer;
}

WorkerPayRaiseVisitor::WorkerPayRaiseVisitor(Segment* ownSegment) {
  segment(ownSegment);
  ownSegment->entities(m_entities);
  for (const auto& entity : m_entities) visitable(Entity::extractIVisitable(entity.target()));
}

void WorkerPayRaiseVisitor::raise(const Raise& raise) {
  // Must be stored before the visit, since onVisit() reads it for each worker and manager.
  m_raise = raise;
  visit();
}

VisitorResult WorkerPayRaiseVisitor::onVisit(Entity* entity, bool returnPass) {
  // An entity may be reachable by several paths. Without this test it could be raised more than
  // once.
  if (visitorContext().hasVisited(Entity::extractIVisitable(entity))) return VisitorResult::eSkipChildren;
  // The pay changes only when returnPass is false, so that an entity seen in both passes isn't
  // raised twice.
  if (returnPass) return {};
  // A worker gets the raise added to its list and keeps its wageRate(). A manager's salary is
  // multiplied and the fraction cut off: 1001 at a rate of 1.5 gives 1501.5, stored as 1501.
  if (auto* const worker = dynamic_cast<Worker*>(entity))
    worker->raisesToChange().pastRaises().push_back(m_raise);
  else if (auto* const manager = dynamic_cast<Manager*>(entity))
    manager->salary(static_cast<unsigned int>(static_cast<float>(manager->salary()) * m_raise.newWageRate()));
  return {};
}
}
