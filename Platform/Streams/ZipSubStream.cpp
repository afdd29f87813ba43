/*
 * Reads values from a range of a block that it shares with the part, so the block lives at least
 * as long as the stream. A read that needs more than is left goes to missedRead and doesn't
 * advance m_next.
 */
#include "Platform/Streams/ZipSubStream.h"

#include "Platform/Streams/StreamEnd.h"

#include <algorithm>
#include <cstring>

namespace Qv {
inline bool ZipSubStream::readBytes(void* to, std::size_t count, const char* what) const {
  const auto left = static_cast<std::size_t>(m_end - m_next);
  if (count > left) return missedRead(to, count, left, m_missed, what);
  // An empty range may start at a null pointer, which memcpy doesn't accept even for zero bytes.
  if (count != 0) std::memcpy(to, m_next, count);
  m_next += count;
  return true;
}

#define X(T)                                                              \
  bool ZipSubStream::read(T* values, unsigned int count) const {          \
    const bool found = readBytes(values, count * sizeof(T), #T " block"); \
    normalize(values, count);                                             \
    return found;                                                         \
  }                                                                       \
  bool ZipSubStream::read(T& value) const {                               \
    const bool found = readBytes(&value, sizeof(T), #T);                  \
    normalize(&value, 1);                                                 \
    return found;                                                         \
  }
QV_STREAM_TYPES(X)
#undef X

unsigned long long ZipSubStream::seek(unsigned long long fromStart) const {
  m_missed = false;
  m_next = m_begin + std::min(fromStart, size());
  return position();
}

ZipSubStream* ZipSubStream::subStream(unsigned long long start, unsigned long long length) const {
  if (start > size() || length > size() - start) throwCorrupt("sub-stream");
  return new ZipSubStream(m_block, m_begin + start, length);
}

// Counts from the start of the first range, not of the present one. With 100 bytes in all,
// moveTo(90, 10) works after moveTo(0, 10), while moveTo(90, 11) throws.
void ZipSubStream::moveTo(unsigned long long start, unsigned long long length) {
  if (start > m_wholeLength || length > m_wholeLength - start) throwCorrupt("sub-stream");
  m_begin = m_next = m_whole + start;
  m_end = m_begin + length;
  m_missed = false;
}
}
