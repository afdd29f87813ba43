/*
 * Bytes are appended to a buffer that keeps its size after clear(), so later records can use the
 * same memory.
 */
#pragma once
// A write stream that collects the bytes of a record in memory.
#include "Platform/Streams/GrowingStream.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace Qv {
class RecordStream final : public GrowingStream<RecordStream> {
public:
  void clear() { m_size = 0; }
  const char* bytes() const { return m_bytes.data(); }
  unsigned int length() const { return static_cast<unsigned int>(m_size); }
  unsigned long long position() const override { return m_size; }

private:
  friend GrowingStream;
  bool writeBytes(const void* from, std::size_t count) {
    // With 500 of 512 bytes used, 100 more double the buffer to 1024, while 2000 more make it
    // 2500. Growing invalidates pointers from bytes().
    if (m_size + count > m_bytes.size()) m_bytes.resize(std::max(m_size + count, 2 * m_bytes.size()));
    if (count) std::memcpy(m_bytes.data() + m_size, from, count);
    m_size += count;
    return true;
  }

  std::vector<char> m_bytes = std::vector<char>(512);
  std::size_t m_size = 0;
};
}
