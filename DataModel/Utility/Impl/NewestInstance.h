#pragma once
#include <atomic>

namespace Qv {
// Keeps the object of an interface that the application made last. The interface's constructor and destructor report
// here. Only the interface's own source file uses it, so that the process has one state.
template <class Interface>
class NewestInstance {
public:
  static void made(Interface* instance) {
    if (!s_makingBuiltIn) s_newest = instance;
  }
  static void ended(Interface* instance) { s_newest.compare_exchange_strong(instance, nullptr); }

  // Without an object of the application it is a plain object of the interface.
  static Interface* get() {
    if (Interface* const newest = s_newest) return newest;
    static Interface* const builtIn = makeBuiltIn();
    return builtIn;
  }

private:
  // The built-in object must not displace one that another thread is making at the same time.
  static Interface* makeBuiltIn() {
    s_makingBuiltIn = true;
    Interface* const builtIn = new Interface;
    s_makingBuiltIn = false;
    return builtIn;
  }

  static inline constinit std::atomic<Interface*> s_newest = nullptr;
  static inline constinit thread_local bool s_makingBuiltIn = false;
};
}
