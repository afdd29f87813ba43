#pragma once
// With these two classes, one function can describe the fields of a manifest for both reading and writing. The call
// fields(value) reads the value or writes it. Numbers of items are u32, and a uuid is stored as the text that
// fromUuid() returns.
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/Streams.h"

#include <map>
#include <utility>
#include <vector>

namespace Qv {
class ManifestReader {
public:
  static constexpr bool reads = true;
  explicit ManifestReader(const IBinaryReadStream* stream) : m_pStream(stream) { stream->seek(0); }

  void operator()(bool& value) { check(m_pStream->read(value)); }
  void operator()(unsigned& value) { check(m_pStream->read(value)); }
  void operator()(uint64& value) { check(m_pStream->read(value)); }
  void operator()(std::string& value) { check(read(m_pStream, value)); }
  void operator()(std::wstring& value) { check(read(m_pStream, value)); }
  void operator()(boost::uuids::uuid& value) {  // a narrow text and a wide text are stored in the same way
    check(read(m_pStream, m_text));
    value = fromString(m_text);
  }
  template <class T, class Item>
  void list(std::vector<T>& values, Item item) {
    values.resize(count());
    for (T& value : values) item(value);
  }
  template <class Map>
  void map(Map& values) {
    std::pair<typename Map::key_type, typename Map::mapped_type> value;
    for (unsigned left = count(); left > 0; --left) {
      (*this)(value.first);
      (*this)(value.second);
      values[value.first] = value.second;
    }
  }

private:
  static void check(bool read) {
    if (!read) throwCorrupt("a manifest");
  }
  unsigned count() {  // each item has at least four bytes, so a larger count than the stream allows is an error
    unsigned count = 0;
    (*this)(count);
    check(count <= (m_pStream->size() - m_pStream->position()) / 4);
    return count;
  }

  const IBinaryReadStream* const m_pStream;
  std::string m_text;
};

class ManifestWriter {
public:
  static constexpr bool reads = false;
  explicit ManifestWriter(IBinaryWriteStream* stream) : m_pStream(stream) { stream->seek(0); }

  void operator()(const bool& value) { m_pStream->write(value); }
  void operator()(const unsigned& value) { m_pStream->write(value); }
  void operator()(const uint64& value) { m_pStream->write(value); }
  void operator()(const std::string& value) { write(m_pStream, value); }
  void operator()(const std::wstring& value) { write(m_pStream, value); }
  void operator()(const boost::uuids::uuid& value) { write(m_pStream, HStringfromUuid(value)); }
  template <class T, class Item>
  void list(std::vector<T>& values, Item item) {
    (*this)(static_cast<unsigned>(values.size()));
    for (T& value : values) item(value);
  }
  template <class Map>
  void map(const Map& values) {
    (*this)(static_cast<unsigned>(values.size()));
    for (const auto& [key, value] : values) {
      (*this)(key);
      (*this)(value);
    }
  }

private:
  IBinaryWriteStream* const m_pStream;
};
}
