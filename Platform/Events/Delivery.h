#pragma once
// How receivers of events are called. They may throw, and they may try to close the object that the event is about.
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/ThreadLocal.h"

#include <utility>

namespace Qv {
class Event;

// While an Irrevocable lives, its thread does something that no receiver can refuse, such as an undo or a close. An
// exception of a receiver then becomes an alert, and the next receiver is called. Operations that a receiver starts
// itself can be refused as usual.
class Irrevocable {
public:
  explicit Irrevocable(bool isIrrevocable = true);
  ~Irrevocable();
  Irrevocable(const Irrevocable&) = delete;
  Irrevocable& operator=(const Irrevocable&) = delete;

private:
  const bool m_bBefore;
};

// The scope in which this thread tells receivers of one event.
class Delivery {
public:
  explicit Delivery(const Event* event) : Delivery(event, Hook()) { s_thread.isIrrevocable = false; }
  // Makes a scope around a hook of the subject itself, which goes on to tell the receivers. An Irrevocable outside of
  // such a scope also holds inside it.
  struct Hook {};
  Delivery(const Event* event, Hook)
      : m_pEvent(event), m_pOuter(std::exchange(s_thread.innermost, this)), m_bIrrevocable(s_thread.isIrrevocable) {}
  ~Delivery() { s_thread = {m_pOuter, m_bIrrevocable}; }
  Delivery(const Delivery&) = delete;
  Delivery& operator=(const Delivery&) = delete;

  // Calls one receiver.
  template <class Call>
  void tell(Call call) const {
    if (m_bIrrevocable)
      catchAndAlert(call);
    else
      call();
  }
  // Whether this thread is inside a receiver of an event about the object. Such an object must not be closed, since the
  // other receivers and the code that fired the event still use it.
  static bool concerns(const void* object);

  // While a StandIn lives, its thread counts as inside the deliveries of another thread, which waits meanwhile.
  class StandIn {
  public:
    explicit StandIn(const Delivery* innermostOfOtherThread);
    ~StandIn();
    StandIn(const StandIn&) = delete;
    StandIn& operator=(const StandIn&) = delete;

  private:
    const Delivery* const m_pOwn;
  };
  static const Delivery* innermost();  // the innermost delivery of this thread, or null

private:
  friend class Irrevocable;
  struct OfThread {
    const Delivery* innermost = nullptr;
    bool isIrrevocable = false;
  };
  static QV_HOT_THREAD_LOCAL OfThread s_thread;

  const Event* const m_pEvent;
  const Delivery* const m_pOuter;
  const bool m_bIrrevocable;
};
}
