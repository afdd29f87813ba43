#pragma once
// The memory of a part. It is one piece that grows, so that a value can be appended without a call. The bytes aren't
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
  // Moves the bytes into more memory. Throws when there is none; nothing has changed then.
  void grow(std::size_t capacity);

private:
  void growMapped(std::size_t capacity);

  unsigned char* m_bytes = nullptr;
  std::size_t m_capacity = 0;
  bool m_mapped = false;
};
}
