/*
 * Collects parts in numbered slots and writes them as a new package that replaces the target. add
 * packs bytes and copy refers to a part of another package; each fills one entry and its source.
 * commit then fixes all offsets, writes heads and bytes in slot order, adds the directory and
 * returns a Reader for the result. It moves the entries and sources away, so it can run only once.
 */
#include "Platform/Streams/Zip/Writer.h"

#include <algorithm>
#include <sys/file.h>

namespace Qv::Zip {
namespace {
constexpr std::size_t worthCalling = 1 << 16;

// Larger values become max32, which tells readers to look in the extra field.
std::uint32_t narrow(std::uint64_t value) { return static_cast<std::uint32_t>(std::min<std::uint64_t>(value, max32)); }

std::vector<std::uint8_t> extraFields(const Entry& entry) {
  std::vector<std::uint8_t> wide, extra;
  // The same order as in readExtraFields. A value of exactly max32 goes here too, as it would
  // otherwise be taken for the mark. A part of 100 bytes that starts at 5 GiB gets only its
  // offset, 8 bytes.
  for (std::uint64_t value : {entry.size, entry.packed, entry.offset}) {
    if (value >= max32) put(wide, value);
  }
  if (!wide.empty()) put(extra, wideSizesField, static_cast<std::uint16_t>(wide.size()));
  extra.insert(extra.end(), wide.begin(), wide.end());
  if (!entry.pieces.empty()) put(extra, piecesField, static_cast<std::uint16_t>(entry.pieces.size() * sizeof(Piece)));
  for (const Piece& piece : entry.pieces) put(extra, piece);
  return extra;
}

bool hasWideHead(const Entry& entry) { return entry.size >= max32 || entry.packed >= max32; }

// commit computes offsets from this before anything is written, so it must match the length that
// partHead produces. The 20 bytes are id, length and two 64-bit sizes.
std::size_t headSize(const Entry& entry) { return partHeadSize + entry.name.size() + (hasWideHead(entry) ? 20 : 0); }

std::vector<std::uint8_t> partHead(const Entry& entry) {
  // Unlike in the directory, both sizes go into the extra field as soon as one needs it; the
  // format demands this for heads.
  const bool wide = hasWideHead(entry);
  std::vector<std::uint8_t> head;
  head.reserve(headSize(entry));
  put(head, partMark, std::uint16_t(wide ? 45 : 20), entry.flags, entry.method, entry.time, entry.checksum,
      wide ? max32 : narrow(entry.packed), wide ? max32 : narrow(entry.size),
      static_cast<std::uint16_t>(entry.name.size()), std::uint16_t(wide ? 20 : 0));
  head.insert(head.end(), entry.name.begin(), entry.name.end());
  if (wide) put(head, wideSizesField, std::uint16_t{16}, entry.size, entry.packed);
  return head;
}
}

Writer::Writer(const std::string& path, std::size_t parts)
    : m_target(path), m_entries(parts), m_sources(parts), m_time(dosTime()) {}

// ---- parts ----

void Writer::add(std::size_t slot, std::string name, std::shared_ptr<const std::uint8_t> bytes, std::size_t count) {
  Entry& entry = m_entries[slot];
  entry.name = cleanName(std::move(name));
  entry.flags = utf8Flag;
  entry.size = entry.packed = count;
  entry.time = m_time;
  entry.checksum = checksum(bytes.get(), count);
  Packed packed;
  if (!pack(bytes.get(), count, packed)) {
    // The part stays stored, with packed equal to size. Sharing the pointer keeps the bytes alive
    // until they are written.
    m_sources[slot].plain = std::move(bytes);
    return;
  }
  entry.method = deflatedMethod;
  entry.packed = packed.size;
  const std::size_t pieces = packed.pieces.size();
  // The directory lists the pieces only if they fit its field; the source below keeps them all for
  // writing.
  if (listsPieces(pieces)) entry.pieces = packed.pieces;
  m_sources[slot].packed = std::move(packed);
}

void Writer::copy(std::size_t slot, std::string name, const Reader& from, const Entry& old) {
  if (old.flags & encryptedFlag) throw Error("A part is encrypted");
  Entry& entry = m_entries[slot] = old;
  entry.name = cleanName(std::move(name));
  entry.flags = utf8Flag;
  // Only the address is kept, so `from` must outlive commit.
  m_sources[slot].file = &from;
  m_sources[slot].fileOffset = from.bytesStart(old);
}

// Small pieces wait in memory until they are worth a system call.
void Writer::append(const void* bytes, std::size_t count) {
  // Keeps the order of the bytes: with 60000 waiting and 10000 to come, the 60000 are written
  // first and the 10000 wait. A block above the limit always empties the buffer, so the direct
  // write below lands behind it.
  if (m_waiting.size() + count > worthCalling) writeWaiting();
  const auto* const from = static_cast<const std::uint8_t*>(bytes);
  if (count <= worthCalling) {
    m_waiting.insert(m_waiting.end(), from, from + count);
    return;
  }
  m_target.file().writeAt(from, count, m_written);
  m_written += count;
}

void Writer::writeWaiting() {
  m_target.file().writeAt(m_waiting.data(), m_waiting.size(), m_written);
  m_written += m_waiting.size();
  m_waiting.clear();
}

void Writer::appendPart(std::size_t slot) {
  const Entry& entry = m_entries[slot];
  // Moved into a local variable, so the packed bytes of this part are freed as soon as it is
  // written.
  const Source source = std::move(m_sources[slot]);
  const std::vector<std::uint8_t> head = partHead(entry);
  append(head.data(), head.size());
  if (source.file) {
    // The copy goes straight to the file at m_written, which is right only once the head has left
    // the buffer.
    writeWaiting();
    source.file->copy(source.fileOffset, m_target.file(), m_written, entry.packed);
    m_written += entry.packed;
  }
  if (source.plain) append(source.plain.get(), entry.size);
  for (std::size_t i = 0; i < source.packed.pieces.size(); ++i)
    append(source.packed.bytes[i].get(), source.packed.pieces[i].packed);
}

// ---- the directory ----

std::vector<std::uint8_t> Writer::directory() const {
  std::vector<std::uint8_t> to;
  for (const Entry& entry : m_entries) {
    const std::vector<std::uint8_t> extra = extraFields(entry);
    const bool wide = std::max({entry.size, entry.packed, entry.offset}) >= max32;
    // The 3 stands for "made by Unix". With 0 for DOS, some tools would convert the names, and files would get no
    // permissions.
    const std::uint16_t version = wide ? 45 : 20, madeBy = 3 << 8 | version;
    // The file type and permissions as Unix keeps them; they belong in the upper half of the
    // attributes.
    const std::uint32_t mode = entry.isFolder() ? 040755 : 0100644;
    put(to, entryMark, madeBy, version, entry.flags, entry.method, entry.time, entry.checksum, narrow(entry.packed),
        narrow(entry.size), static_cast<std::uint16_t>(entry.name.size()), static_cast<std::uint16_t>(extra.size()),
        std::uint16_t{0}, std::uint16_t{0}, std::uint16_t{0}, mode << 16, narrow(entry.offset));
    to.insert(to.end(), entry.name.begin(), entry.name.end());
    to.insert(to.end(), extra.begin(), extra.end());
  }
  const std::uint64_t start = m_end, size = to.size(), count = m_entries.size();
  // The limits themselves count as too large, because they serve as marks: 65535 parts already
  // need the 64-bit records.
  if (count >= max16 || start >= max32 || size >= max32) {
    // put writes each value at the width of its type, so the types here make up the layout. The 44
    // is the record's 56 bytes without the mark and the length itself, 4 + 8.
    put(to, end64Mark, std::uint64_t{44}, std::uint16_t{45}, std::uint16_t{45}, 0u, 0u, count, count, size, start);
    // The first 64-bit record directly follows the entries, hence start + size.
    put(to, locator64Mark, 0u, start + size, 1u);
  }
  const auto count16 = static_cast<std::uint16_t>(std::min<std::uint64_t>(count, max16));
  put(to, endMark, std::uint16_t{0}, std::uint16_t{0}, count16, count16, narrow(size), narrow(start), std::uint16_t{0});
  return to;
}

std::shared_ptr<const Reader> Writer::commit(const std::function<void()>& beforeReplace,
                                             std::optional<std::filesystem::file_time_type> fileTime) {
  for (Entry& entry : m_entries) {
    // After this loop m_end is the position of the directory, which directory() and the new reader
    // rely on.
    entry.offset = m_end;
    m_end += headSize(entry) + entry.packed;
  }
  checkEntries(m_entries);  // a package that could not be opened again must not replace a good file
  m_waiting.reserve(std::min<std::uint64_t>(2 * m_end, worthCalling));  // the directory follows the parts
  // The parts are written one after the other. The kernel lets only one thread at a time write to a file, and further
  // threads would spin on its lock.
  for (std::size_t slot = 0; slot < m_entries.size(); ++slot) appendPart(slot);
  const std::vector<std::uint8_t> end = directory();
  append(end.data(), end.size());
  writeWaiting();
  m_target.flush();
  // Must happen before the reader is made, which notes the file's time; a later change would look
  // like one by others.
  if (fileTime) std::filesystem::last_write_time(m_target.temporaryPath(), *fileTime);
  // Made before the replacement, so if this throws, the old file is still in place.
  auto reader = std::make_shared<Reader>(std::move(m_target.file()), m_target.path(), std::move(m_entries), m_end);
  m_target.replace(beforeReplace);
  ::flock(reader->file().descriptor(), LOCK_UN);
  return reader;
}
}
