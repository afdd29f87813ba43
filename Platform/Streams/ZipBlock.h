#pragma once
// Memory of a part: one piece that grows, so that appending a value is a copy and no call.
#include <cstddef>
#include <cstdlib>
#include <new>

namespace Qv {
class ZipBlock {
public:
  explicit ZipBlock(std::size_t capacity) { grow(capacity); }
  ZipBlock(const ZipBlock&) = delete;
  ZipBlock& operator=(const ZipBlock&) = delete;
  ~ZipBlock() { std::free(m_bytes); }

  unsigned char* bytes() const { return m_bytes; }
  std::size_t capacity() const { return m_capacity; }

  // Moves the bytes. Throws when there is no memory; then nothing has changed.
  void grow(std::size_t capacity) {
    void* bytes = std::realloc(m_bytes, capacity ? capacity : 1);
    if (!bytes) throw std::bad_alloc();
    m_bytes = static_cast<unsigned char*>(bytes);
    m_capacity = capacity;
  }

private:
  unsigned char* m_bytes = nullptr;
  std::size_t m_capacity = 0;
};
}
