#include "Platform/Streams/Zip/Extract.h"

#include "Platform/Streams/ZipBlock.h"
#include "Platform/Streams/ZipContent.h"

#include <cerrno>
#include <filesystem>
#include <numeric>
#include <sys/stat.h>

namespace Qv::Zip {
namespace {
// Makes the folders of a part one by one: a link that stands there might lead out of the folder.
void makeFolders(const std::string& folder, const std::string& name) {
  for (std::size_t end = name.find('/'); end != name.npos; end = name.find('/', end + 1)) {
    const std::string path = folder + "/" + name.substr(0, end);
    if (::mkdir(path.c_str(), 0777) == 0) continue;
    struct stat info;
    if (errno != EEXIST) throwSystemError("Creating " + path + " failed");
    if (::lstat(path.c_str(), &info) || !S_ISDIR(info.st_mode)) throw Error(path + " is no folder");
  }
}
}

void extractAll(const Reader& reader, const std::string& folder) {
  std::filesystem::create_directories(folder);
  const std::vector<Entry>& entries = reader.entries();
  std::uint64_t room = std::filesystem::space(folder).available;
  for (const Entry& entry : entries) {
    if (entry.size > room) throw Error("There is not enough room on the disk");
    room -= entry.size;
    makeFolders(folder, entry.name);
  }
  const std::shared_ptr<const Reader> notOwned(std::shared_ptr<void>(), &reader);
  forEachPiece(entries.size(), [&](std::size_t i) {
    if (entries[i].isFolder()) return;
    const ZipContent content = ZipContent::ofEntry(notOwned, entries[i]);
    writeFile(folder + "/" + entries[i].name, content.bytes()->bytes(), content.size, /*mustBeNew*/ true);
  });
}
}
