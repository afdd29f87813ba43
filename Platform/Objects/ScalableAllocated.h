#pragma once
// The base of classes whose objects are made by many threads at once and ended by another thread. The usual heap is
// slow at that.
// The price is memory. The place of an object that another thread has ended stays with the thread that made the object,
// and serves only for new objects of that thread. Each load is divided among the workers in another way. So after many
// loads, closed documents leave behind several times the memory that the entities of the largest document took: up to
// 250 MB for 400,000 small ones.
#include <cstddef>
#include <new>

namespace Qv {
class ScalableAllocated {
public:
  static void* operator new(std::size_t size);
  static void* operator new(std::size_t size, std::align_val_t alignment);
  static void operator delete(void* object);
  static void operator delete(void* object, std::align_val_t alignment);
};
}
