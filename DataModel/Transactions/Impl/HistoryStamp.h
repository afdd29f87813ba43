#pragma once
// A number that changes whenever any document's history does. An answer that depends on many histories can be kept as
// long as the number stays the same. That matters for menus, which ask at each update whether a step can be undone:
// hundreds of documents may share it.
#include <atomic>
#include <cstdint>
#include <type_traits>
#include <utility>

namespace Qv {
class HistoryStamp {
public:
  static std::uint64_t now() { return s_now.load(std::memory_order_acquire); }
  static void change() { s_now.fetch_add(1, std::memory_order_acq_rel); }

private:
  static inline constinit std::atomic<std::uint64_t> s_now = 1;
};

// A value on which such answers depend. Each assignment changes the number.
template <class T>
class Historic {
public:
  Historic(T value) : m_value(value) {}
  Historic& operator=(T value) {
    m_value = value;
    HistoryStamp::change();
    return *this;
  }
  operator T() const { return m_value; }
  T operator->() const requires std::is_pointer_v<T> { return m_value; }

private:
  T m_value;
};
}
