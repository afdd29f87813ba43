#pragma once
// The interface of a binary stream that only grows. The class that derives from it has position() and
// writeBytes(from, count).
#include "Platform/Streams/Streams.h"

#include <cstddef>

namespace Qv {
template <class Stream>
class GrowingStream : public IBinaryWriteStream {
public:
  using IBinaryWriteStream::write;
  bool binaryFormat() const final { return true; }
  void flush() final {}
  unsigned long long size() const final { return position(); }
  unsigned long long seek(unsigned long long) const final { return position(); }
  unsigned long long seekToEnd() const final { return position(); }
#define X(T)                                                                                                    \
  bool write(const T* values, unsigned int count) final { return own().writeBytes(values, count * sizeof(T)); } \
  bool write(const T& value) final { return own().writeBytes(&value, sizeof(T)); }
  QV_STREAM_TYPES(X)
#undef X

private:
  Stream& own() { return static_cast<Stream&>(*this); }
};
}
