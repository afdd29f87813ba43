#pragma once
// What a part holds: an entry of a package file, or memory. Copies share it; no write changes what a copy shows.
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
  std::shared_ptr<const Zip::Reader> file;  // null: written since
  const Zip::Entry* entry = nullptr;
  std::shared_ptr<ZipBlock> block;  // the bytes written; for an entry the unpacked ones, while needed
  unsigned long long size = 0;
  std::exception_ptr failure;  // why a write has failed: the bytes are incomplete

  static ZipContent ofEntry(std::shared_ptr<const Zip::Reader> file, const Zip::Entry& entry);
  // The bytes that the file has now; those of a large one take no memory. None when it can't be read, or when `stop`,
  // which is asked between two pieces, answers true.
  static std::optional<ZipContent> ofFile(const std::wstring& path, const std::function<bool()>& stop = {});
  ZipContent detached() const;  // the same bytes, which don't keep a replaced package file on the disk
  ZipContent spooled() const;   // the same bytes in the temporary folder, or in memory still when that takes none
  bool extractTo(const std::wstring& path) const;  // a failure, such as a wrong checksum, leaves the path as it was
  bool sameAs(const ZipContent&) const;
  bool isLost() const;                      // written over by others, or gone with its disk
  std::shared_ptr<ZipBlock> bytes() const;  // unpacked and checked; throws when they are damaged or find no memory
};
}
