#include "Platform/Base/UniqueString.h"

#include <functional>
#include <memory>
#include <mutex>

namespace Qv {
// A hash table that only grows. Look-ups take no lock; new texts are entered under a lock. A table that has become too
// small is not freed, since other threads may still look into it. When they miss a text there, they look for it again
// under the lock.
class UniqueStringTable {
public:
  UniqueStringTable() : m_slots(new Slots(1 << 13)) {}

  UniqueString* find(const std::string& text, bool create) {
    const std::size_t hash = std::hash<std::string>()(text);
    std::size_t place;
    if (UniqueString* found = m_slots.load(std::memory_order_acquire)->find(text, hash, place)) return found;
    return create ? add(text, hash) : nullptr;
  }

private:
  using Slot = std::atomic<UniqueString*>;
  struct Slots {
    const std::size_t mask;
    const std::unique_ptr<Slot[]> slots;
    const Slots* const outgrown;  // the smaller table that this one replaces
    explicit Slots(std::size_t size, const Slots* before = nullptr)
        : mask(size - 1), slots(new Slot[size]()), outgrown(before) {}

    // Null when the table doesn't have the text. `place` is then the free place for it.
    UniqueString* find(const std::string& text, std::size_t hash, std::size_t& place) const {
      for (place = hash & mask;; place = (place + 1) & mask) {
        UniqueString* held = slots[place].load(std::memory_order_acquire);
        if (!held || (held->m_hash == hash && held->m_name == text)) return held;
      }
    }
  };

  UniqueString* add(const std::string& text, std::size_t hash) {
    const std::lock_guard lock(m_mutex);
    const Slots* slots = m_slots;
    std::size_t place;
    if (UniqueString* found = slots->find(text, hash, place)) return found;
    if (2 * ++m_count > slots->mask) {
      slots = grow(*slots);
      slots->find(text, hash, place);
    }
    auto* made = new UniqueString(text, hash);
    slots->slots[place].store(made, std::memory_order_release);
    return made;
  }

  const Slots* grow(const Slots& old) {
    auto* larger = new Slots(4 * (old.mask + 1), &old);
    for (std::size_t i = 0, place; i <= old.mask; ++i) {
      UniqueString* held = old.slots[i];
      if (!held) continue;
      larger->find(held->m_name, held->m_hash, place);
      larger->slots[place] = held;
    }
    m_slots.store(larger, std::memory_order_release);
    return larger;
  }

  std::atomic<const Slots*> m_slots;
  std::mutex m_mutex;
  std::size_t m_count = 0;
};

UniqueString* UniqueString::find(const std::string& text, bool create) {
  // Never destroyed, since strings are still asked for while the process ends.
  static UniqueStringTable& table = *new UniqueStringTable;
  return table.find(text, create);
}
}
