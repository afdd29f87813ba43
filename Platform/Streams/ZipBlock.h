#pragma once
// Memory of a part: one piece that grows, so that appending a value is a copy and no call. The bytes are not
// initialised.
#include <cstddef>

namespace Qv {
class ZipBlock {
public:
  explicit ZipBlock(std::size_t capacity) { grow(capacity); }
  ZipBlock(const ZipBlock&) = delete;
  ZipBlock& operator=(const ZipBlock&) = delete;
  ~ZipBlock();

  unsigned char* bytes() const { return m_bytes; }
  std::size_t capacity() const { return m_capacity; }
  void grow(std::size_t capacity);  // moves the bytes; throws when there is no memory, and then nothing has changed

private:
  void growMapped(std::size_t capacity);

  unsigned char* m_bytes = nullptr;
  std::size_t m_capacity = 0;
  bool m_mapped = false;
};
}
