#pragma once
// Sample observer interface: told when a manager gets angry.
#include "DataModel/entity/IEntityObserver.h"

namespace Qv {
class Manager;

class IManagerObserver : public IEntityObserver {
public:
  QV_INTERFACE_STATICS
  const UniqueString* getInterfaceId() const override;
  void* queryInterface(const UniqueString* id) const override;
  void* isSameOrDerivedFrom(const UniqueString* id) const override;
  void getInterfaces(InterfaceIds* ids, bool all) const override;

  virtual void onManagerAngry(StrongRef<Manager> manager) = 0;
  virtual void onManagerAngryDone(StrongRef<Manager> manager) = 0;  // after all have been told

protected:
  ~IManagerObserver() override = default;
};
}
