/*
 * Runs tracking commands one after another and counts the alerts that copying two node references
 * raises. The cases share the tracking state, so their order matters, and the last one turns
 * tracking off before the nodes are released.
 */
#include "DataModel/Segment/Segment.h"
#include "Platform/Commands/TextCommand.h"
#include "Tests/Alerts.h"
#include "Tests/DataModel/entity/Node.h"

#include <gtest/gtest.h>

namespace Qv::EntityTests {
TEST(StrongRefTracking, AlertsAtEachCountOfTheNamedEntities) {
  Segment* const segment = Segment::makeTransientStandalone("tracked");
  {
    const StrongRef<Node> nodes[] = {Node::make(segment), Node::make(segment)};
    const auto run = [](const wchar_t* command) {
      return TextCommandMgr::get()->executeCommandWithoutOutput(std::wstring(L"StrongRef.") + command);
    };
    const struct {
      const wchar_t* command;
      int code;
      std::size_t alerts;  // expected when each reference is copied
    } cases[] = {
        {L"StartTracking", 1, 0},        {L"StartTracking -1", 1, 0},      {L"StartTracking 0 NoSuchType", 1, 0},
        {L"StartTracking 1 Node", 0, 2}, {L"StartTracking -1 Node", 0, 4}, {L"StopTracking 1", 0, 0},
        {L"StartTracking 0", 0, 4},      {L"StopTracking", 0, 0},
    };
    for (const auto& c : cases) {
      Alerts alerts;
      EXPECT_EQ(run(c.command).code, c.code) << c.command;
      // A copy raises the count and its end lowers it, so a tracked node gives 2 alerts and both
      // nodes give 4.
      for (const StrongRef<Node>& node : nodes) const StrongRef<Node> copy = node;
      EXPECT_EQ(alerts.take().size(), c.alerts) << c.command;
    }
  }
  EXPECT_TRUE(segment->close());
}
}
