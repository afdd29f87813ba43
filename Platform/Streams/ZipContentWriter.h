#pragma once
// Makes the content of a part from values that are written once, from front to back. The bytes of a large part are
// packed on all cores while they are written. So only the packed bytes take memory, and a save only has to copy them.
#include "Platform/Streams/GrowingStream.h"
#include "Platform/Streams/ZipContent.h"

#include <cstddef>
#include <cstring>
#include <memory>

namespace Qv {
// For one thread. After a failed write all further writes answer false, and the content tells why.
class ZipContentWriter final : public GrowingStream<ZipContentWriter> {
public:
  explicit ZipContentWriter(std::size_t expectedSize = 0);
  ~ZipContentWriter() override;
  ZipContent finish();  // nothing may be written afterwards
  unsigned long long position() const override { return m_packedCount + m_used; }

private:
  friend GrowingStream;
  struct PackedPart;

  bool writeBytes(const void* from, std::size_t count) {
    if (count > m_capacity - m_used) return writeSlowly(static_cast<const unsigned char*>(from), count);
    if (count != 0) std::memcpy(m_bytes + m_used, from, count);
    m_used += count;
    return true;
  }
  bool writeSlowly(const unsigned char* from, std::size_t count);
  void makeRoom(std::size_t wanted);
  void packBlock(bool last);

  std::shared_ptr<ZipBlock> m_pBlock;  // the bytes that are not packed yet
  unsigned char* m_bytes = nullptr;
  std::size_t m_used = 0, m_capacity = 0;
  std::shared_ptr<PackedPart> m_pPacked;  // null while all fits into the block
  unsigned long long m_packedCount = 0;   // how many bytes have been packed already
  std::exception_ptr m_failure;
};
}
