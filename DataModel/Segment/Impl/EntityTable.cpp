/*
 * Keeps pointers to entities in pages of 256, reached through directories that double in size, and
 * keeps very high ids in a map with its own lock. Directories and pages are created when first
 * needed and published with release stores, so readers need no lock. An emptied page goes to the
 * spare pages and is not freed before the table is destroyed, since a reader may still hold it.
 * While the table is shared, the total isn't kept, and endSharing counts it again.
 */
#include "DataModel/Segment/Impl/EntityTable.h"

#include <cstdlib>
#include <new>

namespace Qv {
namespace {
// Subtracts one. Only the holder of the segment's lock may call this, so it needs no atomic subtraction, which would
// take longer than all the rest.
unsigned int subtractOne(std::atomic<unsigned int>& count) {
  const unsigned int left = count.load(std::memory_order_relaxed) - 1;
  count.store(left, std::memory_order_relaxed);
  return left;
}
}

EntityTable::~EntityTable() {
  for (std::size_t directory = 0; directory < directories; ++directory) {
    Slot* const slots = m_directories[directory].load(std::memory_order_relaxed);
    if (!slots) continue;
    // Only the pages are deleted here, not the entities. The slots come from calloc, so they go
    // back through free.
    for (std::size_t slot = 0; slot < (1ull << directory); ++slot) delete slots[slot].load(std::memory_order_relaxed);
    std::free(static_cast<void*>(slots));
  }
}

EntityTable::Slot& EntityTable::slotToChange(uint64 pageIndex) {
  // Page 5, for example, lies in directory 2, slot 2, since 5 + 1 = 6 = 4 + 2.
  const auto [directory, slot] = place(pageIndex);
  Slot* slots = m_directories[directory].load(std::memory_order_relaxed);
  if (!slots) {
    // Calloc doesn't touch the memory of large directories, and the system gives memory only to parts that are used.
    static_assert(Slot::is_always_lock_free && sizeof(Slot) == sizeof(Page*));
    slots = static_cast<Slot*>(std::calloc(1ull << directory, sizeof(Slot)));
    if (!slots) throw std::bad_alloc();
    m_directories[directory].store(slots, std::memory_order_release);
  }
  return slots[slot];
}

bool EntityTable::enter(Entity* entity) {
  const uint64 id = entity->id();
  if (id >= firstFarId) {
    const tbb::spin_rw_mutex::scoped_lock lock(m_farMutex, true);
    if (!m_farEntities.emplace(id, entity).second) return false;
  } else {
    Slot& slot = slotToChange(id / pageSize);
    Page* page = slot.load(std::memory_order_relaxed);
    if (!page) {
      if (m_sparePages.empty()) m_sparePages.push_back(std::make_unique<Page>());
      page = m_sparePages.back().release();
      m_sparePages.pop_back();
      // The number is set before the page is published, because find() compares it with the page
      // it looked for.
      page->number.store(id / pageSize, std::memory_order_relaxed);
      slot.store(page, std::memory_order_release);
    }
    Entity* none = nullptr;
    // Several threads may enter entities at once while the table is shared. The exchange lets one
    // of them win a place and leaves an entity that is already there untouched.
    if (!page->entities[id % pageSize].compare_exchange_strong(none, entity, std::memory_order_release)) return false;
    page->used.fetch_add(1, std::memory_order_relaxed);
  }
  if (!m_bShared) m_size.fetch_add(1, std::memory_order_relaxed);
  return true;
}

bool EntityTable::remove(Entity* entity) {
  const uint64 id = entity->id();
  if (id >= firstFarId) {
    // findFar has released its read lock when it returns. Holding it while asking for the write
    // lock below would block forever.
    if (findFar(id) != entity) return false;
    const tbb::spin_rw_mutex::scoped_lock lock(m_farMutex, true);
    m_farEntities.erase(id);
  } else {
    Slot& slot = slotToChange(id / pageSize);
    Page* const page = slot.load(std::memory_order_relaxed);
    if (!page || page->entities[id % pageSize].load(std::memory_order_relaxed) != entity) return false;
    page->entities[id % pageSize].store(nullptr, std::memory_order_release);
    if (m_bShared) {
      page->used.fetch_sub(1, std::memory_order_relaxed);
    } else if (subtractOne(page->used) == 0) {
      slot.store(nullptr, std::memory_order_release);
      m_sparePages.emplace_back(page);
    }
  }
  if (!m_bShared) subtractOne(m_size);
  return true;
}

void EntityTable::share() { m_bShared = true; }

void EntityTable::endSharing() {
  m_bShared = false;
  auto size = static_cast<unsigned int>(m_farEntities.size());
  forEachPage([&](const Page& page) { size += page.used.load(std::memory_order_relaxed); });
  m_size = size;
}

Entity* EntityTable::findFar(uint64 id) const {
  const tbb::spin_rw_mutex::scoped_lock lock(m_farMutex, false);
  const auto found = m_farEntities.find(id);
  return found == m_farEntities.end() ? nullptr : found->second;
}
}
