#pragma once
// Packing and unpacking, on all cores. ISA-L packs fastest, and libdeflate unpacks fastest. Only ISA-L can end a piece
// on a byte boundary. So pieces can be packed separately and still make one standard deflate stream.
#include "Platform/Base/Parallel.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace Qv::Zip {
constexpr std::size_t pieceSize = 1 << 20;
// Bytes that can't be packed take a little more room.
constexpr std::size_t roomForPiece = pieceSize + pieceSize / 256 + 512;
constexpr std::size_t worthwhile(std::size_t size) { return size - size / 64; }
using Bytes = std::unique_ptr<std::uint8_t[]>;

struct Piece {  // has the form in which the directory of a package lists it
  std::uint32_t packed, checksum;
  bool operator==(const Piece&) const = default;
};
struct Packed {
  std::vector<Piece> pieces;
  std::vector<Bytes> bytes;
  std::uint64_t size = 0;
};

std::uint32_t checksum(const void* bytes, std::size_t count, std::uint32_t before = 0);
// Returns the packed size. All but the last piece end on a byte boundary.
std::size_t packPiece(const std::uint8_t* from, std::size_t count, bool last, std::uint8_t* to);
// Packs the next pieces of a stream; `last` tells that none follow.
Packed packPieces(const std::uint8_t* bytes, std::size_t count, bool last);
// False when the bytes don't shrink enough to be worth it.
bool pack(const std::uint8_t* bytes, std::size_t count, Packed&);
bool unpack(const std::uint8_t* packed, std::size_t packedCount, std::uint8_t* to, std::size_t count);  // exactly count

template <class Body>
void forEachPiece(std::size_t count, Body body) {
  if (count == 1) return body(std::size_t{0});
  parallelFor(IndexRange(0, count), /*workerName*/ nullptr, [&](const IndexRange& range) {
    for (std::size_t i = range.begin(); i != range.end(); ++i) body(i);
  });
}
}
