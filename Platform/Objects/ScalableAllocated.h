#pragma once
// The base of classes whose objects many threads make at once and another thread ends. The usual heap is slow at that.
// The price is memory: when another thread ends an object, its place stays with the thread that made it, for the next
// objects there, until the process ends. The workers divide each load differently, so after many loads closed documents
// leave several times the memory of the largest one's entities behind: up to 250 MB for 400,000 small ones.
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
