#include "Platform/Streams/Zip/Writer.h"

#include <algorithm>
#include <ctime>
#include <sys/file.h>

namespace Qv::Zip {
namespace {
std::uint32_t dosTime() {
  const std::time_t now = std::time(nullptr);
  std::tm time{};
  ::localtime_r(&now, &time);
  return static_cast<std::uint32_t>((time.tm_year - 80) << 25 | (time.tm_mon + 1) << 21 | time.tm_mday << 16 |
                                    time.tm_hour << 11 | time.tm_min << 5 | time.tm_sec / 2);
}

std::uint32_t narrow(std::uint64_t value) { return static_cast<std::uint32_t>(std::min<std::uint64_t>(value, max32)); }

std::vector<std::uint8_t> extraFields(const Entry& entry) {
  std::vector<std::uint8_t> wide, extra;
  for (std::uint64_t value : {entry.size, entry.packed, entry.offset}) {
    if (value >= max32) put(wide, value);
  }
  if (!wide.empty()) put(extra, wideSizesField, static_cast<std::uint16_t>(wide.size()));
  extra.insert(extra.end(), wide.begin(), wide.end());
  if (!entry.pieces.empty()) put(extra, piecesField, static_cast<std::uint16_t>(entry.pieces.size() * sizeof(Piece)));
  for (const Piece& piece : entry.pieces) put(extra, piece);
  return extra;
}
}

Writer::Writer(const std::string& path, std::size_t parts) : m_target(path), m_entries(parts), m_time(dosTime()) {}

// ---- parts ----

void Writer::add(std::size_t slot, std::string name, const std::uint8_t* bytes, std::size_t count) {
  Entry entry;
  entry.name = cleanName(std::move(name));
  entry.size = entry.packed = count;
  entry.time = m_time;
  entry.checksum = checksum(bytes, count);
  Packed packed;
  const bool shrinks = pack(bytes, count, packed);
  if (shrinks) {
    entry.method = deflatedMethod;
    entry.packed = packed.size;
    const std::size_t pieces = packed.pieces.size();
    if (pieces > 1 && pieces * sizeof(Piece) < max16 - 100)
      entry.pieces = packed.pieces;  // else the field can't hold them
  }
  std::uint64_t at = startPart(slot, std::move(entry));
  if (!shrinks) return m_target.file().writeAt(bytes, count, at);
  for (std::size_t i = 0; i < packed.pieces.size(); at += packed.pieces[i++].packed) {
    m_target.file().writeAt(packed.bytes[i].get(), packed.pieces[i].packed, at);
  }
}

void Writer::copy(std::size_t slot, std::string name, const Reader& from, const Entry& old) {
  if (old.flags & encryptedFlag) throw Error("A part is encrypted");
  const std::uint64_t source = from.bytesStart(old);
  Entry entry = old;
  entry.name = cleanName(std::move(name));
  const std::uint64_t packed = old.packed;
  copyBytes(from.file(), source, m_target.file(), startPart(slot, std::move(entry)), packed);
}

// Gives the part its own stretch of the file and writes its head. Answers where its bytes go.
std::uint64_t Writer::startPart(std::size_t slot, Entry entry) {
  entry.flags = utf8Flag;
  const bool wide = entry.size >= max32 || entry.packed >= max32;
  std::vector<std::uint8_t> head;
  put(head, partMark, std::uint16_t(wide ? 45 : 20), entry.flags, entry.method, entry.time, entry.checksum,
      wide ? max32 : narrow(entry.packed), wide ? max32 : narrow(entry.size),
      static_cast<std::uint16_t>(entry.name.size()), std::uint16_t(wide ? 20 : 0));
  head.insert(head.end(), entry.name.begin(), entry.name.end());
  if (wide) put(head, wideSizesField, std::uint16_t{16}, entry.size, entry.packed);
  entry.offset = m_end.fetch_add(head.size() + entry.packed);
  m_target.file().writeAt(head.data(), head.size(), entry.offset);
  const std::uint64_t bytes = entry.offset + head.size();
  m_entries[slot] = std::move(entry);
  return bytes;
}

// ---- the directory ----

std::vector<std::uint8_t> Writer::directory() const {
  std::vector<std::uint8_t> to;
  for (const Entry& entry : m_entries) {
    const std::vector<std::uint8_t> extra = extraFields(entry);
    const bool wide = std::max({entry.size, entry.packed, entry.offset}) >= max32;
    // Made by "Unix": with 0, "DOS", some tools re-code the names, and permissions come out empty.
    const std::uint16_t version = wide ? 45 : 20, madeBy = 3 << 8 | version;
    const std::uint32_t mode = entry.isFolder() ? 040755 : 0100644;
    put(to, entryMark, madeBy, version, entry.flags, entry.method, entry.time, entry.checksum, narrow(entry.packed),
        narrow(entry.size), static_cast<std::uint16_t>(entry.name.size()), static_cast<std::uint16_t>(extra.size()),
        std::uint16_t{0}, std::uint16_t{0}, std::uint16_t{0}, mode << 16, narrow(entry.offset));
    to.insert(to.end(), entry.name.begin(), entry.name.end());
    to.insert(to.end(), extra.begin(), extra.end());
  }
  const std::uint64_t start = m_end, size = to.size(), count = m_entries.size();
  if (count >= max16 || start >= max32 || size >= max32) {
    put(to, end64Mark, std::uint64_t{44}, std::uint16_t{45}, std::uint16_t{45}, 0u, 0u, count, count, size, start);
    put(to, locator64Mark, 0u, start + size, 1u);
  }
  const auto count16 = static_cast<std::uint16_t>(std::min<std::uint64_t>(count, max16));
  put(to, endMark, std::uint16_t{0}, std::uint16_t{0}, count16, count16, narrow(size), narrow(start), std::uint16_t{0});
  return to;
}

std::shared_ptr<const Reader> Writer::commit() {
  checkEntries(m_entries);  // what would be refused when it is opened must not replace a good file
  const std::vector<std::uint8_t> end = directory();
  m_target.file().writeAt(end.data(), end.size(), m_end);
  m_target.flush();
  auto reader = std::make_shared<Reader>(std::move(m_target.file()), std::move(m_entries), m_end);
  m_target.replace();
  ::flock(reader->file().descriptor(), LOCK_UN);
  return reader;
}
}
