#pragma once
// What holds while receivers are called: they may throw, and they may try to close what they are being told of.
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/ThreadLocal.h"

#include <utility>

namespace Qv {
class Event;

// While one lives, this thread does something that no receiver can refuse, such as an undo or a close. What a receiver
// throws then becomes an alert, and the next receiver is called. The receivers' own doings are not affected.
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
  // The same around a hook of the subject itself, which goes on to tell the receivers. What they throw becomes an alert
  // if it would have been one before the hook.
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
  // Whether this thread is inside a receiver of an event about the object. The object must not be closed then: the
  // other receivers and the code that fired the event go on with it.
  static bool concerns(const void* object);

  // While one lives, this thread counts as inside the deliveries of another thread, which stands still meanwhile.
  class StandIn {
  public:
    explicit StandIn(const Delivery* innermostOfOtherThread);
    ~StandIn();
    StandIn(const StandIn&) = delete;
    StandIn& operator=(const StandIn&) = delete;

  private:
    const Delivery* const m_pOwn;
  };
  static const Delivery* innermost();  // of this thread; null outside of any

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
