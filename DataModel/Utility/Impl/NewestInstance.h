#pragma once
#include <atomic>

namespace Qv {
// Knows the newest object that the application has made of an interface. The interface's constructor and destructor
// report here. Only the interface's own source file uses this class, so that the process has a single state.
template <class Interface>
class NewestInstance {
public:
  static void made(Interface* instance) {
    if (!s_makingBuiltIn) s_newest = instance;
  }
  static void ended(Interface* instance) { s_newest.compare_exchange_strong(instance, nullptr); }

  // When the application has made no object, this returns a plain object of the interface.
  static Interface* get() {
    if (Interface* const newest = s_newest) return newest;
    static Interface* const builtIn = makeBuiltIn();
    return builtIn;
  }

private:
  // Makes the built-in object. Another thread may be making one of the application's at the same time, and that must
  // not be displaced.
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
