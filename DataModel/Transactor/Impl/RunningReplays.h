#pragma once
// The replays that run on the calling thread. Several do when a global transaction takes all its documents back, or
// when a receiver undoes another document. Each may still read a state that names an entity of any document, so
// whatever loses its last reference meanwhile is held, and what has to go goes when the last of them has ended.
#include "DataModel/Transactor/DataModelTransactor.h"

#include <cstdint>
#include <utility>
#include <vector>

namespace Qv {
class DataModelTransactor::RunningReplays {
public:
  static bool any() { return s_here; }
  static void start();
  static void end();
  // These do nothing when no replay runs.
  static void hold(const StrongRef<Entity>&);
  static void noteScheduled(const Entity*);  // for deletion; it may be owned by others in a circle
  static void letGoOf(const Asset*);         // which closes, since a receiver may close another document

private:
  void destroyEntities();
  void destroyCircles() const;

  static constinit thread_local RunningReplays* s_here;
  unsigned int m_nReplays = 0;
  std::vector<StrongRef<Entity>> m_held;
  std::vector<std::pair<Segment*, uint64>> m_scheduled;
};
}
