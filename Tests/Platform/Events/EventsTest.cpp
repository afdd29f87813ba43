/*
 * Checks how events travel from a source to its sites, and with them the task list, the idle
 * handler and the feature flags. On the UI thread Bell::ring calls the sites at once. On another
 * thread the event waits in DelayedEventMgr until fireEvents runs, unless it asks to be fired
 * immediately. The manager, the idle handler and the flags are shared by the process, so the tests
 * drain or restore what they use.
 */
#include "Platform/Events/Event.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Events/Tasks.h"
#include "Tests/Alerts.h"

#include <gtest/gtest.h>
#include <thread>

using namespace Qv;
namespace {
// The filter is built from the object, so the event reaches subscriptions whose filter names the
// same object, and those without a filter. The stale mark is static, so that an event already
// waiting in the queue can be made invalid from outside.
struct Rung : Event {
  explicit Rung(const Object* about = nullptr) : Event(eNone, false), object(about) {}
  EventFilter* onFilter() const override { return ObjectEventFilter::make(object); }
  bool isValid() const override { return !isStale; }
  const Object* object;
  static inline bool isStale = false;
};

struct Bell : EventSource {
  Bell() : EventSource("Bell", false) {}
  void ring(Rung* event);
};

struct Hearer : EventSite {
  // The log is held by reference and must outlive the site and its copies.
  explicit Hearer(const char* name, std::string& log) : onRing([=, &log] { log += name; }) {}
  virtual void rung(Rung*) { onRing(); }
  std::function<void()> onRing;
};
void Bell::ring(Rung* event) { fireToSites(*this, &Hearer::rung, event); }

// Fires the event, and returns the names of those who have heard it.
std::string heard(Bell& bell, std::string& log, Rung event = Rung()) {
  log.clear();
  bell.ring(&event);
  return log;
}

TEST(Events, FiltersChooseAndSubscriptionsChangeDuringDelivery) {
  Bell bell;
  std::string log;
  Hearer a("a", log), b("b", log), c("c", log);
  Object* const topic = reinterpret_cast<Object*>(&log);  // only its address counts
  Object* const other = reinterpret_cast<Object*>(&bell);
  // The site a hears the topic alone. The site b subscribes both without a filter and with one,
  // which makes two subscriptions, yet it is called once per event: "ab", not "abb".
  bell.subscribe(&a, ObjectEventFilter::make(topic));
  bell.subscribe(&b, nullptr);
  bell.subscribe(&b, ObjectEventFilter::make(topic));
  bell.subscribe(&b, ObjectEventFilter::make(topic));  // the same pair of site and filter counts once
  EXPECT_EQ(bell.siteSubscriptions(&b), 2u);
  EXPECT_EQ(heard(bell, log, Rung(topic)), "ab");
  EXPECT_EQ(heard(bell, log, Rung(other)), "b");
  log.clear();
  // A null event has no object to match, so it reaches only the subscription without a filter.
  bell.ring(nullptr);
  EXPECT_EQ(log, "b");

  // These changes happen while the event is being delivered. The removed b must not be called any
  // more in this round, and the new c is first called in the next, hence "a" and then "c".
  a.onRing = [&] {
    log += "a";
    bell.unsubscribe(&b, nullptr);
    bell.unsubscribe(&b, ObjectEventFilter::make(topic));
    bell.subscribe(&c, nullptr);
  };
  EXPECT_EQ(heard(bell, log, Rung(topic)), "a");
  EXPECT_EQ(heard(bell, log), "c");

  // An exception from a site goes through to whoever fired. The source must stay usable after it,
  // as the calls that follow show.
  c.onRing = [] { throw 1; };
  EXPECT_THROW(heard(bell, log), int);
  bell.unsubscribe(&a, ObjectEventFilter::make(topic));
  bell.unsubscribe(&c, nullptr);
  EXPECT_FALSE(bell.hasSubscriptions());

  // The filter is removed by an equal one, not by the same pointer. Its hook throws when it is
  // deleted, which must end in an alert and not leave unsubscribe.
  struct Fragile : ObjectEventFilter {
    explicit Fragile(const Object* object) : ObjectEventFilter(object) {}
    void onPreDelete() override { throw std::runtime_error("on purpose"); }
  };
  Alerts alerts;
  bell.subscribe(&a, new Fragile(topic));
  bell.unsubscribe(&a, ObjectEventFilter::make(topic));
  EXPECT_EQ(alerts.take().size(), 1u);
}

TEST(Events, SiteThatDiesSubscribedIsNotCalled) {
  Bell bell;
  std::string log;
  Alerts alerts;
  {
    Hearer a("a", log);
    bell.subscribe(&a, nullptr);
    const Hearer copy(a);  // a copy is not subscribed, so it may end like this
  }
  EXPECT_EQ(alerts.take().size(), 1u);
  EXPECT_EQ(heard(bell, log), "");

  // Here the source ends first. The site lives on, and must not reach back to the dead source when
  // it ends itself.
  Hearer survivor("b", log);
  {
    Bell shortLived;
    shortLived.subscribe(&survivor, nullptr);
  }
}

TEST(Events, WorkersQueueForTheUIThread) {
  Bell bell;
  std::string log;
  Hearer a("a", log);
  bell.subscribe(&a, nullptr);
  auto ringOnWorker = [&](Bell& which) {
    std::thread([&] {
      // This event ends with the worker's lambda, before the queue is delivered, so delivery can't
      // rely on the object itself.
      Rung event;
      which.ring(&event);
    }).join();
  };
  auto* const manager = DelayedEventMgr::get();
  // Events left by earlier tests would disturb the results of fireEvents below.
  while (manager->fireEvents()) {}

  a.onRing = [&] {
    log += "a";
    // An event queued during a round is kept for the next, so a site that rings again can't keep
    // one round going forever. The log grows to "a" in the first round and to "aa" in the second.
    if (log == "a") ringOnWorker(bell);  // waits for the next round
  };
  ringOnWorker(bell);
  EXPECT_EQ(log, "");
  EXPECT_TRUE(manager->fireEvents());
  EXPECT_EQ(log, "a");
  EXPECT_TRUE(manager->fireEvents());
  EXPECT_EQ(log, "aa");
  EXPECT_FALSE(manager->fireEvents());

  // Neither events that have become invalid nor those of a source that is gone arrive.
  ringOnWorker(bell);
  // Once updateForInvalidEvents has dropped the stale event, nothing is left and fireEvents
  // returns false. The next event isn't dropped beforehand, so fireEvents still finds it and
  // returns true, but calls no site.
  Rung::isStale = true;
  manager->updateForInvalidEvents();
  EXPECT_FALSE(manager->fireEvents());
  ringOnWorker(bell);
  EXPECT_TRUE(manager->fireEvents());
  Rung::isStale = false;
  {
    Bell shortLived;
    // The events of a source leave the queue when the source ends.
    ringOnWorker(shortLived);
  }
  EXPECT_FALSE(manager->fireEvents());
  EXPECT_EQ(log, "aa");
  bell.unsubscribe(&a, nullptr);
}

TEST(Events, SitesComeAndGoWhileOthersFire) {
  Bell bell;
  struct Immediate : Rung {
    // Without this the events would wait for the UI thread, and the ringers would never call a
    // site themselves.
    Immediate() { immediateFiringOnNonUIThread(true); }
  };
  std::atomic<bool> isOver{false};
  std::atomic<int> calls{0};
  std::vector<std::thread> ringers;
  for (int i = 0; i < 3; ++i)
    ringers.emplace_back([&] {
      Immediate event;
      while (!isOver) bell.ring(&event);
    });
  // The loop goes on past 300 rounds until at least one call has come through, or the test would
  // prove nothing.
  for (int i = 0; i < 300 || calls == 0; ++i) {
    std::string log;
    auto site = std::make_unique<Hearer>("", log);
    auto alive = std::make_unique<std::atomic<int>>(1);
    std::atomic<int> callsInside{0};
    site->onRing = [&] {
      ++callsInside;
      // The first round holds a call open while this thread unsubscribes, so waitForCalls really
      // has something to wait for.
      if (i == 0) std::this_thread::sleep_for(std::chrono::milliseconds(20));
      calls += *alive;
      --callsInside;
    };
    bell.subscribe(site.get(), nullptr);
    while (i == 0 && callsInside == 0) std::this_thread::yield();
    // Giving way in every eighth round varies how the threads interleave.
    if (i % 8 == 0) std::this_thread::yield();
    bell.unsubscribe(site.get(), nullptr);
    // Unsubscribing keeps new calls out, but one may still be inside the site. The wait must stand
    // between unsubscribing and destroying the site.
    bell.waitForCalls(site.get());
    EXPECT_EQ(callsInside, 0);
    alive.reset();  // a late call would read the object that ends here
    site.reset();
  }
  isOver = true;
  for (std::thread& ringer : ringers) ringer.join();
}

TEST(Tasks, RunInOrderUnlessDisabled) {
  Tasks tasks;
  std::string log;
  auto add = [&](const char* name, std::function<void()> body = nullptr) {
    tasks.add(LambdaTask::make(name, [=, &log] {
      log += name;
      if (body) body();
      return true;
    }));
  };
  // A task added by a running task waits for the next executeAll, so d is missing from "abc".
  add("a", [&] { add("d"); });
  // The exception ends this task alone: c still runs, and executeAll still returns true.
  add("b", [] { throw std::runtime_error("on purpose"); });
  add("c");
  {
    // Disablers nest. The end of the inner one must not enable the tasks while the outer one
    // lives.
    GeneralTaskDisabler outer;
    { GeneralTaskDisabler inner; }
    EXPECT_FALSE(tasks.executeAll());
  }
  EXPECT_TRUE(tasks.executeAll());
  EXPECT_EQ(log, "abc");
  EXPECT_TRUE(tasks.executeAll());
  EXPECT_EQ(log, "abcd");

  struct Clumsy : Task {
    bool onExecute() override { return true; }
    void onPreDelete() override { throw std::runtime_error("on purpose"); }
  };
  // The list owns the task and deletes it after running it. An exception from the delete hook must
  // not leave executeAll.
  tasks.add(new Clumsy);
  EXPECT_TRUE(tasks.executeAll());
  add("never run");  // this task is destroyed with the list
}

TEST(IIdleHandler, TicksOnTheUIThreadOnly) {
  struct Counter : IIdleHandler {
    void onTick() override { ++ticks; }
    int ticks = 0;
  } counter;
  // The former handler is kept and put back, since there is one for the whole process. Of the
  // three ticks one counts: the second comes from another thread, the third goes to the former
  // handler.
  IIdleHandler* const former = IIdleHandler::install(&counter);
  IIdleHandler::tick();
  std::thread([] { IIdleHandler::tick(); }).join();
  EXPECT_EQ(IIdleHandler::install(former), &counter);
  IIdleHandler::tick();
  EXPECT_EQ(counter.ticks, 1);
}

TEST(FeatureFlags, EveryReadingOfATextAndEveryChange) {
  FlagsManager& flags = *FlagsManager::get();
  struct Site : FlagsManagerEventSite {
    void featureFlagsChanged(FeatureFlagsChangeEvent* event) override {
      // Reading the flag here shows that the new value is in place before the event arrives. An
      // empty text reads as absent, so the default "none" appears.
      changes += event->flagName() + "=" + FlagsManager::get()->featureText(event->flagName(), "none") + " ";
    }
    std::string changes;
  } site;
  FlagsManagerEventSource::get()->subscribe(&site);

  const std::string flag = "test-flag";
  // The defaults are true and 9. The text "12s" is no number, so it gives 9 and not 12, and a
  // number other than zero such as 12 counts as on.
  for (const auto& [text, isOn, number] :
       {std::tuple("true", true, 9u), std::tuple("false", false, 9u), std::tuple("True", true, 9u),
        std::tuple("12", true, 12u), std::tuple("12s", true, 9u), std::tuple("", true, 9u)}) {
    flags.setFeatureText(flag, text);
    EXPECT_EQ(flags.isFeatureEnabled(flag, true, /*defaultValue*/ true), isOn) << text;
    EXPECT_EQ(flags.featureNumber(flag, 9), number) << text;
  }
  flags.resetFeatureValue(flag);  // no change, since the value was empty already
  EXPECT_TRUE(Utility::openAtTimeEnabled());
  flags.setFeatureValue("openAtTimeEnabled", false);
  EXPECT_FALSE(Utility::openAtTimeEnabled());
  // This flag has a value of its own to fall back on, so the site reads "true" after the reset and
  // not "none".
  flags.resetFeatureValue("openAtTimeEnabled");
  FlagsManagerEventSource::get()->unsubscribe(&site);
  EXPECT_EQ(site.changes,
            "test-flag=true test-flag=false test-flag=True test-flag=12 test-flag=12s test-flag=none "
            "openAtTimeEnabled=false openAtTimeEnabled=true ");
}
}
