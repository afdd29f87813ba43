#pragma once
// A sample observer that is told when a manager gets angry.
#include "DataModel/entity/IEntityObserver.h"

namespace Qv {
class Manager;

class IManagerObserver : public IEntityObserver {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  virtual void onManagerAngry(StrongRef<Manager> manager) = 0;
  virtual void onManagerAngryDone(StrongRef<Manager> manager) = 0;  // called after onManagerAngry() of all observers

protected:
  ~IManagerObserver() override = default;
};
}
