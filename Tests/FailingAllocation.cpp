#include "Tests/FailingAllocation.h"

#include <cstdlib>
#include <new>

namespace {
constinit thread_local int allocationsLeft = 0;
}

FailingAllocation::FailingAllocation(int number) { allocationsLeft = number; }
FailingAllocation::~FailingAllocation() { allocationsLeft = 0; }
bool FailingAllocation::hasFailed() const { return allocationsLeft == 0; }

#if !defined(__SANITIZE_THREAD__) && !defined(__SANITIZE_ADDRESS__)
void* operator new(std::size_t size) {
  if (allocationsLeft > 0 && --allocationsLeft == 0) throw std::bad_alloc();
  if (void* const memory = std::malloc(size)) return memory;
  throw std::bad_alloc();
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
#endif
