#pragma once
// The content of a part: an entry of a package file, or bytes in memory. Copies share it. Writing to one part never
// changes what a copy shows.
#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace Qv {
class ZipBlock;
namespace Zip {
class Reader;
struct Entry;
}

struct ZipContent {
  std::shared_ptr<const Zip::Reader> file;  // null for bytes that were written since the package was opened
  const Zip::Entry* entry = nullptr;
  // The bytes that were written; for an entry of a package file, the unpacked bytes while they are needed.
  std::shared_ptr<ZipBlock> block;
  unsigned long long size = 0;
  std::exception_ptr failure;  // why a write has failed; the bytes are incomplete then

  static ZipContent ofEntry(std::shared_ptr<const Zip::Reader> file, const Zip::Entry& entry);
  // The present bytes of the file. Those of a large file take no memory. Empty when the file can't be read, or when
  // `stop`, which is asked between two pieces, returns true.
  static std::optional<ZipContent> ofFile(const std::wstring& path, const std::function<bool()>& stop = {});
  // The same bytes. Unlike this content, the result doesn't keep a replaced package file on the disk.
  ZipContent detached() const;
  // The same bytes in the temporary folder. They stay in memory when that folder can't take them.
  ZipContent spooled() const;
  // A failure, such as a wrong checksum, leaves the file at the path as it was.
  bool extractTo(const std::wstring& path) const;
  bool sameAs(const ZipContent&) const;
  bool isLost() const;  // whether others have written over the bytes, or their disk is gone
  // The bytes, unpacked and checked; throws when they are damaged or when there is no memory for them.
  std::shared_ptr<ZipBlock> bytes() const;
};
}
