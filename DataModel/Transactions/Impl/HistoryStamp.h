#pragma once
// A number that changes with every history. As long as it is the same, an answer that depends on many histories can be
// kept. Whether a step can be undone is asked at each update of a menu, and hundreds of documents may share it.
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

// A value that such an answer depends on.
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
