#include "DataModel/Segment/Impl/EntityTable.h"

#include <cstdlib>
#include <new>

namespace Qv {
EntityTable::~EntityTable() {
  for (std::size_t directory = 0; directory < directories; ++directory) {
    Slot* const pSlots = m_directories[directory].load(std::memory_order_relaxed);
    for (std::size_t slot = 0; pSlots && slot < (1ull << directory); ++slot)
      delete pSlots[slot].load(std::memory_order_relaxed);
    std::free(static_cast<void*>(pSlots));
  }
}

EntityTable::Slot& EntityTable::slotToChange(uint64 pageIndex) {
  const auto [directory, slot] = place(pageIndex);
  Slot* pSlots = m_directories[directory].load(std::memory_order_relaxed);
  if (!pSlots) {
    // calloc leaves large directories untouched: the system gives memory only to the parts that are used.
    static_assert(Slot::is_always_lock_free && sizeof(Slot) == sizeof(Page*));
    pSlots = static_cast<Slot*>(std::calloc(1ull << directory, sizeof(Slot)));
    if (!pSlots) throw std::bad_alloc();
    m_directories[directory].store(pSlots, std::memory_order_release);
  }
  return pSlots[slot];
}

bool EntityTable::enter(Entity* pEntity) {
  const uint64 id = pEntity->id();
  if (id >= firstFarId) {
    const tbb::spin_rw_mutex::scoped_lock lock(m_farMutex, true);
    if (!m_farEntities.emplace(id, pEntity).second) return false;
  } else {
    Slot& slot = slotToChange(id / pageSize);
    Page* pPage = slot.load(std::memory_order_relaxed);
    if (!pPage) {
      if (m_sparePages.empty()) m_sparePages.push_back(std::make_unique<Page>());
      pPage = m_sparePages.back().release();
      m_sparePages.pop_back();
      slot.store(pPage, std::memory_order_release);
    }
    Entity* pNone = nullptr;
    if (!pPage->entities[id % pageSize].compare_exchange_strong(pNone, pEntity, std::memory_order_release))
      return false;
    pPage->used.fetch_add(1, std::memory_order_relaxed);
  }
  if (!m_bShared) m_size.fetch_add(1, std::memory_order_relaxed);
  return true;
}

bool EntityTable::remove(Entity* pEntity) {
  const uint64 id = pEntity->id();
  if (find(id) != pEntity) return false;
  if (id >= firstFarId) {
    const tbb::spin_rw_mutex::scoped_lock lock(m_farMutex, true);
    m_farEntities.erase(id);
  } else {
    Slot& slot = slotToChange(id / pageSize);
    Page* const pPage = slot.load(std::memory_order_relaxed);
    pPage->entities[id % pageSize].store(nullptr, std::memory_order_release);
    if (pPage->used.fetch_sub(1, std::memory_order_relaxed) == 1 && !m_bShared) {
      slot.store(nullptr, std::memory_order_release);
      m_sparePages.emplace_back(pPage);
    }
  }
  if (!m_bShared) m_size.fetch_sub(1, std::memory_order_relaxed);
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
