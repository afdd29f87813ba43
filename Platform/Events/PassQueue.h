#pragma once
// A queue that the UI thread works off in passes. A pass takes what was queued when it began, one item at a time.
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

namespace Qv {
template <class T>
class PassQueue {
public:
  void add(T item) {
    std::lock_guard lock(m_mutex);
    m_items.emplace_back(++m_last, std::move(item));
  }
  std::uint64_t last() const {  // the newest item so far
    std::lock_guard lock(m_mutex);
    return m_last;
  }
  std::optional<T> take(std::uint64_t last) {  // empty when no item with this number or a lower one is left
    std::lock_guard lock(m_mutex);
    if (m_items.empty() || m_items.front().first > last) return std::nullopt;
    std::optional<T> item(std::move(m_items.front().second));
    m_items.pop_front();
    return item;
  }
  std::vector<T> items() const {
    std::lock_guard lock(m_mutex);
    std::vector<T> items;
    for (const auto& [number, item] : m_items) items.push_back(item);
    return items;
  }
  template <class Condition>
  void dropIf(Condition condition) {
    std::vector<T> dropped;  // destroyed after the lock is released
    std::lock_guard lock(m_mutex);
    std::erase_if(m_items, [&](auto& entry) {
      if (!condition(entry.second)) return false;
      dropped.push_back(std::move(entry.second));
      return true;
    });
  }

private:
  mutable std::mutex m_mutex;
  std::deque<std::pair<std::uint64_t, T>> m_items;
  std::uint64_t m_last = 0;
};
}
