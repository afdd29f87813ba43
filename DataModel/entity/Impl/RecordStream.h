#pragma once
// Bytes of a record that are kept, or put elsewhere in one piece.
#include "Platform/Streams/Streams.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace Qv {
class RecordStream final : public IBinaryWriteStream {
public:
  void clear() { m_size = 0; }
  const char* bytes() const { return m_bytes.data(); }
  unsigned int length() const { return static_cast<unsigned int>(m_size); }

  using IBinaryWriteStream::write;
  bool binaryFormat() const override { return true; }
  void flush() override {}
  unsigned long long position() const override { return m_size; }
  unsigned long long size() const override { return m_size; }
  unsigned long long seek(unsigned long long) const override { return m_size; }  // it only grows
  unsigned long long seekToEnd() const override { return m_size; }
#define X(T)                                                                                                 \
  bool write(const T* values, unsigned int count) override { return writeBytes(values, count * sizeof(T)); } \
  bool write(const T& value) override { return writeBytes(&value, sizeof(T)); }
  QV_STREAM_TYPES(X)
#undef X

private:
  bool writeBytes(const void* from, std::size_t count) {
    if (m_size + count > m_bytes.size()) m_bytes.resize(std::max(m_size + count, 2 * m_bytes.size()));
    if (count) std::memcpy(m_bytes.data() + m_size, from, count);
    m_size += count;
    return true;
  }

  std::vector<char> m_bytes = std::vector<char>(512);
  std::size_t m_size = 0;
};
}
