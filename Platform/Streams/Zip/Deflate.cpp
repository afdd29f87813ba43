#include "Platform/Streams/Zip/Deflate.h"

#include "Platform/Streams/Zip/File.h"

#include <algorithm>
#include <cstring>
#include <isa-l/igzip_lib.h>
#include <libdeflate.h>
#include <new>

namespace Qv::Zip {
namespace {
// Up to this size, a piece is packed with fixed codes. Making codes for its bytes would take longer than all the rest,
// and their table would take the room that they save.
constexpr std::size_t packedWithFixedCodes = 1024;
}

// Packs with one call, since the streaming calls of the ISA-L versions in use have faults.
std::size_t packPiece(const std::uint8_t* from, std::size_t count, bool last, std::uint8_t* to) {
  thread_local const Bytes work = std::make_unique_for_overwrite<std::uint8_t[]>(ISAL_DEF_LVL1_DEFAULT);
  isal_zstream stream;
  isal_deflate_stateless_init(&stream);
  stream.hist_bits = 0;  // the call above doesn't reset this field
  if (count <= packedWithFixedCodes) {
    isal_deflate_set_hufftables(&stream, nullptr, IGZIP_HUFFTABLE_STATIC);  // level 0 uses these
  } else {
    stream.level = 1;
  }
  stream.level_buf = work.get();
  stream.level_buf_size = ISAL_DEF_LVL1_DEFAULT;
  stream.end_of_stream = last;
  stream.flush = last ? NO_FLUSH : FULL_FLUSH;
  stream.next_in = const_cast<std::uint8_t*>(from);
  stream.avail_in = static_cast<std::uint32_t>(count);
  stream.next_out = to;
  stream.avail_out = roomForPiece;
  if (isal_deflate_stateless(&stream) != COMP_OK || stream.avail_in != 0) throw Error("Packing failed");
  return stream.total_out;
}

namespace {
class Packer {
public:
  Packer(const std::uint8_t* bytes, std::size_t count, bool last, Packed& packed)
      : m_from(bytes), m_count(count), m_bLast(last), m_to(packed) {
    m_to.pieces.resize((count + pieceSize - 1) / pieceSize);
    m_to.bytes.resize(m_to.pieces.size());
  }

  void run() {
    forEachPiece(m_to.pieces.size(), [this](std::size_t i) { pack(i); });
    for (const Piece& piece : m_to.pieces) m_to.size += piece.packed;
  }

  bool runIfWorthwhile() {
    if (m_to.pieces.size() > 16 && !samplesShrink()) return false;
    run();
    return m_to.size < worthwhile(m_count);
  }

private:
  // Packs three samples of a large part. They tell an image, which doesn't shrink, and whose packed bytes would fill
  // the memory for nothing.
  bool samplesShrink() {
    const std::size_t last = m_to.pieces.size() - 1;
    bool shrink = false;
    for (std::size_t i : {std::size_t{0}, last / 2, last - 1}) {
      pack(i);
      shrink |= m_to.pieces[i].packed < worthwhile(pieceSize);
    }
    return shrink;
  }

  void pack(std::size_t i) {
    if (m_to.bytes[i]) return;  // packed already, as a sample
    thread_local const Bytes room = std::make_unique_for_overwrite<std::uint8_t[]>(roomForPiece);
    const std::uint8_t* from = m_from + i * pieceSize;
    const std::size_t count = std::min(pieceSize, m_count - i * pieceSize);
    const std::size_t packed = packPiece(from, count, m_bLast && i + 1 == m_to.pieces.size(), room.get());
    m_to.bytes[i] = std::make_unique_for_overwrite<std::uint8_t[]>(packed);
    std::memcpy(m_to.bytes[i].get(), room.get(), packed);
    m_to.pieces[i] = {static_cast<std::uint32_t>(packed), checksum(from, count)};
  }

  const std::uint8_t* m_from;
  std::size_t m_count;
  bool m_bLast;
  Packed& m_to;
};
}

std::uint32_t checksum(const void* bytes, std::size_t count, std::uint32_t before) {
  return libdeflate_crc32(before, bytes, count);
}

Packed packPieces(const std::uint8_t* bytes, std::size_t count, bool last) {
  Packed packed;
  Packer(bytes, count, last, packed).run();
  return packed;
}

bool pack(const std::uint8_t* bytes, std::size_t count, Packed& packed) {
  return count > 32 && Packer(bytes, count, /*last*/ true, packed).runIfWorthwhile();
}

bool unpack(const std::uint8_t* packed, std::size_t packedCount, std::uint8_t* to, std::size_t count) {
  thread_local const std::unique_ptr<libdeflate_decompressor, decltype(&libdeflate_free_decompressor)> unpacker(
      libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
  if (!unpacker) throw std::bad_alloc();
  return libdeflate_deflate_decompress(unpacker.get(), packed, packedCount, to, count, nullptr) == LIBDEFLATE_SUCCESS;
}
}
