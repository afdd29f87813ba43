#pragma once
// Writes a new package beside the target, which it replaces at the end.
#include "Platform/Streams/Zip/AsideFile.h"
#include "Platform/Streams/Zip/Format.h"
#include "Platform/Streams/Zip/Reader.h"

#include <atomic>
#include <memory>
#include <string>
#include <vector>

namespace Qv::Zip {
class Writer {
public:
  Writer(const std::string& path, std::size_t parts);  // without a commit nothing remains

  // Any thread, each slot once. The directory keeps the order of the slots; the bytes lie as they got ready.
  void add(std::size_t slot, std::string name, const std::uint8_t* bytes, std::size_t count);
  void copy(std::size_t slot, std::string name, const Reader& from, const Entry& entry);  // packed as it is there

  std::shared_ptr<const Reader> commit();  // when every slot is filled

private:
  std::uint64_t startPart(std::size_t slot, Entry entry);
  std::vector<std::uint8_t> directory() const;

  AsideFile m_target;
  std::atomic<std::uint64_t> m_end = 0;
  std::vector<Entry> m_entries;
  std::uint32_t m_time = 0;
};
}
