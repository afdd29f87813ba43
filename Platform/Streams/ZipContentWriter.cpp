/*
 * Collects written bytes in one block, which grows up to `fullBlock`. When a full block has to
 * take more, it is packed into a file in memory and used again, so a small part never gets packed
 * here. finish() packs the rest and returns either an entry of that file or the plain block.
 */
#include "Platform/Streams/ZipContentWriter.h"

#include "Platform/Streams/Zip/Reader.h"
#include "Platform/Streams/ZipBlock.h"

#include <algorithm>
#include <sys/mman.h>

namespace Qv {
namespace {
constexpr std::size_t firstCapacity = 4096, fullBlock = 4 * Zip::pieceSize;

// The file isn't in the temporary folder, since a save must not depend on any disk but its own.
Zip::File createFileInMemory() {
  Zip::File file(::memfd_create("part", MFD_CLOEXEC));
  if (!file) Zip::throwSystemError("Creating a file in memory failed");
  return file;
}
}

struct ZipContentWriter::PackedPart {
  const Zip::Reader reader{createFileInMemory()};
  Zip::Entry entry;
};

// An expected size of 0 gives 4096 bytes, and a huge one is cut to `fullBlock`.
ZipContentWriter::ZipContentWriter(std::size_t expectedSize)
    : m_pBlock(std::make_shared<ZipBlock>(std::clamp(expectedSize, firstCapacity, fullBlock))),
      m_bytes(m_pBlock->bytes()),
      m_capacity(m_pBlock->capacity()) {}

ZipContentWriter::~ZipContentWriter() = default;

bool ZipContentWriter::writeSlowly(const unsigned char* from, std::size_t count) {
  try {
    while (count != 0 && !m_failure) {
      if (m_used == m_capacity) makeRoom(count);
      const std::size_t fitting = std::min(count, m_capacity - m_used);
      writeBytes(from, fitting);
      from += fitting;
      count -= fitting;
    }
  } catch (const std::exception&) {
    // makeRoom() fails only while the block is full, and it stays full then. So later writes that
    // aren't empty miss the short path in writeBytes() and get false here.
    m_failure = std::current_exception();
  }
  return !m_failure;
}

void ZipContentWriter::makeRoom(std::size_t wanted) {
  if (m_capacity == fullBlock) return packBlock(/*last*/ false);
  // At least doubles the block: from 4096 bytes, a write of 100 leads to 8192 and one of 10000 to
  // 14096, within the limit.
  m_pBlock->grow(std::min(fullBlock, m_capacity + std::max(m_capacity, wanted)));
  // Growing may move the bytes and round the capacity up, so both copies are read again.
  m_bytes = m_pBlock->bytes();
  m_capacity = m_pBlock->capacity();
}

void ZipContentWriter::packBlock(bool last) {
  if (!m_pPacked) m_pPacked = std::make_shared<PackedPart>();
  Zip::Entry& entry = m_pPacked->entry;
  const Zip::Packed packed = Zip::packPieces(m_bytes, m_used, last);
  for (std::size_t i = 0; i < packed.pieces.size(); ++i) {
    // `entry.packed` is the sum of the pieces so far, and so also the position of the next one.
    m_pPacked->reader.file().writeAt(packed.bytes[i].get(), packed.pieces[i].packed, entry.packed);
    entry.packed += packed.pieces[i].packed;
    entry.pieces.push_back(packed.pieces[i]);
  }
  entry.checksum = Zip::checksum(m_bytes, m_used, entry.checksum);
  m_packedCount += std::exchange(m_used, 0);
}

ZipContent ZipContentWriter::finish() {
  try {
    // The last block is never empty: a block is packed only when more bytes come.
    if (m_pPacked && !m_failure) packBlock(/*last*/ true);
  } catch (const std::exception&) {
    m_failure = std::current_exception();
  }
  if (!m_pPacked || m_failure) return {nullptr, nullptr, m_pBlock, m_used, m_failure};
  Zip::Entry& entry = m_pPacked->entry;
  entry.size = m_packedCount;
  entry.time = Zip::dosTime();
  entry.method = Zip::deflatedMethod;
  if (!Zip::listsPieces(entry.pieces.size())) entry.pieces.clear();
  // The pointer leads to the reader but shares ownership of the whole PackedPart, so the entry
  // lives as long as the content's file.
  return ZipContent::ofEntry({m_pPacked, &m_pPacked->reader}, entry);
}
}
