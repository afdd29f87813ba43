#pragma once
// What a part holds: an entry of a package file, or memory. Copies share it; no write changes what a copy shows.
#include <memory>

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
  bool failed = false;  // a write found no memory: the bytes are incomplete

  static ZipContent ofEntry(std::shared_ptr<const Zip::Reader> file, const Zip::Entry& entry);
  bool sameAs(const ZipContent&) const;
  std::shared_ptr<ZipBlock> bytes() const;  // unpacked and checked; throws when they are damaged or find no memory
};
}
