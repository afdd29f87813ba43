#include "Platform/Objects/ObjectPages.h"

#include <cstdint>
#include <cstdlib>
#include <new>
#include <sys/mman.h>

namespace Qv {
namespace {
constexpr std::size_t pageSize = 2 << 20;
}

struct ObjectPages::Page {
  Page* next = nullptr;
  Page* previous = nullptr;
  void* firstFree = nullptr;  // the first free place in the page; each free place holds the address of the next
  std::size_t used = 0;       // the number of objects in the page
  std::size_t opened = 0;     // places that were ever taken

  // Pages are aligned to their size.
  static Page* of(void* object) {
    return reinterpret_cast<Page*>(reinterpret_cast<std::uintptr_t>(object) & ~(pageSize - 1));
  }
  static std::size_t places(std::size_t objectSize) { return (pageSize - sizeof(Page)) / objectSize; }
  void* open(std::size_t objectSize) { return reinterpret_cast<char*>(this + 1) + opened++ * objectSize; }
};

ObjectPages::Page* ObjectPages::addPage() {
  void* const memory = std::aligned_alloc(pageSize, pageSize);
  if (!memory) throw std::bad_alloc();
  ::madvise(memory, pageSize, MADV_HUGEPAGE);
  Page* const page = new (memory) Page;
  link(page);
  return page;
}

void ObjectPages::link(Page* page) noexcept {
  page->previous = nullptr;
  page->next = m_pages;
  if (m_pages) m_pages->previous = page;
  m_pages = page;
}

void ObjectPages::unlink(Page* page) noexcept {
  (page->previous ? page->previous->next : m_pages) = page->next;
  if (page->next) page->next->previous = page->previous;
}

#ifdef __SANITIZE_ADDRESS__  // the sanitizer has to see each object
void* ObjectPages::take() { return ::operator new(m_objectSize); }
void ObjectPages::give(void* object) noexcept { ::operator delete(object); }
#else
void* ObjectPages::take() {
  const tbb::spin_mutex::scoped_lock lock(m_mutex);
  Page* const page = m_pages ? m_pages : addPage();
  void* const place = page->firstFree ? page->firstFree : page->open(m_objectSize);
  if (page->firstFree) page->firstFree = *static_cast<void**>(place);
  if (++page->used == Page::places(m_objectSize)) unlink(page);
  return place;
}

void ObjectPages::give(void* object) noexcept {
  Page* const page = Page::of(object);
  const tbb::spin_mutex::scoped_lock lock(m_mutex);
  if (page->used == Page::places(m_objectSize)) link(page);
  *static_cast<void**>(object) = page->firstFree;
  page->firstFree = object;
  if (--page->used != 0) return;
  unlink(page);
  std::free(page);
}
#endif
}
