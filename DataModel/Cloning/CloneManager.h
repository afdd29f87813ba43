#pragma once
// What the calling thread copies. Each thread has a manager of its own.
#include "DataModel/Refs/PassiveRef.h"

#include <vector>

namespace Qv {
class CloneManager {
public:
  static CloneManager* get();
  static void clearTempCloneManagers();  // those of other threads than the UI thread, while none of them is in use

  void clear();  // an undo does it: what was to be copied may be gone

  // A cut-off entity is copied without its members, and nothing is copied through it.
  void setCutOff(const PassiveRef<Entity>& entity) { m_cutOffs.push_back(entity); }
  bool isCutOff(const StrongRef<Entity>& entity) const;
  const std::vector<PassiveRef<Entity>>& cutOffs() const { return m_cutOffs; }

private:
  std::vector<PassiveRef<Entity>> m_cutOffs;
};
}
