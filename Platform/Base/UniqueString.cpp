#include "Platform/Base/UniqueString.h"

#include <functional>
#include <memory>
#include <mutex>

namespace Qv {
// An open hash table that only grows. Look-ups take no lock; new texts are entered under one. A table that became too
// small stays, since look-ups may still be in it; what they miss there is looked for again under the lock.
class UniqueStringTable {
public:
  UniqueStringTable() : m_slots(new Slots(1 << 13)) {}

  UniqueString* find(const std::string& text, bool create) {
    const std::size_t hash = std::hash<std::string>()(text);
    Slot& slot = m_slots.load(std::memory_order_acquire)->slot(text, hash);
    if (UniqueString* found = slot.load(std::memory_order_acquire)) return found;
    return create ? add(text, hash) : nullptr;
  }

private:
  using Slot = std::atomic<UniqueString*>;
  struct Slots {
    const std::size_t mask;
    const std::unique_ptr<Slot[]> slots;
    explicit Slots(std::size_t size) : mask(size - 1), slots(new Slot[size]()) {}

    // The slot that holds the text, or the free one where it belongs.
    Slot& slot(const std::string& text, std::size_t hash) const {
      for (std::size_t i = hash;; ++i) {
        const UniqueString* held = slots[i & mask].load(std::memory_order_acquire);
        if (!held || (held->m_hash == hash && held->m_name == text)) return slots[i & mask];
      }
    }
  };

  UniqueString* add(const std::string& text, std::size_t hash) {
    const std::lock_guard lock(m_mutex);
    const Slots* slots = m_slots;
    if (UniqueString* found = slots->slot(text, hash)) return found;
    if (2 * ++m_count > slots->mask) slots = grow(*slots);
    auto* made = new UniqueString(text, hash);
    slots->slot(text, hash).store(made, std::memory_order_release);
    return made;
  }

  const Slots* grow(const Slots& old) {
    auto* larger = new Slots(4 * (old.mask + 1));
    for (std::size_t i = 0; i <= old.mask; ++i)
      if (UniqueString* held = old.slots[i]) larger->slot(held->m_name, held->m_hash) = held;
    m_slots.store(larger, std::memory_order_release);
    return larger;
  }

  std::atomic<const Slots*> m_slots;
  std::mutex m_mutex;
  std::size_t m_count = 0;
};

UniqueString* UniqueString::find(const std::string& text, bool create) {
  static UniqueStringTable& table = *new UniqueStringTable;  // never destroyed: asked while the process ends
  return table.find(text, create);
}
}
