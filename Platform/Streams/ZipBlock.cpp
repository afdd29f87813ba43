#include "Platform/Streams/ZipBlock.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <new>
#include <sys/mman.h>

namespace Qv {
namespace {
// Large blocks are mapped in huge pages: values are written twice as fast, and growing moves no bytes.
constexpr std::size_t hugePage = 2 << 20, mappedFrom = hugePage;

// Aligns the memory, since the system would otherwise split the huge pages. Null when there is none.
unsigned char* map(std::size_t size) {
  void* range = ::mmap(nullptr, size + hugePage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (range == MAP_FAILED) return nullptr;
  auto* start = static_cast<unsigned char*>(range);
  const std::size_t before = -reinterpret_cast<std::uintptr_t>(start) % hugePage;
  if (before) ::munmap(start, before);
  ::munmap(start + before + size, hugePage - before);
  ::madvise(start + before, size, MADV_HUGEPAGE);
  return start + before;
}
}

ZipBlock::~ZipBlock() {
  if (m_mapped) {
    ::munmap(m_bytes, m_capacity);
  } else {
    std::free(m_bytes);
  }
}

void ZipBlock::grow(std::size_t capacity) {
  if (capacity > PTRDIFF_MAX - 2 * hugePage) throw std::bad_alloc();
  if (capacity >= mappedFrom) return growMapped((capacity + hugePage - 1) / hugePage * hugePage);
  void* bytes = std::realloc(m_bytes, std::max<std::size_t>(capacity, 1));
  if (!bytes) throw std::bad_alloc();
  m_bytes = static_cast<unsigned char*>(bytes);
  m_capacity = capacity;
}

void ZipBlock::growMapped(std::size_t capacity) {
  unsigned char* bytes = map(capacity);
  if (!bytes) throw std::bad_alloc();
  if (m_mapped) {
    if (::mremap(m_bytes, m_capacity, capacity, MREMAP_MAYMOVE | MREMAP_FIXED, bytes) == MAP_FAILED)
      throw std::bad_alloc();
  } else if (m_bytes) {
    std::memcpy(bytes, m_bytes, m_capacity);
    std::free(m_bytes);
  }
  m_bytes = bytes;
  m_capacity = capacity;
  m_mapped = true;
}
}
