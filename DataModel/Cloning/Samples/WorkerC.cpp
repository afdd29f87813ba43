/*
 * Makes an employee that watches its manager. It subscribes after its creation and unsubscribes
 * before its deletion, and in between it remembers which observed entity was last about to change.
 * It adds nothing to the member set of its base class.
 */
#include "DataModel/Cloning/Samples/WorkerC.h"

#include "DataModel/Cloning/Samples/ManagerC.h"
#include "DataModel/MemberSet/DataModelCallback.h"

namespace Qv {
namespace {
// This class defines no hook. The tests check that the hook of the base class still runs, and only once.
class WorkerCCallback : public DataModelCallback {};
}

QV_IMPLEMENT_INTERFACE(WorkerC, "Qv::WorkerC", Entity, IEntityObserver)
QV_IMPLEMENT_ENTITY_CLASS(WorkerC, EmployeeC, "ADDINID", "2AF1E09E-FB92-468B-824A-643E96110894", 0)

StrongRefCreator<WorkerC> WorkerC::make(Segment* segment, const std::wstring& name, const DateC& hireDate,
                                        const StrongRef<ManagerC>& manager) {
  return created(new WorkerC(segment, name, hireDate, manager));
}

WorkerC::WorkerC(Segment* segment, const std::wstring& name, const DateC& hireDate, const StrongRef<ManagerC>& manager)
    : EmployeeC(segment, name, hireDate, manager) {
  initializeMemberSetIfNeeded();
}

WorkerC::WorkerC(Segment* segment, uint64 id) : EmployeeC(segment, id) { initializeMemberSetIfNeeded(); }

void WorkerC::initializeMemberSet(std::uint32_t, MemberSet*) {
  static WorkerCCallback callback;
  callback.performPostClonePaste();
  s_metaType()->dataModelCallback(&callback);
}

// An undo or redo restores the manager's observers by itself.
void WorkerC::onPostCreation(DataChange::ETransact transact) {
  // A worker without a manager has nothing to watch.
  if (!DataChange::test(transact, DataChange::eReplay) && managedBy()) managedBy()->subscribe(this);
}

void WorkerC::onPreDeletion(DataChange::ETransact transact) {
  // The manager must forget the worker before it goes, or it would go on notifying a deleted
  // observer. The reference is tested again because the manager may be gone by now.
  if (!DataChange::test(transact, DataChange::eReplay) && managedBy()) managedBy()->unsubscribe(this);
  EmployeeC::onPreDeletion(transact);
}

void WorkerC::onObservedEntityPreChange(StrongRef<Entity> entity, DataChange::ETransact, const DataChange::EChangeType&,
                                        DataChange*) {
  // The passive reference doesn't keep the changed entity alive.
  m_changeEntity = PassiveRef<Entity>(entity);
}

// The reference is cleared whichever observed entity is about to be deleted.
void WorkerC::onObservedEntityPreDeletion(StrongRef<Entity>, DataChange::ETransact) { m_changeEntity.setNull(); }
}
