#pragma once
// Writes a new package beside the target, which it replaces at the end.
#include "Platform/Streams/Zip/AsideFile.h"
#include "Platform/Streams/Zip/Deflate.h"
#include "Platform/Streams/Zip/Format.h"
#include "Platform/Streams/Zip/Reader.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace Qv::Zip {
class Writer {
public:
  Writer(const std::string& path, std::size_t parts);  // if nothing is committed, no file stays

  // Any thread may call these two functions, once for each slot. They only pack the parts, and commit() writes them in
  // the order of the slots, on which other tools rely. A reader whose parts are copied must live until then.
  void add(std::size_t slot, std::string name, std::shared_ptr<const std::uint8_t> bytes, std::size_t count);
  void copy(std::size_t slot, std::string name, const Reader& from, const Entry& entry);  // copies the packed bytes
  // Call it when every slot is filled. Without a time the file has the present one.
  std::shared_ptr<const Reader> commit(const std::function<void()>& beforeReplace,
                                       std::optional<std::filesystem::file_time_type> fileTime);

private:
  struct Source {  // Where the bytes of a part come from. At most one of the three is set.
    std::shared_ptr<const std::uint8_t> plain;
    Packed packed;
    const Reader* file = nullptr;
    std::uint64_t fileOffset = 0;
  };
  void append(const void* bytes, std::size_t count);
  void writeWaiting();
  void appendPart(std::size_t slot);
  std::vector<std::uint8_t> directory() const;

  AsideFile m_target;
  std::uint64_t m_written = 0;          // the number of bytes that are in the file
  std::vector<std::uint8_t> m_waiting;  // the bytes that come after those
  std::uint64_t m_end = 0;              // the position at which the parts end
  std::vector<Entry> m_entries;
  std::vector<Source> m_sources;
  std::uint32_t m_time = 0;
};
}
