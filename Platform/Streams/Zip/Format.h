#pragma once
// The zip file as the reader and the writer know it: little-endian numbers without gaps.
//
//   file      = { part } { entry } [ end64 locator64 ] end
//   part      = 0x04034b50 version:2 flags:2 method:2 time:4 checksum:4 packed:4 size:4 name#:2 extra#:2
//               name extra bytes
//   entry     = 0x02014b50 madeBy:2 version:2 flags:2 method:2 time:4 checksum:4 packed:4 size:4 name#:2 extra#:2
//               comment#:2 disk:2 attributes:2+4 offset:4 name extra comment
//   end64     = 0x06064b50 44:8 versions:2+2 disks:4+4 count:8+8 directory size:8 offset:8
//   locator64 = 0x07064b50 disk:4 offset of end64:8 disks:4
//   end       = 0x06054b50 disks:2+2 count:2+2 directory size:4 offset:4 comment#:2 comment
//   extra     = { id:2 length:2 bytes }     id 1: size, packed, offset:8 each, those that stand as 0xffffffff
//                                           id 0x7a70, in entries: { packed:4 checksum:4 } for each megabyte of a part
//
// Other tools pass over the last field; with it large parts are unpacked on all cores.
#include "Platform/Streams/Zip/Deflate.h"

#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <vector>

namespace Qv::Zip {
static_assert(std::endian::native == std::endian::little);

constexpr std::uint32_t partMark = 0x04034b50, entryMark = 0x02014b50, endMark = 0x06054b50, end64Mark = 0x06064b50,
                        locator64Mark = 0x07064b50;
constexpr std::size_t partHeadSize = 30, entryHeadSize = 46, endSize = 22, end64Size = 56, locator64Size = 20;
constexpr std::uint16_t storedMethod = 0, deflatedMethod = 8;
constexpr std::uint16_t encryptedFlag = 1, utf8Flag = 0x800;
constexpr std::uint16_t wideSizesField = 1, piecesField = 0x7a70;
constexpr std::uint32_t max32 = 0xffffffff;  // this value means that the real number is in the extra field
constexpr std::uint16_t max16 = 0xffff;

struct Entry {
  std::string name;  // the names of the folders and of the part, joined by '/'; the name of a folder ends with '/'
  std::uint64_t packed = 0, size = 0;
  std::uint64_t offset = 0;  // the position of the part's head
  std::uint32_t checksum = 0, time = 0;
  std::uint16_t method = storedMethod, flags = 0;
  std::vector<Piece> pieces;  // only for large packed parts
  bool isFolder() const { return name.back() == '/'; }
  bool operator==(const Entry&) const = default;
};

template <class T>
T get(const std::uint8_t* from) {
  T value;
  std::memcpy(&value, from, sizeof value);
  return value;
}
template <class... T>
void put(std::vector<std::uint8_t>& to, T... values) {
  std::size_t at = to.size();
  to.resize(at + (sizeof values + ...));
  ((std::memcpy(&to[at], &values, sizeof values), at += sizeof values), ...);
}

// Whether the entry of a part lists its pieces. The field for them has room for a limited number.
constexpr bool listsPieces(std::uint64_t pieces) { return pieces > 1 && pieces * sizeof(Piece) < max16 - 100; }
std::uint32_t dosTime();
std::string utf8Name(std::string name);        // for the name of an entry that isn't marked as UTF-8
std::string cleanName(std::string name);       // throws an exception for a name that could lead out of its folder
void checkEntries(const std::vector<Entry>&);  // throws an exception when two entries share bytes or a name
}
