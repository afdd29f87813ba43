#include "Platform/Objects/ScalableAllocated.h"

#include <cstdlib>
#include <sys/mman.h>
#include <tbb/scalable_allocator.h>

namespace Qv {
// The sanitizers watch only the usual heap, so their builds use that.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
void* ScalableAllocated::operator new(std::size_t size) { return ::operator new(size); }
void ScalableAllocated::operator delete(void* object) { ::operator delete(object); }
#else
// The objects have a pool of their own in huge pages. The system would take longer to hand out small pages than most
// objects take to be made.
namespace {
constexpr std::size_t hugePage = 2 << 20;

void* takePages(std::intptr_t, std::size_t& size) {
  size = (size + hugePage - 1) & ~(hugePage - 1);
  void* const memory = std::aligned_alloc(hugePage, size);
  if (memory) ::madvise(memory, size, MADV_HUGEPAGE);
  return memory;
}

int returnPages(std::intptr_t, void* memory, std::size_t) {
  std::free(memory);
  return 0;
}

rml::MemoryPool* pool() {
  static rml::MemoryPool* const pool = [] {
    rml::MemoryPool* made = nullptr;
    const rml::MemPoolPolicy policy(takePages, returnPages, hugePage);
    if (rml::pool_create_v1(/*pool_id*/ 0, &policy, &made) != rml::POOL_OK) throw std::bad_alloc();
    return made;
  }();
  return pool;
}
}

void* ScalableAllocated::operator new(std::size_t size) {
  if (void* const object = rml::pool_malloc(pool(), size)) return object;
  throw std::bad_alloc();
}
void ScalableAllocated::operator delete(void* object) { rml::pool_free(pool(), object); }
#endif

void* ScalableAllocated::operator new(std::size_t size, std::align_val_t alignment) {
  return ::operator new(size, alignment);
}
void ScalableAllocated::operator delete(void* object, std::align_val_t alignment) {
  ::operator delete(object, alignment);
}
}
