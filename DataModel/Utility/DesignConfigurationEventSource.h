/*
 * Ties each event's handler, class and fire function together in one macro list. The list is
 * expanded into the virtual handlers of the site, the declarations of the source and, in the
 * source file, their definitions. A listener derives from DesignConfigurationEventSite, overrides
 * handlers and subscribes to the object that get() returns. Whoever reports an event fills in its
 * struct and passes the address to the fire function. A new event needs a struct and a row in the
 * list.
 */
#pragma once
// Events about configured designs. The application fires them and gives their fields a meaning; the library only
// delivers them.
#include "Platform/Events/Event.h"

#include <cstdint>
#include <string>

// X(handler, event class, fire operation), in the order of the handlers.
#define QV_DESIGN_CONFIGURATION_EVENTS(X)                                                                      \
  X(onConfigurationGenerationProgress, DesignConfigurationGenerationProgressEvent,                             \
    fireConfigurationGenerationProgress)                                                                       \
  X(onConfigurationGenerationError, DesignConfigurationGenerationErrorEvent, fireConfigurationGenerationError) \
  X(onConfigurationAssetsCopyCompleted, DesignConfigurationAssetsCopyCompletedEvent,                           \
    FireConfigurationAssetsCopyCompleted)                                                                      \
  X(onConfigurationActiveChanged, DesignConfigurationActiveChangedEvent, FireConfigurationActiveChanged)       \
  X(onFactoryNameUpdated, DesignConfigurationFactoryNameChangeEvent, fireFactoryNameUpdated)                   \
  X(onFetchPIMTableCompleted, DesignConfigurationFetchPIMTableCompletedEvent, firePIMTableFetchCompleted)

namespace Qv {
struct DesignConfigurationActiveChangedEvent : Event {
  DesignConfigurationActiveChangedEvent() : Event(eNone, false) {}
  std::uint64_t subject = 0;  // here and below: a number or an address
  std::wstring oldRowId, newRowId;
};

struct DesignConfigurationAssetsCopyCompletedEvent : Event {
  DesignConfigurationAssetsCopyCompletedEvent() : Event(eNone, false) {}
  std::uint64_t subject = 0;
  std::wstring rowId;
};

// Fired by fireFactoryNameUpdated and received in onFactoryNameUpdated, so a search for the
// struct's name alone misses both.
struct DesignConfigurationFactoryNameChangeEvent : Event {
  DesignConfigurationFactoryNameChangeEvent() : Event(eNone, false) {}
  std::wstring factoryUrn, name;
};

struct DesignConfigurationFetchPIMTableCompletedEvent : Event {
  DesignConfigurationFetchPIMTableCompletedEvent() : Event(eNone, false) {}
  std::wstring factoryUrn;
};

struct DesignConfigurationGenerationErrorEvent : Event {
  DesignConfigurationGenerationErrorEvent() : Event(eNone, false) {}
  std::uint64_t subject = 0;
  std::wstring factoryUrn, rowId, message;
};

struct DesignConfigurationGenerationProgressEvent : Event {
  DesignConfigurationGenerationProgressEvent() : Event(eNone, false) {}
  std::wstring factoryUrn;
  // Nothing here keeps done within total, and total is 0 until it is set, so a handler that works
  // out a percentage must allow for 0.
  std::uint32_t done = 0, total = 0;
};

class DesignConfigurationEventSite : public EventSite {
protected:
  // The handlers are protected, and the source needs this access to take their addresses in its
  // fire functions.
  friend class DesignConfigurationEventSource;
  DesignConfigurationEventSite() = default;

// The bodies are empty, so a derived site overrides only the handlers it wants. An override must
// take the event class of its row, or it declares a new function that is not called.
#define QV_HANDLER(handler, E, fire) \
  virtual void handler(E*) {}
  QV_DESIGN_CONFIGURATION_EVENTS(QV_HANDLER)
#undef QV_HANDLER
};

class DesignConfigurationEventSource : public EventSource {
public:
  // The object is made at the first call and shared by all callers.
  static DesignConfigurationEventSource* get();
  // Accepts only sites of this class, because the fire functions call handlers that other sites
  // don't have.
  void subscribe(DesignConfigurationEventSite* site) { EventSource::subscribe(site, nullptr, true); }
  void unsubscribe(DesignConfigurationEventSite* site) { EventSource::unsubscribe(site, nullptr); }

#define QV_FIRE(handler, E, fire) void fire(E*);
  QV_DESIGN_CONFIGURATION_EVENTS(QV_FIRE)
#undef QV_FIRE

protected:
  DesignConfigurationEventSource() : EventSource("DesignConfigurationEventSource", false) {}
};
}
