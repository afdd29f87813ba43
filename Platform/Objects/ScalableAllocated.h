#pragma once
// The base of classes whose objects many threads make at once and another thread ends. The usual heap is slow at that.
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
