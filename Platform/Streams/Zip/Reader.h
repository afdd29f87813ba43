#pragma once
// A package file as it was when it was opened: it may be replaced or deleted meanwhile, the bytes stay. When its disk
// was away for a moment, it is opened again. Any thread may use it. The file is not mapped into memory, since it would
// kill the process if others cut it short.
#include "Platform/Streams/Zip/File.h"
#include "Platform/Streams/Zip/Format.h"

#include <atomic>
#include <ctime>
#include <string>
#include <sys/stat.h>
#include <vector>

namespace Qv::Zip {
class Reader {
public:
  // Reads the directory of the package; throws when the directory doesn't fit the file.
  explicit Reader(const std::string& path);
  // Makes a reader for a file that has just been written.
  Reader(File file, std::string path, std::vector<Entry> entries, std::uint64_t directoryStart);
  explicit Reader(File spool)
      : m_file(std::move(spool)), m_bSpool(true) {}  // packed bytes without heads or a directory

  const File& file() const { return m_file; }
  bool isSpool() const { return m_bSpool; }
  const std::vector<Entry>& entries() const { return m_entries; }
  const std::timespec& time() const { return m_fileTime; }  // the time of the last change before the file was opened
  // Whether the file at the path is still the one that was opened, and nobody has written into it. If another file with
  // the same content is there, the answer is true, and the reader goes on with that file.
  bool isAt(const std::string& path) const;
  bool changedByOthers() const;  // whether others have written into the file since it was opened, or its disk is gone
  std::uint64_t bytesStart(const Entry&) const;     // the position of the packed bytes
  void read(const Entry&, std::uint8_t* to) const;  // unpacks entry.size bytes and checks them
  // Unpacks the part into a file, piece by piece. False when the part can only be read as a whole.
  bool extract(const Entry&, const File& to) const;
  void copy(std::uint64_t at, const File& to, std::uint64_t toAt, std::uint64_t count) const;  // packed bytes

private:
  struct Directory {
    std::uint64_t start = 0, size = 0, count = 0;
  };
  void noteTime(const struct stat&);
  void readAt(void* to, std::size_t count, std::uint64_t at) const;
  template <class Read>
  void readAgainIfGone(const Read&) const;
  bool takeUp(const std::string& path) const;
  bool isAsOpened(const struct stat&) const;
  Directory findDirectory(const std::vector<std::uint8_t>& tail) const;
  void readDirectory(const Directory&, const std::vector<std::uint8_t>& tail);
  void checkSizes(const Entry&) const;
  std::uint64_t bytesStart(const Entry&, const std::uint8_t* head) const;
  bool readSmall(const Entry&, std::uint8_t* to) const;
  void readWhole(const Entry&, std::uint64_t at, std::uint8_t* to) const;
  bool readPiece(const Entry&, std::size_t index, std::uint64_t at, std::uint8_t* to) const;
  bool readPieces(const Entry&, std::uint64_t at, std::uint8_t* to) const;

  File m_file;
  std::string m_path;  // the path to open again when the disk was away for a while
  mutable std::atomic<bool> m_isGone = false;
  const bool m_bSpool = false;
  std::uint64_t m_fileSize = 0;
  std::timespec m_fileTime{};
  std::uint64_t m_directoryStart = 0;
  std::vector<Entry> m_entries;
};
}
