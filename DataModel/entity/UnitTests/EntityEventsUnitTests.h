#pragma once
// Built-in tests: who is told of the changes and the end of entities.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
#define QV_ENTITY_EVENTS_TEST(name)        \
  class Test##name : public Qv::UnitTest { \
  public:                                  \
    Test##name();                          \
    void run() override;                   \
  };
QV_ENTITY_EVENTS_TEST(crossDocEntityObserverUnitTest)
QV_ENTITY_EVENTS_TEST(derivedEntityObserverUnitTest)
QV_ENTITY_EVENTS_TEST(entityEventsUnitTest)
QV_ENTITY_EVENTS_TEST(entityObserverUnitTest)
#undef QV_ENTITY_EVENTS_TEST
}
