/*
 * Writes the parts of a package into new files below a folder. Checking the room and making the
 * folders come first, part by part in one loop, so that the parallel unpacking finds its folders
 * in place. A part is extracted straight from its package if possible, or else written from a
 * block in memory.
 */
#include "Platform/Streams/Zip/Extract.h"

#include "Platform/Streams/MadeFiles.h"
#include "Platform/Streams/ZipBlock.h"
#include "Platform/Streams/ZipContent.h"

#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <numeric>
#include <sys/stat.h>
#include <unistd.h>

namespace Qv::Zip {
namespace {
// Makes the folders of a part one by one, since an existing link among them might lead out of `folder`.
void makeFolders(const std::string& folder, const std::string& name) {
  // Takes the name up to each slash: "a/b/c.txt" makes "a" and then "a/b".
  for (std::size_t end = name.find('/'); end != name.npos; end = name.find('/', end + 1)) {
    const std::string path = folder + "/" + name.substr(0, end);
    if (::mkdir(path.c_str(), 0777) == 0) {
      MadeFiles::note(path);
      continue;
    }
    struct stat info;
    if (errno != EEXIST) throwSystemError("Creating " + path + " failed");
    if (::lstat(path.c_str(), &info) || !S_ISDIR(info.st_mode)) throw Error(path + " is no folder");
  }
}
}

void extractToNewFile(const ZipContent& content, const std::string& path) {
  // With O_EXCL, an existing file or link at the path is a failure, so the unlink below removes
  // only what this call has made.
  const File file(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
  if (!file) throwSystemError("Creating " + path + " failed");
  try {
    if (content.failure) std::rethrow_exception(content.failure);
    if (content.file && content.file->extract(*content.entry, file)) return;
    if (const std::shared_ptr<ZipBlock> block = content.bytes()) file.writeAt(block->bytes(), content.size, 0);
  } catch (...) {
    ::unlink(path.c_str());  // half a file looks like a whole one
    throw;
  }
}

void extractAll(const Reader& reader, const std::string& folder) {
  std::filesystem::create_directories(folder);
  const std::vector<Entry>& entries = reader.entries();
  std::uint64_t room = std::filesystem::space(folder).available;
  for (const Entry& entry : entries) {
    // Compares before it subtracts, since the unsigned room would wrap. With 100 bytes free, a
    // part of 60 leaves 40, and a next one of 50 throws.
    if (entry.size > room) throw Error("There is not enough room on the disk");
    room -= entry.size;
    makeFolders(folder, entry.name);
  }
  // Points to the reader but owns nothing, so the reader must outlive it.
  const std::shared_ptr<const Reader> notOwned(std::shared_ptr<void>(), &reader);
  forEachPiece(entries.size(), [&](std::size_t i) {
    if (entries[i].isFolder()) return;
    const std::string path = folder + "/" + entries[i].name;
    extractToNewFile(ZipContent::ofEntry(notOwned, entries[i]), path);
    MadeFiles::note(path);
  });
}
}
