// Events that the application fires, and the library only delivers.
#include "DataModel/Document/Events/AddInFileEventSource.h"
#include "DataModel/Utility/DesignConfigurationEventSource.h"

#include <gtest/gtest.h>

namespace Qv {
namespace {
struct HandlerRecorder : AddInFileEventSite, DesignConfigurationEventSite {
  HandlerRecorder() {
    AddInFileEventSource::get()->subscribe(this);
    DesignConfigurationEventSource::get()->subscribe(this);
  }
  ~HandlerRecorder() override {
    AddInFileEventSource::get()->unsubscribe(this);
    DesignConfigurationEventSource::get()->unsubscribe(this);
  }
#define X(handler, fire)                              \
  void handler(AddInFileEvent* event) override {      \
    reached += #handler " ";                          \
    event->setEventError(event->getEventError() + 1); \
  }
  QV_ADD_IN_FILE_EVENTS(X)
#undef X
#define X(handler, E, fire) \
  void handler(E*) override { reached += #handler " "; }
  QV_DESIGN_CONFIGURATION_EVENTS(X)
#undef X
  std::string reached;
};

template <class E>
void fireConfigurationEvent(void (DesignConfigurationEventSource::*fire)(E*)) {
  E event;
  (DesignConfigurationEventSource::get()->*fire)(&event);
}
}

TEST(ApplicationEvents, EachReachesItsHandler) {
  HandlerRecorder site;
  using Files = AddInFileEventSource;
  AddInFileEvent event(std::string("from"), std::string("to"));
  for (const auto fire :
       {&Files::fireFileOpen, &Files::fireFilePreRename, &Files::fireFilePostReName, &Files::fireFilePreDelete,
        &Files::fireFilePostDelete, &Files::fireFileDeleteCanceled, &Files::fireFilePreMove, &Files::fireFilePostMove,
        &Files::fireFileMoveCanceled, &Files::fireFilePreCopy, &Files::fireFilePostCopy})
    (Files::get()->*fire)(&event);
  EXPECT_EQ(std::exchange(site.reached, {}),
            "onDocumentOpen preRename postReName preDelete postDelete deleteCanceled preMove postMove moveCanceled "
            "preCopy postCopy ");
  EXPECT_EQ(event.getEventError(), 11);

  using Configurations = DesignConfigurationEventSource;
  std::thread([] {
    fireConfigurationEvent(&Configurations::FireConfigurationActiveChanged);
    fireConfigurationEvent(&Configurations::FireConfigurationAssetsCopyCompleted);
    fireConfigurationEvent(&Configurations::fireConfigurationGenerationError);
    fireConfigurationEvent(&Configurations::fireConfigurationGenerationProgress);
    fireConfigurationEvent(&Configurations::fireFactoryNameUpdated);
    fireConfigurationEvent(&Configurations::firePIMTableFetchCompleted);
  }).join();
  EXPECT_EQ(site.reached, "");
  DelayedEventMgr::get()->fireEvents();
  EXPECT_EQ(site.reached,
            "onConfigurationActiveChanged onConfigurationAssetsCopyCompleted onConfigurationGenerationError "
            "onConfigurationGenerationProgress onFactoryNameUpdated onFetchPIMTableCompleted ");
}
}
