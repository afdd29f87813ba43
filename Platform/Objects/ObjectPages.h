#pragma once
// Memory for great numbers of small objects of one class, such as the records of a history. Neighbours in time lie side
// by side in huge pages, which costs a fraction of what the heap takes.
#include <cstddef>
#include <tbb/spin_mutex.h>

namespace Qv {
// For the operators new and delete of the class, on any thread. Freed places are used again; an empty page is returned.
class ObjectPages {
public:
  explicit ObjectPages(std::size_t objectSize) : m_objectSize(objectSize) {}
  void* take();
  void give(void* object) noexcept;

private:
  struct Page;
  Page* addPage();
  void link(Page* page) noexcept;
  void unlink(Page* page) noexcept;

  const std::size_t m_objectSize;
  Page* m_pages = nullptr;  // those with room
  tbb::spin_mutex m_mutex;
};
}
