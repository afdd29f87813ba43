/*
 * Gives each large part its own stretch of a shared temporary file and hands it out as a
 * ZipContent. The spool functions create a Stretch, which reserves the room, then write the bytes
 * and fill in the entry, and finally call contentOf. The content keeps the stretch alive, and the
 * stretch keeps the spool; when they end, first the blocks and then the file are released.
 */
#include "Platform/Streams/Zip/Spool.h"

#include "Platform/Base/PathInfo.h"
#include "Platform/Streams/Zip/Reader.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <fcntl.h>
#include <mutex>
#include <unistd.h>

namespace Qv::Zip {
namespace {
constexpr std::uint64_t alignment = 1 << 16;  // only whole blocks can be given back

File createNameless() {
  std::string path = (PathInfo::temporaryDirectory() / "spool-XXXXXX").string();
  // mkostemp writes the real name into `path`, which unlink then removes. The file lives on until
  // its last descriptor is closed, so even a crash leaves nothing behind.
  File file(::mkostemp(path.data(), O_CLOEXEC));
  if (!file) throwSystemError("Creating a temporary file failed");
  ::unlink(path.c_str());
  return file;
}

struct Spool {
  const Reader reader{createNameless()};
  const pid_t process = ::getpid();  // a forked process shares the file, and must not change it
  // Only grows: freed stretches become holes and their positions aren't used again.
  std::atomic<std::uint64_t> end = 0;
};

std::shared_ptr<Spool> currentSpool() {
  // Neither object is ever destroyed, so contents can still be spooled while the process exits.
  // The weak pointer lets the file go with its last stretch.
  static auto& mutex = *new std::mutex;
  static auto& current = *new std::weak_ptr<Spool>;
  const std::lock_guard lock(mutex);
  std::shared_ptr<Spool> spool = current.lock();
  if (!spool || spool->process != ::getpid()) current = spool = std::make_shared<Spool>();
  return spool;
}

// The stretch of the file that belongs to one part. The bytes that it reserves but doesn't write take no room on the
// disk.
struct Stretch {
  // Rounds up to whole blocks and takes at least one: room 0 gives 65536 bytes, room 65536 gives
  // 131072. Offsets thus stay aligned, and a hole never touches a neighbour.
  Stretch(Entry of, std::uint64_t room) : entry(std::move(of)), length((room / alignment + 1) * alignment) {
    entry.offset = spool->end.fetch_add(length);
  }
  ~Stretch() {
    if (spool->process != ::getpid()) return;
    ::fallocate(file().descriptor(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, static_cast<off_t>(entry.offset),
                static_cast<off_t>(length));
  }
  const File& file() const { return spool->reader.file(); }

  const std::shared_ptr<Spool> spool = currentSpool();
  Entry entry;
  const std::uint64_t length;
};

ZipContent contentOf(const std::shared_ptr<Stretch>& stretch) {
  // The pointer leads to the reader but shares ownership of the stretch, so the bytes stay as long
  // as the reader is held.
  return ZipContent::ofEntry(std::shared_ptr<const Reader>(stretch, &stretch->spool->reader), stretch->entry);
}

// Packs a few samples first, since most large files are images, which are packed already.
bool samplesShrink(const File& source, std::uint64_t size, std::uint8_t* buffer, std::uint8_t* packed) {
  const std::size_t count = std::min<std::uint64_t>(size, 1 << 15);
  // Start, middle and end: for 100000 bytes the samples of 32768 begin at 0, 33616 and 67232. One
  // that shrinks is enough.
  for (const std::uint64_t at : {std::uint64_t{0}, (size - count) / 2, size - count}) {
    source.readAt(buffer, count, at);
    if (packPiece(buffer, count, /*last*/ true, packed) < worthwhile(count)) return true;
  }
  return false;
}
}

ZipContent spoolFile(const File& source, const std::function<bool()>& stop) {
  const std::uint64_t size = source.size(), pieces = (size + pieceSize - 1) / pieceSize;
  const Bytes piece = std::make_unique_for_overwrite<std::uint8_t[]>(pieceSize);
  const Bytes packed = std::make_unique_for_overwrite<std::uint8_t[]>(roomForPiece);
  const bool shrinks = samplesShrink(source, size, piece.get(), packed.get());
  // Reserves the worst case, since the packed size isn't known yet. If anything below throws, the
  // stretch is given back.
  const auto stretch = std::make_shared<Stretch>(Entry(), shrinks ? pieces * roomForPiece : size);
  Entry& entry = stretch->entry;
  entry.size = size;
  entry.time = dosTime();
  entry.method = shrinks ? deflatedMethod : storedMethod;
  for (std::uint64_t i = 0; i < pieces; ++i) {
    if (stop && stop()) throw Error("It was stopped");
    const std::size_t count = std::min<std::uint64_t>(pieceSize, size - i * pieceSize);
    source.readAt(piece.get(), count, i * pieceSize);
    entry.checksum = checksum(piece.get(), count, entry.checksum);
    const std::size_t written = shrinks ? packPiece(piece.get(), count, i + 1 == pieces, packed.get()) : count;
    // entry.packed is the length so far, so the pieces follow each other without gaps and form one
    // deflate stream, of which only the final piece is marked as last.
    stretch->file().writeAt(shrinks ? packed.get() : piece.get(), written, entry.offset + entry.packed);
    entry.packed += written;
    if (shrinks && listsPieces(pieces))
      entry.pieces.push_back({static_cast<std::uint32_t>(written), checksum(piece.get(), count)});
  }
  return contentOf(stretch);
}

ZipContent spoolBytes(const void* bytes, std::size_t count) {
  const auto stretch = std::make_shared<Stretch>(Entry(), count);
  Entry& entry = stretch->entry;
  entry.size = entry.packed = count;
  entry.time = dosTime();
  entry.checksum = checksum(bytes, count);
  stretch->file().writeAt(bytes, count, entry.offset);
  return contentOf(stretch);
}

ZipContent spoolEntry(const Reader& from, const Entry& entry) {
  // The copied entry keeps its method, sizes, checksum and pieces; only the offset is replaced.
  const auto stretch = std::make_shared<Stretch>(entry, entry.packed);
  from.copy(from.bytesStart(entry), stretch->file(), stretch->entry.offset, entry.packed);
  return contentOf(stretch);
}
}
