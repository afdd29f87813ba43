#pragma once
// The entities of a segment by id.
#include "DataModel/entity/Entity.h"

#include <array>
#include <atomic>
#include <bit>
#include <cstddef>
#include <map>
#include <memory>
#include <tbb/spin_rw_mutex.h>
#include <utility>
#include <vector>

namespace Qv {
// Finds the entities of a segment by id. Ids are numbers without large gaps, so each id is a place in pages of
// pointers. Any thread may read these without a lock. The table never looks at the entities themselves, since their own
// thread may be deleting them. Changes need the segment's lock, except while several threads read a stream (see share).
// Entities with ids far beyond those that the segment itself gives away lie in a map.
class EntityTable {
public:
  EntityTable() = default;
  ~EntityTable();
  EntityTable(const EntityTable&) = delete;
  EntityTable& operator=(const EntityTable&) = delete;

  Entity* find(uint64 id) const {
    if (id >= firstFarId) return findFar(id);
    const Page* const found = page(id / pageSize);
    Entity* const entity = found ? found->entities[id % pageSize].load(std::memory_order_acquire) : nullptr;
    // A page that was emptied is used again for other ids, and this reader may still hold it. So the page's number is
    // checked.
    return entity && found->number.load(std::memory_order_relaxed) == id / pageSize ? entity : nullptr;
  }
  unsigned int size() const { return m_size.load(std::memory_order_relaxed); }

  bool enter(Entity* entity);  // returns false when the id is taken
  // Between these two calls, several threads enter entities. They need no lock once the page of the id is there.
  void share();
  void endSharing();
  bool isShared(uint64 id) const { return m_bShared && id < firstFarId && page(id / pageSize); }
  bool remove(Entity* entity);  // returns false when the table doesn't have the entity
  template <class Function>
  void forEach(Function&& function) const;  // by ascending id

private:
  static constexpr std::size_t pageSize = 256;
  static constexpr std::size_t directories = 22;
  static constexpr uint64 firstFarId = ((1ull << directories) - 1) * pageSize;
  struct Page {
    std::atomic<uint64> number = 0;
    std::atomic<unsigned int> used = 0;
    std::array<std::atomic<Entity*>, pageSize> entities{};
  };
  using Slot = std::atomic<Page*>;

  // Directory n has 2^n slots. So the first pages are found at once, and no page ever has to move.
  static std::pair<std::size_t, std::size_t> place(uint64 pageIndex) {
    const std::size_t directory = std::bit_width(pageIndex + 1) - 1;
    return {directory, pageIndex + 1 - (1ull << directory)};
  }
  const Page* page(uint64 pageIndex) const {
    const auto [directory, slot] = place(pageIndex);
    const Slot* const slots = m_directories[directory].load(std::memory_order_acquire);
    return slots ? slots[slot].load(std::memory_order_acquire) : nullptr;
  }
  Slot& slotToChange(uint64 pageIndex);
  template <class Function>
  void forEachPage(Function&& function) const;
  Entity* findFar(uint64 id) const;

  std::array<std::atomic<Slot*>, directories> m_directories{};
  std::vector<std::unique_ptr<Page>> m_sparePages;
  std::map<uint64, Entity*> m_farEntities;
  mutable tbb::spin_rw_mutex m_farMutex;
  std::atomic<unsigned int> m_size = 0;  // not up to date while the table is shared
  std::atomic<bool> m_bShared = false;
};

template <class Function>
void EntityTable::forEachPage(Function&& function) const {
  for (std::size_t directory = 0; directory < directories; ++directory) {
    const Slot* const slots = m_directories[directory].load(std::memory_order_acquire);
    for (std::size_t slot = 0; slots && slot < (1ull << directory); ++slot)
      if (const Page* const page = slots[slot].load(std::memory_order_acquire)) function(*page);
  }
}

template <class Function>
void EntityTable::forEach(Function&& function) const {
  forEachPage([&](const Page& page) {
    for (const auto& entity : page.entities)
      if (Entity* const current = entity.load(std::memory_order_acquire)) function(current);
  });
  for (const auto& [id, current] : m_farEntities) function(current);
}
}
