#pragma once
// A package file as it was when it was opened: it may be replaced or deleted meanwhile, the bytes stay. When its disk
// was away for a moment, it is opened again. Free for all threads. Not mapped into memory: a file cut short by others
// must not kill the process.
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
  explicit Reader(const std::string& path);  // reads the directory; throws when it doesn't fit the file
  Reader(File file, std::string path, std::vector<Entry> entries, std::uint64_t directoryStart);  // one just written
  explicit Reader(File spool)
      : m_file(std::move(spool)), m_bSpool(true) {}  // packed bytes without heads or a directory

  const File& file() const { return m_file; }
  bool isSpool() const { return m_bSpool; }
  const std::vector<Entry>& entries() const { return m_entries; }
  const std::timespec& time() const { return m_fileTime; }  // of the last change before it was opened
  // Whether the file at the path is still the one that was opened, and nobody has written into it. An identical file is
  // as good, and is read from then on.
  bool isAt(const std::string& path) const;
  bool changedByOthers() const;                     // written into since it was opened, or gone with its disk
  std::uint64_t bytesStart(const Entry&) const;     // of the packed bytes
  void read(const Entry&, std::uint8_t* to) const;  // unpacks entry.size bytes and checks them
  // The same into a file, piece by piece. False when the part can only be read as a whole.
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
  std::string m_path;  // where to look for it when its disk was away
  mutable std::atomic<bool> m_isGone = false;
  const bool m_bSpool = false;
  std::uint64_t m_fileSize = 0;
  std::timespec m_fileTime{};
  std::uint64_t m_directoryStart = 0;
  std::vector<Entry> m_entries;
};
}
