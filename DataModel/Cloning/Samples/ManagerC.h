#pragma once
// A sample entity for copy and paste that owns its employees. Its observers are told when it gets angry.
#include "DataModel/Cloning/Samples/EmployeeC.h"
#include "DataModel/entity/IEntityObserver.h"

#include <memory>
#include <vector>

namespace Qv {
class IManagerCObserver : public INonTxdEntityObserver {
public:
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS
  virtual void onManagerAngry(StrongRef<ManagerC> manager) = 0;
  virtual void onManagerAngryDone(StrongRef<ManagerC> manager) = 0;  // called after onManagerAngry() of all observers
};

class ManagerC : public EmployeeC {
  QV_ENTITY_CLASS(ManagerC)

public:
  static StrongRefCreator<ManagerC> make(Segment* segment, const std::wstring& name, const DateC& hireDate,
                                         const StrongRef<ManagerC>& manager);

  static MemberSet* memberSet() { return s_metaType()->memberSet(); }
  const std::vector<StrongRef<EmployeeC>>& manages() const;
  // The add and remove functions don't record a change. The caller must do that.
  void addManages(const StrongRef<EmployeeC>& employee);
  void removeManages(const StrongRef<EmployeeC>& employee);
  void removeManages(unsigned index);
  void getAngry();

private:
  ManagerC(Segment* segment, const std::wstring& name, const DateC& hireDate, const StrongRef<ManagerC>& manager);
  ManagerC(Segment* segment, uint64 id);
  ~ManagerC() override;

  struct Data;
  std::unique_ptr<Data> m_pData;
};
using ManagerCMetaType = ConcreteEntityMetaType<ManagerC>;
}
