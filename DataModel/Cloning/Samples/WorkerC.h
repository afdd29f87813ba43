/*
 * Declares an employee entity that is itself the observer object, so a test can compare the
 * observers of a manager directly with its workers.
 */
#pragma once
// A sample entity for copy and paste that observes its manager.
#include "DataModel/Cloning/Samples/EmployeeC.h"
#include "DataModel/entity/IEntityObserver.h"

namespace Qv {
class WorkerC : public EmployeeC, public IEntityObserver {
  QV_ENTITY_CLASS(WorkerC)

public:
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS

  static StrongRefCreator<WorkerC> make(Segment* segment, const std::wstring& name, const DateC& hireDate,
                                        const StrongRef<ManagerC>& manager);
  // The last entity whose change it has observed.
  const PassiveRef<Entity>& changeEntity() const { return m_changeEntity; }

protected:
  void onPostCreation(DataChange::ETransact transact) override;
  void onPreDeletion(DataChange::ETransact transact) override;
  void onObservedEntityPreChange(StrongRef<Entity> entity, DataChange::ETransact, const DataChange::EChangeType&,
                                 DataChange*) override;
  void onObservedEntityPreDeletion(StrongRef<Entity>, DataChange::ETransact) override;

private:
  // Both constructors are private, so code outside the class can't construct a worker directly and
  // goes through make().
  WorkerC(Segment* segment, const std::wstring& name, const DateC& hireDate, const StrongRef<ManagerC>& manager);
  WorkerC(Segment* segment, uint64 id);

  // The passive reference doesn't keep the entity alive. It turns null once the entity is gone, so
  // users of changeEntity() must expect null.
  PassiveRef<Entity> m_changeEntity;
};
using WorkerCMetaType = ConcreteEntityMetaType<WorkerC>;
}
