/*
 * Checks that the global observer collects changes only while its option is on and a collection
 * scope is open. One manager is changed inside and outside such a scope, and the counts in memory
 * are then compared with the log file.
 */
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/GlobalEntityObserver.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Documents.h"

#include <fstream>
#include <iterator>

namespace Qv {
namespace {
using GlobalEntityObserverTest = DocumentsTest;

TEST_F(GlobalEntityObserverTest, LogsAndCountsWhileTheOptionIsOn) {
  GlobalEntityObserver* const observer = GlobalEntityObserver::get();
  {
    // Opened before the option is switched on, so it must have no effect.
    const ScopedChangeDataCollection withoutOption;
    EXPECT_FALSE(observer->collectingData());
  }
  const OptionSwitch<GeneralOptionGroup::globalEntityObserverEnabled, GeneralOptionGroup::globalEntityObserverEnabled>
      enabled(true);
  Segment* const segment = createDocument()->asset(0u)->segment(SegmentType::eDesign);
  StrongRef<Manager> manager = Manager::make(segment, L"", "", true, 1, Date(), 1, L"", nullptr);
  Worker::make(segment, L"", "", true, 1, Date(), 1, L"", manager);  // this worker observes the manager
  {
    // Scopes nest: the end of the inner one must not stop the collecting of the outer one.
    const ScopedChangeDataCollection outer;
    { const ScopedChangeDataCollection inner; }
    // Each temporary begins and ends within its statement and gives one pre and one post event, so
    // two rounds give the counts of 2.
    for (int i = 0; i < 2; ++i) EntityChange(manager.target(), DataChange::EChangeType::fromId("Größe"));
  }
  // No scope is open here, so this change must appear neither in the counts nor in the log.
  manager->salary(2);
  EXPECT_EQ(observer->toString(),
            L"GlobalEntityObserver info. Num entries: 1\r\nEntity Type: ManagerMetaType, Id: 0, Num PreUpdateRevGuids: "
            L"0, Num PostUpdateRevGuids: 0\tPre Events: Count 2[Größe - 2]\tPost Events: Count 2[Größe - 2]");
  const std::string rest =
      " Event: Entity Type: ManagerMetaType, Id: 0, Change Types: [Größe], Transact Type: transacted\n";
  std::ifstream log(ToHString(observer->outputPath()));
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(log), {}),
            "Pre" + rest + "Post" + rest + "Pre" + rest + "Post" + rest);
  // Letting go of the manager must also remove its entry.
  manager = nullptr;
  EXPECT_EQ(observer->toString(), L"GlobalEntityObserver info. Num entries: 0");
}
}
}
