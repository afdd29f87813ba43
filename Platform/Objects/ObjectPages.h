#pragma once
// Memory for great numbers of small objects of one class, such as the records of a history. Objects that are made one
// after the other lie side by side in huge pages. That takes a fraction of the time that the heap takes.
#include <cstddef>
#include <tbb/spin_mutex.h>

namespace Qv {
// The operators new and delete of a class call this, on any thread. Free places are used again, and a page without
// objects is returned to the system.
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
  Page* m_pages = nullptr;  // the pages with free places
  tbb::spin_mutex m_mutex;
};
}
