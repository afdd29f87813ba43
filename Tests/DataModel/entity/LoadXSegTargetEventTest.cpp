/*
 * Fires a request for an entity from two threads. A receiver can answer directly on the test's own
 * thread, while a request from another thread waits until the delayed events are fired.
 */
#include "DataModel/entity/LoadXSegTargetEvent.h"

#include <gtest/gtest.h>
#include <thread>

namespace Qv {
namespace {
struct Loader : LoadXSegTargetEventSite {
  Entity* target = reinterpret_cast<Entity*>(this);  // any address will do, since nobody looks at it
  uint64 asked = 0;
  void onLoadXSegTarget(LoadXSegTargetEvent* event) override {
    asked = event->entityId();
    event->entity(target);
  }
};

TEST(LoadXSegTargetEventTest, ReceiversAnswerOnTheUIThreadOnly) {
  LoadXSegTargetEventSource& source = *LoadXSegTargetEventSource::get();
  // The highest bit is set, so a loss of upper bits on the way would show.
  constexpr uint64 id = 0xFEDCBA9876543210;
  LoadXSegTargetEvent event(nullptr, id);
  source.fireLoadXSegTarget(&event);
  EXPECT_EQ(event.entity(), nullptr);
  Loader loader;
  source.subscribe(&loader);
  std::thread([&] { source.fireLoadXSegTarget(&event); }).join();
  EXPECT_TRUE(loader.asked == 0 && !event.entity());
  DelayedEventMgr::get()->fireEvents();
  // The delayed request arrives with its id, but the answer no longer reaches the event of the
  // caller.
  EXPECT_TRUE(loader.asked == id && !event.entity());
  source.fireLoadXSegTarget(&event);
  EXPECT_EQ(event.entity(), loader.target);
  source.unsubscribe(&loader);
}
}
}
