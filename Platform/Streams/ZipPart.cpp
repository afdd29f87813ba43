/*
 * Keeps a part's bytes in a block of memory, with one position for reading and writing. Plain
 * reads and writes compare with m_readEnd or m_writeEnd and copy directly. Otherwise readSlowly or
 * writeSlowly gets the block ready under m_contentMutex and sets the limit again. Snapshots and
 * sub-streams share the block, and it is copied when the part is written next. After a save,
 * moveToFile puts a reference to the new file in place of the memory, unless the part has changed.
 */
#include "Platform/Streams/ZipPart.h"

#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/ZipBlock.h"
#include "Platform/Streams/ZipFolder.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace Qv {
namespace {
constexpr std::size_t firstBlock = 4096;  // most parts are small
constexpr auto relaxed = std::memory_order_relaxed;
}

ZipPart::~ZipPart() {
  if (m_parent) m_parent->takeOut(this);
}

unsigned long long ZipPart::size() const { return m_size.load(relaxed); }
bool ZipPart::eof() const { return m_position >= size(); }

// Clamping keeps the position from passing the end, so readSlowly can subtract it from the size
// without wrapping.
unsigned long long ZipPart::seek(unsigned long long fromStart) const {
  m_missed = false;
  return m_position = std::min(fromStart, size());
}

unsigned long long ZipPart::seekToEnd() const { return seek(size()); }

// ---- values ----

inline bool ZipPart::readBytes(void* to, std::size_t count, const char* what) const {
  // Equality counts, so the last read takes the slow way, too, and can release the memory. With 8
  // bytes read in fours, the first read meets a limit of 0 and loads; the second ends at 8 and
  // finishes.
  if (count == 0 || m_position + count >= m_readEnd.load(relaxed)) return readSlowly(to, count, what);
  std::memcpy(to, m_bytes + m_position, count);
  m_position += count;
  return true;
}

// Another thread may start to share the block at any moment, for a save or a copy. It then sets m_writeEnd to zero. It
// takes the memory away only a whole save later, and never while m_writing holds the block. If the value got into a
// block that was already shared, it is written again.
inline bool ZipPart::writeBytes(const void* from, std::size_t count) {
  const unsigned long long end = m_position + count;
  m_writing.store(true, relaxed);
  std::atomic_signal_fence(std::memory_order_seq_cst);
  if (count != 0 && end <= m_writeEnd.load(relaxed)) {
    std::memcpy(m_bytes + m_position, from, count);
    // A limit that became zero during the copy means that a snapshot may hold this block. Position
    // and size then stay, and the slow way repeats the write in a new block.
    if (m_writeEnd.load(relaxed) != 0) {
      m_position = end;
      // This release pairs with the acquire in content(): whoever sees the new size sees the bytes
      // as well.
      if (end > m_size.load(relaxed)) m_size.store(end, std::memory_order_release);
      m_writing.store(false, std::memory_order_release);
      return true;
    }
  }
  m_writing.store(false, std::memory_order_release);
  return writeSlowly(from, count);
}

#define X(T)                                                                                                 \
  bool ZipPart::read(T* values, unsigned int count) const {                                                  \
    const bool found = readBytes(values, count * sizeof(T), #T " block");                                    \
    normalize(values, count);                                                                                \
    return found;                                                                                            \
  }                                                                                                          \
  bool ZipPart::read(T& value) const {                                                                       \
    const bool found = readBytes(&value, sizeof(T), #T);                                                     \
    normalize(&value, 1);                                                                                    \
    return found;                                                                                            \
  }                                                                                                          \
  bool ZipPart::write(const T* values, unsigned int count) { return writeBytes(values, count * sizeof(T)); } \
  bool ZipPart::write(const T& value) { return writeBytes(&value, sizeof(T)); }
QV_STREAM_TYPES(X)
#undef X

// Serves the first read, the last one, and reads that find too few bytes.
bool ZipPart::readSlowly(void* to, std::size_t count, const char* what) const {
  const unsigned long long left = size() - m_position;
  if (count > left) return missedRead(to, count, left, m_missed, what);
  if (count == 0) return true;
  load();
  std::memcpy(to, m_bytes + m_position, count);
  m_position += count;
  m_missed = false;
  if (eof()) finishReading();
  return true;
}

bool ZipPart::writeSlowly(const void* from, std::size_t count) {
  if (count == 0) return true;
  // A failure is noted in the content as well as returned, so a save fails even if the caller
  // ignores the result.
  try {
    makeRoom(m_position + count);
  } catch (const std::exception&) {  // there is no memory, or the bytes to write into are damaged
    fail(std::current_exception());
    return false;
  }
  return writeBytes(from, count);
}

void ZipPart::fail(std::exception_ptr reason) {
  std::lock_guard lock(m_contentMutex);
  m_content.failure = std::move(reason);
}

ZipSubStream* ZipPart::subStream(unsigned long long start, unsigned long long length) const {
  if (start > size() || length > size() - start) throwCorrupt("sub-stream");
  if (m_readEnd.load(relaxed) == 0) load();
  // The stream relies on bytes that don't change, so a later write has to copy the block first.
  if (m_writeEnd.load(relaxed) != 0 || !m_shared) {
    std::lock_guard lock(m_contentMutex);
    m_shared = true;
    m_writeEnd = 0;
  }
  // The stream must take its reference before finishReading, which can drop the part's own. A
  // range up to the end counts as the end of reading, though the position doesn't move.
  auto* stream = new ZipSubStream(m_content.block, m_bytes + start, length);
  if (start + length == size()) finishReading();
  return stream;
}

bool ZipPart::mergeFrom(ZipPart* other) {
  if (!other) return false;
  if (other->size() == 0) return true;
  // The snapshot holds on to the old bytes, so a part can even be merged into itself.
  const ZipContent added = other->content();
  const auto bytes = added.bytes();
  seekToEnd();
  return writeBytes(bytes->bytes(), added.size);
}

// ---- content ----

void ZipPart::refill(std::size_t expectedSize, std::size_t growBy) {
  std::lock_guard lock(m_contentMutex);
  m_content = {};
  m_lent.reset();
  m_bytes = nullptr;
  m_position = m_readEnd = m_writeEnd = m_size = 0;
  m_missed = m_shared = false;
  m_expectedSize = expectedSize;
  m_growBy = growBy;
}

void ZipPart::refill(ZipContent content) {
  refill(0, m_growBy);
  std::lock_guard lock(m_contentMutex);
  m_size = content.size;
  // The giver may still use the same block, so the first write has to copy it.
  m_shared = true;
  m_content = std::move(content);
}

// Unpacks the bytes. They stay in memory until the end has been read, and then as long as sub-streams need them.
void ZipPart::load() const {
  std::unique_lock lock(m_contentMutex);
  unpack(lock);
  m_bytes = m_content.block ? m_content.block->bytes() : nullptr;
  m_readEnd = size();
}

void ZipPart::finishReading() const {
  std::lock_guard lock(m_contentMutex);
  m_readEnd = 0;
  // Bytes without a file exist only in this block and must stay. Others can be unpacked again, or
  // found through m_lent while a sub-stream still holds them.
  if (!m_content.file) return;
  m_lent = m_content.block;
  m_content.block.reset();
  m_bytes = nullptr;
}

void ZipPart::unpack(std::unique_lock<std::mutex>& contentLock) const {
  if (!m_content.file || m_content.block || size() == 0) return;
  std::shared_ptr<ZipBlock> block = m_lent.lock();
  if (!block) {
    // Works on a copy, because moveToFile may change m_content while the lock is open. The size in
    // m_content isn't kept up to date, so the real one is filled in.
    ZipContent packed = m_content;
    packed.size = size();
    contentLock.unlock();  // nobody needs to wait that long
    block = packed.bytes();
    contentLock.lock();
  }
  m_content.block = std::move(block);
}

// Gives the part its own memory, with room for at least `end` bytes.
void ZipPart::makeRoom(unsigned long long end) {
  std::unique_lock lock(m_contentMutex);
  unpack(lock);
  std::shared_ptr<ZipBlock>& block = m_content.block;
  std::size_t capacity = block ? block->capacity() : std::max(m_expectedSize, firstBlock);
  // Growing by at least half saves copying at every small write. From 4096 bytes, with no larger
  // m_growBy, an end of 4100 gives 6144, and an end of 10000 gives 10000.
  if (end > capacity) capacity = std::max<std::size_t>(end, capacity + std::max(m_growBy, capacity / 2));
  if (!block || m_shared) {
    auto own = std::make_shared<ZipBlock>(capacity);
    if (block) std::memcpy(own->bytes(), block->bytes(), size());
    block = std::move(own);
    m_shared = false;
  } else if (capacity > block->capacity()) {
    block->grow(capacity);
  }
  // The file no longer has the part's present bytes. If it stayed set, finishReading would drop
  // the block and the new values with it.
  m_content.file.reset();
  m_content.entry = nullptr;
  m_bytes = block->bytes();
  m_writeEnd = block->capacity();
}

ZipContent ZipPart::content() const {
  std::lock_guard lock(m_contentMutex);
  ZipContent content = m_content;
  // A part with a file is passed on as a reference to that file. Otherwise the block is shared,
  // and the zero limit sends the next write to makeRoom for a new one.
  if (content.file) {
    content.block.reset();
  } else {
    m_shared = true;
    m_writeEnd = 0;
  }
  content.size = m_size.load(std::memory_order_acquire);
  return content;
}

void ZipPart::moveToFile(const ZipContent& saved, const ZipContent& now) {
  std::lock_guard lock(m_contentMutex);
  // A write under way uses m_bytes without the lock, so the memory can't be taken away now; the
  // part simply keeps it.
  if (m_writing.load(std::memory_order_acquire)) return;
  ZipContent current = m_content;
  current.size = size();
  if (!current.sameAs(saved)) return;
  m_content.file = now.file;
  m_content.entry = now.entry;
  // Reads may still go straight to m_bytes. The block stays until finishReading, which drops it
  // now that there is a file.
  if (m_readEnd != 0) return;
  m_lent = m_content.block;
  m_content.block.reset();
  m_bytes = nullptr;
}
}
