#include "Platform/Events/Event.h"

#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/Operations.h"

#include <boost/container/small_vector.hpp>
#include <functional>
#include <tbb/spin_mutex.h>
#include <unordered_map>
#include <unordered_set>

namespace Qv {
QV_IMPLEMENT_INTERFACE(Event, "Qv::Event")
Event::~Event() = default;
bool Event::isValid() const { return true; }
std::wstring Event::onToString() const { return {}; }
EventFilter* Event::onFilter() const { return nullptr; }
void Event::onCreateTranscriptEntry() const {}
bool Event::concerns(const void*) const { return false; }

// ---- filters ----

class EventFilterRef {
public:
  explicit EventFilterRef(EventFilter* filter) : m_filter(filter) {
    if (m_filter) m_filter->m_count.fetch_add(1, std::memory_order_relaxed);
  }
  EventFilterRef(const EventFilterRef& other) : EventFilterRef(other.m_filter) {}
  EventFilterRef(EventFilterRef&& other) noexcept : m_filter(std::exchange(other.m_filter, nullptr)) {}
  EventFilterRef& operator=(EventFilterRef other) noexcept {
    std::swap(m_filter, other.m_filter);
    return *this;
  }
  ~EventFilterRef() {
    if (!m_filter || m_filter->m_count.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
    catchAndAlert([this] { m_filter->onPreDelete(); });
    delete m_filter;
  }
  EventFilter* get() const { return m_filter; }
  bool isSame(const EventFilterRef& other) const {
    return m_filter == other.m_filter || (m_filter && other.m_filter && m_filter->compare(other.m_filter) == 0);
  }

private:
  EventFilter* m_filter;
};

QV_IMPLEMENT_INTERFACE(EventFilter, "Qv::EventFilter", Object)
EventFilter::~EventFilter() = default;
void EventFilter::onPreDelete() {}

bool EventFilter::passes(Event* event) {
  const EventFilterRef self(this);
  return event && onPasses(event);
}

int EventFilter::compare(EventFilter* other) {
  if (other == this) return 0;
  return other ? onCompare(other) : 1;
}

bool EventFilter::onPasses(Event* event) {
  const EventFilterRef filter(event->onFilter());
  return filter.get() && compare(filter.get()) == 0;
}

EventFilter* ObjectEventFilter::make(const Object* object) { return object ? new ObjectEventFilter(object) : nullptr; }

int ObjectEventFilter::onCompare(EventFilter* other) {
  const std::less<const void*> less;
  const auto* const same = dynamic_cast<const ObjectEventFilter*>(other);
  if (!same) return less(other->getInterfaceId(), getInterfaceId()) ? 1 : -1;
  return same->m_object == m_object ? 0 : less(same->m_object, m_object) ? 1 : -1;
}

// ---- subscriptions ----

namespace {
struct Subscription {
  EventSite* site;
  EventFilterRef filter;
  bool isFurther;  // whether the site had another subscription before
};

// Whoever subscribes or unsubscribes takes this mutex first, then the mutex of the source.
struct SubscribedSources {
  std::mutex mutex;
  std::unordered_set<EventSource*> sources;
};
SubscribedSources& subscribedSources() {
  static auto& sources = *new SubscribedSources;
  return sources;
}
}

struct EventSource::State {
  // Guards all members below; it is held for a few instructions only, and never while a receiver is called.
  tbb::spin_mutex mutex;
  std::vector<Subscription> subscriptions;
  std::unordered_map<const EventSite*, unsigned> sites;  // the number of subscriptions of each site
  Call* calls = nullptr;
  std::atomic<unsigned> endedCalls{0};

  auto find(const EventSite* site, const EventFilterRef& filter) {
    if (!sites.contains(site)) return subscriptions.end();
    return std::find_if(subscriptions.begin(), subscriptions.end(), [&](const Subscription& subscription) {
      return subscription.site == site && subscription.filter.isSame(filter);
    });
  }
};

EventSource::EventSource(const std::string& name, bool immediateFiringOnNonUIThread)
    : m_name(name), m_immediateFiring(immediateFiringOnNonUIThread), m_state(new State) {}
EventSource::EventSource(const EventSource& other) : EventSource(other.m_name, other.m_immediateFiring) {}
EventSource& EventSource::operator=(const EventSource& other) {
  m_name = other.m_name;
  m_immediateFiring = other.m_immediateFiring;
  return *this;
}

EventSource::~EventSource() {
  if (hasSubscriptions()) {
    std::lock_guard lock(subscribedSources().mutex);
    for (const Subscription& subscription : m_state->subscriptions) --subscription.site->m_subscriptions;
    subscribedSources().sources.erase(this);
  }
  if (m_hasQueued) DelayedEventMgr::get()->dropEventsOf(this);
}

std::wstring EventSource::onToString() const { return ToIString(m_name); }

void EventSource::subscribe(EventSite* site, EventFilter* filter, bool) {
  EventFilterRef ownFilter(filter);
  if (!QV_CHECK(site)) return;
  std::lock_guard lock(subscribedSources().mutex);
  if (m_state->find(site, ownFilter) != m_state->subscriptions.end()) return;
  {
    tbb::spin_mutex::scoped_lock stateLock(m_state->mutex);
    const bool isFurther = m_state->sites[site]++ != 0;
    m_state->subscriptions.push_back({site, std::move(ownFilter), isFurther});
  }
  ++site->m_subscriptions;
  if (m_subscriptions++ == 0) subscribedSources().sources.insert(this);
}

void EventSource::unsubscribe(EventSite* site, EventFilter* filter) {
  EventFilterRef ownFilter(filter);
  std::lock_guard lock(subscribedSources().mutex);
  const auto found = m_state->find(site, ownFilter);
  if (found == m_state->subscriptions.end()) return;
  {
    tbb::spin_mutex::scoped_lock stateLock(m_state->mutex);
    std::swap(ownFilter, found->filter);  // released after the locks
    m_state->subscriptions.erase(found);
    if (--m_state->sites[site] == 0) m_state->sites.erase(site);
  }
  --site->m_subscriptions;
  if (--m_subscriptions == 0) subscribedSources().sources.erase(this);
}

EventSite::~EventSite() {
  if (!QV_CHECK(m_subscriptions == 0)) EventSource::dropSite(this);
}

void EventSource::dropSite(EventSite* site) {
  std::vector<Subscription> dropped;  // the filters of these are released after the locks
  std::lock_guard lock(subscribedSources().mutex);
  std::erase_if(subscribedSources().sources, [&](EventSource* source) {
    State& state = *source->m_state;
    tbb::spin_mutex::scoped_lock stateLock(state.mutex);
    state.sites.erase(site);
    return 0 == (source->m_subscriptions -= std::erase_if(state.subscriptions, [&](Subscription& subscription) {
                   if (subscription.site != site) return false;
                   dropped.push_back(std::move(subscription));
                   return true;
                 }));
  });
}

unsigned EventSource::siteSubscriptions(const EventSite* site) const {
  tbb::spin_mutex::scoped_lock lock(m_state->mutex);
  const auto found = m_state->sites.find(site);
  return found == m_state->sites.end() ? 0 : found->second;
}

// ---- delivery ----

void EventSource::sitesForEvent(Event* event, std::vector<EventSite*>& sites) const {
  boost::container::small_vector<Subscription, 8> subscriptions;  // filters are asked without the lock
  {
    tbb::spin_mutex::scoped_lock lock(m_state->mutex);
    subscriptions.assign(m_state->subscriptions.begin(), m_state->subscriptions.end());
  }
  sites.reserve(sites.size() + subscriptions.size());
  for (const Subscription& subscription : subscriptions) {
    if (EventFilter* const filter = subscription.filter.get(); filter && !filter->passes(event)) continue;
    if (subscription.isFurther && std::find(sites.begin(), sites.end(), subscription.site) != sites.end()) continue;
    sites.push_back(subscription.site);
  }
}

EventSource::Call::Call(EventSource& source, EventSite* site) : m_site(site), m_thread(std::this_thread::get_id()) {
  State& state = *source.m_state;
  tbb::spin_mutex::scoped_lock lock(state.mutex);
  if (!state.sites.contains(site)) return;
  m_source = &source;
  m_previous = nullptr;
  m_next = std::exchange(state.calls, this);
  if (m_next) m_next->m_previous = this;
}

EventSource::Call::~Call() {
  if (!m_source) return;
  State& state = *m_source->m_state;
  {
    tbb::spin_mutex::scoped_lock lock(state.mutex);
    (m_previous ? m_previous->m_next : state.calls) = m_next;
    if (m_next) m_next->m_previous = m_previous;
    ++state.endedCalls;
  }
  state.endedCalls.notify_all();
}

void EventSource::waitForCalls(const EventSite* site) {
  for (;;) {
    unsigned ended;
    bool isInside = false;
    {
      tbb::spin_mutex::scoped_lock lock(m_state->mutex);
      ended = m_state->endedCalls;
      for (const Call* call = m_state->calls; call && !isInside; call = call->m_next)
        isInside = call->m_site == site && call->m_thread != std::this_thread::get_id();
    }
    if (!isInside) return;
    m_state->endedCalls.wait(ended);
  }
}

// ---- delayed events ----

DelayedEventBase::~DelayedEventBase() = default;
void DelayedEventBase::addToMgr(std::shared_ptr<DelayedEventBase> event) {
  event->source()->m_hasQueued = true;
  DelayedEventMgr::get()->m_events.add(std::move(event));
}

DelayedEventMgr* DelayedEventMgr::get() {
  static auto* const manager = new DelayedEventMgr;
  return manager;
}

bool DelayedEventMgr::fireEvents() {
  if (!QV_CHECK(OS::platformIsUIThread())) return false;
  bool hasAny = false;
  const std::uint64_t last = m_events.last();
  while (const auto event = m_events.take(last)) {
    hasAny = true;
    runLogged("A delayed event", [&] {
      if ((*event)->isValid()) (*event)->fire();
    });
  }
  return hasAny;
}

// Calls isValid() without the queue's lock, since events take locks there whose holders may be queueing events.
void DelayedEventMgr::updateForInvalidEvents() {
  std::unordered_set<const DelayedEventBase*> invalid;
  const auto events = m_events.items();
  for (const auto& event : events)
    if (!event->isValid()) invalid.insert(event.get());
  if (!invalid.empty()) m_events.dropIf([&](const auto& event) { return invalid.contains(event.get()); });
}

void DelayedEventMgr::dropEventsOf(const EventSource* source) {
  m_events.dropIf([&](const auto& event) { return event->source() == source; });
}
}
