#pragma once
// A sample entity that is paid by the hour and observes its manager. There are also an observer of workers, and a
// visitor that raises everybody's pay.
#include "DataModel/MemberSet/Samples/Employee.h"
#include "DataModel/MemberSet/Samples/Raise.h"
#include "DataModel/Visitor/Visitor.h"
#include "DataModel/entity/EntityEvents.h"
#include "DataModel/entity/IEntityObserver.h"

namespace Qv {
class Worker : public Employee, public IEntityObserver {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  static StrongRefCreator<Worker> make(Segment* segment, const std::wstring& name, const std::string& ssn, bool isMale,
                                       unsigned short age, const Date& hireDate, float wageRate,
                                       const std::wstring& job, const StrongRef<Manager>& managedBy);

  float wageRate() const { return m_wageRate; }
  void wageRate(float rate);
  const std::wstring& job() const { return m_job; }
  const Raises& raises() const { return m_raises; }
  void raises(const Raises& raises);
  Raises& raisesToChange();
  const std::vector<std::vector<unsigned short>>& hoursWorked() const { return m_hoursWorked; }
  // The entity that changed last.
  StrongRef<Entity> changeEntity() const { return StrongRef<Entity>(m_changeEntity.getTarget()); }
  void resetChangeEntity() { m_changeEntity.setNull(); }
  MemberSet* memberSet() const;

protected:
  Worker(Segment* segment, const std::wstring& name, const std::string& ssn, bool isMale, unsigned short age,
         const Date& hireDate, float wageRate, const std::wstring& job, const StrongRef<Manager>& managedBy);
  Worker(Segment* segment, uint64 id);
  ~Worker() override = default;
  std::wstring onToString() override;
  void onObservedEntityPreChange(StrongRef<Entity> entity, DataChange::ETransact transact,
                                 const DataChange::EChangeType& type, DataChange* details) override;
  void onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact transact) override;
  QV_ENTITY_CLASS(Worker)

private:
  float m_wageRate = 0;
  std::wstring m_job;
  Raises m_raises;
  std::vector<std::vector<unsigned short>> m_hoursWorked;
  PassiveRef<Entity> m_changeEntity;
};
using WorkerMetaType = ConcreteEntityMetaType<Worker>;

// Remembers which events have arrived.
class WorkerObserver : public EntityEventSite {
public:
  static WorkerObserver* get();
  void postCreate(EntityEvent*) override { m_result = postCreateResult(); }
  void preDelete(EntityEvent*) override { m_result = preDeleteResult(); }
  void preChange(EntityChangeEvent*) override { m_result = preChangeResult(); }
  void postChange(EntityChangeEvent*) override { m_result += postChangeResult(); }
  const std::wstring& result() const { return m_result; }
  bool nullResult() const { return m_result.empty(); }
  void clearResult() { m_result.clear(); }
  static std::wstring postCreateResult() { return L"postCreate"; }
  static std::wstring preDeleteResult() { return L"preDelete"; }
  static std::wstring preChangeResult() { return L"preChange"; }
  static std::wstring postChangeResult() { return L"postChange"; }

private:
  std::wstring m_result;
};

// Adds the raise to each worker of a segment, and multiplies the salary of each manager by its rate.
class WorkerPayRaiseVisitor : public Visitor {
public:
  explicit WorkerPayRaiseVisitor(Segment* segment);
  void raise(const Raise& raise);

private:
  VisitorResult onVisit(NestedMember*, bool) override { return {}; }
  VisitorResult onVisit(Member*, bool) override { return {}; }
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity* entity, bool returnPass) override;
  // Kept alive here, since the observers of a raise may delete some of these entities.
  std::vector<StrongRef<Entity>> m_entities;
  Raise m_raise;
};
}
