#pragma once
#include "DataModel/Selection/MeasureMgr.h"

namespace Qv {
// A module of the application that contributes to measuring. The MeasureMgr knows it for as long as it lives, and asks
// for its filters in the next initialize().
class IMeasureClient {
protected:
  IMeasureClient() { MeasureMgr::get()->registerClient(this); }
  IMeasureClient(const IMeasureClient&) = default;  // a copy is not registered
  IMeasureClient& operator=(const IMeasureClient&) = default;
  virtual ~IMeasureClient() { MeasureMgr::get()->unregisterClient(this); }

  virtual void onGetFilters(MeasureMgr::Filters& filters) = 0;

private:
  friend class MeasureMgr;
  virtual bool getLoopSelections(const StrongRef<LogicalSelection>&, std::vector<StrongRef<Selection>>& /*loop*/) {
    return false;
  }

  bool m_bInitialized = false;
};
}
