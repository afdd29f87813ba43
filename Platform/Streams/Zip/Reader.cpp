/*
 * Opens a package from its last bytes, checks the directory found there against the file, and
 * unpacks parts on demand. The opening constructor runs findDirectory, readDirectory and
 * checkEntries in that order, so later methods can rely on entries whose packed bytes fit before
 * the directory. A part is read in one small step if possible, else piece by piece, else as a
 * whole; extract needs only one piece in memory. Reads through readAt and copy are repeated once
 * after a lost disk, provided that takeUp finds the same content at the path.
 */
#include "Platform/Streams/Zip/Reader.h"

#include <algorithm>
#include <fcntl.h>
#include <memory>
#include <system_error>
#include <unistd.h>

namespace Qv::Zip {
namespace {
constexpr const char* noPackage = "Its end is missing, or it is another kind of file";

// Reads the list of pieces, and the packed size, the real size and the offset when they need 64 bits.
void readExtraFields(Entry& entry, const std::uint8_t* extra, std::size_t size) {
  while (size >= 4) {
    const auto id = get<std::uint16_t>(extra);
    const std::size_t length = get<std::uint16_t>(extra + 2);
    // A field that claims more bytes than are left ends the search quietly; what was read before
    // it stays in the entry.
    if (size - 4 < length) return;
    const std::uint8_t *next = extra + 4, *end = next + length;
    if (id == piecesField) {
      for (; end - next >= 8; next += 8) entry.pieces.push_back(get<Piece>(next));
    } else if (id == wideSizesField) {
      // The order is fixed, and only values that stand as max32 take up 8 bytes. If size and
      // offset are max32 but packed is 5, the field holds 16 bytes: first the size, then the
      // offset.
      for (std::uint64_t* value : {&entry.size, &entry.packed, &entry.offset}) {
        if (*value != max32) continue;
        if (end - next < 8) throw Error("The directory is damaged");
        *value = get<std::uint64_t>(next);
        next += 8;
      }
    }
    // Goes on from the stated length, not from `next`, so unknown fields and unused bytes are
    // passed over.
    extra = end;
    size -= 4 + length;
  }
}

// The count must be the size divided by pieceSize, rounded up: two and a half pieces' worth of
// bytes needs three. The packed sizes must add up exactly too, since readers derive each piece's
// position from those before it.
bool piecesFit(const Entry& entry) {
  std::uint64_t packed = 0;
  for (const Piece& piece : entry.pieces) packed += piece.packed;
  return !entry.pieces.empty() && entry.pieces.size() == (entry.size + pieceSize - 1) / pieceSize &&
         packed == entry.packed;
}

// Moves `next` behind the entry.
Entry readEntry(const std::uint8_t*& next, const std::uint8_t* end) {
  const auto left = static_cast<std::size_t>(end - next);
  if (left < entryHeadSize || get<std::uint32_t>(next) != entryMark) throw Error("The directory is damaged");
  const std::size_t name = get<std::uint16_t>(next + 28), extra = get<std::uint16_t>(next + 30),
                    comment = get<std::uint16_t>(next + 32);
  // The first check covers only the fixed head, which is enough to read the three lengths. This
  // one covers what they announce, so that the name and the extra fields can be read without
  // further checks.
  if (left < entryHeadSize + name + extra + comment) throw Error("The directory is damaged");
  Entry entry;
  entry.flags = get<std::uint16_t>(next + 8);
  entry.method = get<std::uint16_t>(next + 10);
  entry.time = get<std::uint32_t>(next + 12);
  entry.checksum = get<std::uint32_t>(next + 16);
  entry.packed = get<std::uint32_t>(next + 20);
  entry.size = get<std::uint32_t>(next + 24);
  entry.offset = get<std::uint32_t>(next + 42);
  next += entryHeadSize;
  std::string stored(next, next + name);
  entry.name = cleanName(entry.flags & utf8Flag ? std::move(stored) : utf8Name(std::move(stored)));
  // Must come after the 32-bit sizes and offset are set, because it replaces those that equal
  // max32.
  readExtraFields(entry, next + name, extra);
  next += name + extra + comment;
  return entry;
}
}

Reader::Reader(const std::string& path) {
  struct stat info;
  m_file = File::openToRead(path, info);
  noteTime(info);
  // Enough for an end mark with the longest comment and a locator before it: 22 + 65535 + 20 =
  // 65577 bytes, or the whole file if that is shorter.
  std::vector<std::uint8_t> tail(std::min<std::uint64_t>(m_fileSize, endSize + max16 + locator64Size));
  m_file.readAt(tail.data(), tail.size(), m_fileSize - tail.size());
  const Directory directory = findDirectory(tail);
  // Set before readDirectory, because checkSizes measures each entry against it.
  m_directoryStart = directory.start;
  readDirectory(directory, tail);
  checkEntries(m_entries);
  // Set last on purpose: while the path is empty, readAgainIfGone rethrows at once. Otherwise a
  // lost disk would lead from here to takeUp, which constructs another Reader, and so on.
  m_path = path;
}

Reader::Reader(File file, std::string path, std::vector<Entry> entries, std::uint64_t directoryStart)
    : m_file(std::move(file)),
      m_path(std::move(path)),
      m_directoryStart(directoryStart),
      m_entries(std::move(entries)) {
  // The size and time are noted as they are now, so the file must be completely written and have
  // its final time before it is handed over. The entries are taken without a check.
  struct stat info;
  if (::fstat(m_file.descriptor(), &info)) throwSystemError("Opening failed");
  noteTime(info);
}

void Reader::noteTime(const struct stat& info) {
  m_fileSize = static_cast<std::uint64_t>(info.st_size);
  m_fileTime = info.st_mtim;
}

bool Reader::isAt(const std::string& path) const {
  struct stat info;
  // `info` is filled by m_file.isAt before isAsOpened compares it. If the file was replaced or
  // altered, or its disk is gone, takeUp may still accept what is at the path now.
  return (!m_isGone && m_file.isAt(path, info) && isAsOpened(info)) || takeUp(path);
}

bool Reader::changedByOthers() const {
  // A spool has no noted size or time to compare with.
  if (m_bSpool) return false;
  if (m_isGone && !takeUp(m_path)) return true;
  struct stat info;
  return ::fstat(m_file.descriptor(), &info) || !isAsOpened(info);
}

bool Reader::isAsOpened(const struct stat& info) const {
  return static_cast<std::uint64_t>(info.st_size) == m_fileSize && info.st_mtim.tv_sec == m_fileTime.tv_sec &&
         info.st_mtim.tv_nsec == m_fileTime.tv_nsec;
}

// ---- a disk that was away ----

// Opens the file anew. False when there is none at the path, or another one. Other threads may read meanwhile, since
// the bytes are the same.
bool Reader::takeUp(const std::string& path) const try {
  struct stat info;
  // The cheap comparison of size and time comes first, so the directory is read only for a likely
  // match.
  if (m_bSpool || ::stat(path.c_str(), &info) || !isAsOpened(info)) return false;
  const Reader there(path);
  // Equal entries include equal checksums, sizes and offsets. dup3 then puts the new file under
  // the old descriptor number in one step, so threads that use this number never find it closed.
  if (there.m_entries != m_entries || ::dup3(there.m_file.descriptor(), m_file.descriptor(), O_CLOEXEC) < 0)
    return false;
  m_isGone = false;
  return true;
} catch (const std::exception&) {
  return false;
}

// `read` may run twice, so it must start over from fixed positions and overwrite what the first
// attempt left. A second failure goes to the caller.
template <class Read>
void Reader::readAgainIfGone(const Read& read) const {
  try {
    read();
  } catch (const std::system_error& error) {
    // An empty path means a spool, or a package whose constructor hasn't finished; neither can be
    // opened again.
    if (m_path.empty() || !isOfLostDisk(error)) throw;
    m_isGone = !takeUp(m_path);
    if (m_isGone) throw;
    read();
  }
}

void Reader::readAt(void* to, std::size_t count, std::uint64_t at) const {
  readAgainIfGone([&] { m_file.readAt(to, count, at); });
}

void Reader::copy(std::uint64_t at, const File& to, std::uint64_t toAt, std::uint64_t count) const {
  readAgainIfGone([&] { copyBytes(m_file, at, to, toAt, count); });
}

// ---- the directory ----

// Finds the last end mark whose comment fits, since some tools leave junk behind it.
Reader::Directory Reader::findDirectory(const std::vector<std::uint8_t>& tail) const {
  const std::size_t tailSize = tail.size();
  if (tailSize == 0) throw Error("It is empty");
  if (tailSize < endSize) throw Error(noPackage);
  std::size_t at = tailSize - endSize;
  // Goes backwards from the last place where an end mark fits. The comment length at +20 must keep
  // within the file, which rules out many chance matches inside a comment.
  while (get<std::uint32_t>(&tail[at]) != endMark || at + endSize + get<std::uint16_t>(&tail[at + 20]) > tailSize) {
    if (at-- == 0) throw Error(noPackage);
  }
  // From here on, `end` is the position in the file where the directory has to stop; it moves to
  // the front of the 64-bit records if there are any.
  std::uint64_t end = m_fileSize - tailSize + at;
  Directory directory{get<std::uint32_t>(&tail[at + 16]), get<std::uint32_t>(&tail[at + 12]),
                      get<std::uint16_t>(&tail[at + 10])};
  if (at >= locator64Size && get<std::uint32_t>(&tail[at - locator64Size]) == locator64Mark) {
    const auto end64 = get<std::uint64_t>(&tail[at - locator64Size + 8]);
    end -= locator64Size;
    // The first comparison keeps the subtraction from wrapping below zero.
    if (end64 > end || end - end64 < end64Size) throw Error("The directory is damaged");
    std::uint8_t record[end64Size];
    readAt(record, end64Size, end64);
    if (get<std::uint32_t>(record) != end64Mark) throw Error("The directory is damaged");
    directory = {get<std::uint64_t>(record + 48), get<std::uint64_t>(record + 40), get<std::uint64_t>(record + 32)};
    end = end64;
  }
  // The directory must touch the record behind it: with end = 1000 and size = 200 it has to start
  // at 800. Each entry takes at least 46 bytes, so 200 bytes allow a count of 4 at most, which
  // also limits what readDirectory reserves.
  if (directory.size > end || directory.start != end - directory.size ||
      directory.count > directory.size / entryHeadSize) {
    throw Error("The directory is damaged");
  }
  return directory;
}

void Reader::readDirectory(const Directory& directory, const std::vector<std::uint8_t>& tail) {
  const std::uint64_t tailStart = m_fileSize - tail.size();
  // For small packages the tail already holds the directory, and the read below then asks for 0
  // bytes.
  const bool isInTail = directory.start >= tailStart;
  std::vector<std::uint8_t> bytes(isInTail ? 0 : directory.size);
  readAt(bytes.data(), bytes.size(), directory.start);
  m_entries.reserve(directory.count);
  const std::uint8_t* next = isInTail ? tail.data() + (directory.start - tailStart) : bytes.data();
  const std::uint8_t* const end = next + directory.size;
  for (std::uint64_t i = 0; i < directory.count; ++i) {
    m_entries.push_back(readEntry(next, end));
    checkSizes(m_entries.back());
  }
  if (next != end) throw Error("The directory is damaged");  // more parts than it counts
}

void Reader::checkSizes(const Entry& entry) const {
  if (entry.method != storedMethod && entry.method != deflatedMethod) throw Error("Unknown packing method");
  // The offset is tested first, so the subtraction can't wrap; adding offset and packed instead
  // could overflow with 64-bit values from the file.
  const bool inFile = entry.offset < m_directoryStart && entry.packed <= m_directoryStart - entry.offset;
  // Deflate can't pack better than 1:1032. An entry that claims more is wrong, and is refused before it costs memory.
  const bool possible = entry.method == storedMethod ? entry.size == entry.packed : entry.size / 1032 <= entry.packed;
  if (!inFile || !possible)
    throw Error(entry.flags & encryptedFlag ? "A part is encrypted" : "A part has a wrong size");
}

// ---- parts ----

std::uint64_t Reader::bytesStart(const Entry& entry) const {
  // Spooled parts have no head, so their offset is already that of the packed bytes.
  if (m_bSpool) return entry.offset;
  std::uint8_t head[partHeadSize];
  readAt(head, partHeadSize, entry.offset);
  return bytesStart(entry, head);
}

std::uint64_t Reader::bytesStart(const Entry& entry, const std::uint8_t* head) const {
  // The head has its own name and extra lengths, which may differ from those in the directory.
  // With offset 100, a name of 5 and an extra field of 20, the bytes start at 100 + 30 + 5 + 20 =
  // 155.
  const std::uint64_t at = entry.offset + partHeadSize + get<std::uint16_t>(head + 26) + get<std::uint16_t>(head + 28);
  const bool fits = get<std::uint32_t>(head) == partMark && get<std::uint16_t>(head + 8) == entry.method;
  if (!fits || at + entry.packed > m_directoryStart) throw Error("A part is damaged");
  return at;
}

// Reads the head and the bytes of a small part in one step. False when the part is large, or when its head isn't as
// this library writes it.
bool Reader::readSmall(const Entry& entry, std::uint8_t* to) const {
  std::uint8_t bytes[1 << 13];
  const std::uint64_t headSize = partHeadSize + entry.name.size(), size = headSize + entry.packed;
  if (m_bSpool || size > sizeof bytes || size > m_directoryStart - entry.offset) return false;
  readAt(bytes, size, entry.offset);
  // The guess was a head with the same name length and no extra field. If the bytes start
  // elsewhere, the buffer may lack their end, and the caller reads the part in separate steps.
  if (bytesStart(entry, bytes) != entry.offset + headSize) return false;
  if (entry.method == storedMethod)
    std::memcpy(to, bytes + headSize, entry.size);
  else if (!unpack(bytes + headSize, entry.packed, to, entry.size))
    throw Error("A part is damaged");
  return true;
}

void Reader::read(const Entry& entry, std::uint8_t* to) const {
  if (entry.flags & encryptedFlag) throw Error("A part is encrypted");
  if (!readSmall(entry, to)) {
    const std::uint64_t at = bytesStart(entry);
    // This path skips the checksum of the whole, as readPiece has compared the checksum of each
    // piece. If it returns false, `to` may be partly filled, and readWhole writes all of it again.
    if (entry.method == deflatedMethod && readPieces(entry, at, to)) return;
    readWhole(entry, at, to);
  }
  if (checksum(to, entry.size) != entry.checksum) throw Error("A part is damaged");
}

void Reader::readWhole(const Entry& entry, std::uint64_t at, std::uint8_t* to) const {
  if (entry.method == storedMethod) return readAt(to, entry.size, at);
  const Bytes packed = std::make_unique_for_overwrite<std::uint8_t[]>(entry.packed);
  readAt(packed.get(), entry.packed, at);
  if (!unpack(packed.get(), entry.packed, to, entry.size)) throw Error("A part is damaged");
}

// Unpacks the pieces side by side. False when the entry lists none, or when they don't fit because another tool has
// rewritten the part. The caller then reads the part as a whole.
bool Reader::readPieces(const Entry& entry, std::uint64_t at, std::uint8_t* to) const {
  if (!piecesFit(entry)) return false;
  std::vector<std::uint64_t> starts{at};
  for (const Piece& piece : entry.pieces) starts.push_back(starts.back() + piece.packed);

  // After one failure the remaining pieces are skipped, since the whole part must be read anyway.
  std::atomic<bool> good = true;
  forEachPiece(entry.pieces.size(), [&](std::size_t i) {
    if (good && !readPiece(entry, i, starts[i], to + i * pieceSize)) good = false;
  });
  return good;
}

bool Reader::readPiece(const Entry& entry, std::size_t index, std::uint64_t at, std::uint8_t* to) const {
  const std::size_t packedSize = entry.pieces[index].packed;
  const std::size_t size = std::min<std::uint64_t>(pieceSize, entry.size - index * pieceSize);
  const Bytes packed = std::make_unique_for_overwrite<std::uint8_t[]>(packedSize + 2);
  readAt(packed.get(), packedSize, at);
  // In bits, 3 is the last-block flag with the fixed code, and the zeros after it are the
  // end-of-block symbol.
  packed[packedSize] = 3;  // an empty last block ends the piece
  packed[packedSize + 1] = 0;
  return unpack(packed.get(), packedSize + 2, to, size) && checksum(to, size) == entry.pieces[index].checksum;
}

// False can also come after some pieces have been written, so the caller must then rewrite the
// whole target.
bool Reader::extract(const Entry& entry, const File& to) const {
  const bool isStored = entry.method == storedMethod;
  if ((entry.flags & encryptedFlag) || !(isStored || piecesFit(entry))) return false;
  const Bytes piece = std::make_unique_for_overwrite<std::uint8_t[]>(std::min<std::uint64_t>(pieceSize, entry.size));
  std::uint64_t at = bytesStart(entry);
  std::uint32_t sum = 0;
  for (std::uint64_t i = 0; i * pieceSize < entry.size; ++i) {
    const std::size_t size = std::min<std::uint64_t>(pieceSize, entry.size - i * pieceSize);
    if (isStored)
      readAt(piece.get(), size, at);
    else if (!readPiece(entry, i, at, piece.get()))
      return false;
    at += isStored ? size : entry.pieces[i].packed;
    // The sum is carried from piece to piece, so it ends as the checksum of the whole part.
    sum = checksum(piece.get(), size, sum);
    to.writeAt(piece.get(), size, i * pieceSize);
  }
  if (sum != entry.checksum) throw Error("A part is damaged");
  return true;
}
}
