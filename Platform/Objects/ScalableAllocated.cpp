#include "Platform/Objects/ScalableAllocated.h"

#include <tbb/scalable_allocator.h>

namespace Qv {
// The sanitizers watch only the usual heap.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
void* ScalableAllocated::operator new(std::size_t size) { return ::operator new(size); }
void ScalableAllocated::operator delete(void* object) { ::operator delete(object); }
#else
void* ScalableAllocated::operator new(std::size_t size) {
  if (void* const object = scalable_malloc(size)) return object;
  throw std::bad_alloc();
}
void ScalableAllocated::operator delete(void* object) { scalable_free(object); }
#endif

void* ScalableAllocated::operator new(std::size_t size, std::align_val_t alignment) {
  return ::operator new(size, alignment);
}
void ScalableAllocated::operator delete(void* object, std::align_val_t alignment) {
  ::operator delete(object, alignment);
}
}
