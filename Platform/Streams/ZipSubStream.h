#pragma once
// A range of a part, for one thread, without a copy of the data.
#include "Platform/Streams/Streams.h"

#include <cstddef>
#include <memory>

namespace Qv {
class ZipBlock;

class ZipSubStream final : public IBinaryReadStream {
public:
  ZipSubStream(std::shared_ptr<const ZipBlock> block, const unsigned char* begin, std::size_t length)
      : m_block(std::move(block)),
        m_whole(begin),
        m_wholeLength(length),
        m_begin(begin),
        m_next(begin),
        m_end(begin + length) {}
  void release() const override { delete this; }
  bool binaryFormat() const override { return true; }
  bool eof() const override { return m_next == m_end; }
  unsigned long long position() const override { return m_next - m_begin; }
  unsigned long long size() const override { return m_end - m_begin; }
  unsigned long long seek(unsigned long long fromStart) const override;
  ZipSubStream* subStream(unsigned long long start, unsigned long long length) const override;
  // Goes on with another range of the same bytes. With this, many small ranges can be read with one stream.
  void moveTo(unsigned long long start, unsigned long long length);
  using IBinaryReadStream::read;
#define X(T)                                               \
  bool read(T* values, unsigned int count) const override; \
  bool read(T& value) const override;
  QV_STREAM_TYPES(X)
#undef X

private:
  bool readBytes(void* to, std::size_t count, const char* what) const;

  std::shared_ptr<const ZipBlock> m_block;
  const unsigned char* const m_whole;
  const std::size_t m_wholeLength;
  const unsigned char* m_begin;
  mutable const unsigned char* m_next;
  const unsigned char* m_end;
  mutable bool m_missed = false;
};
}
