// Texts in binary streams: an unsigned 32-bit number of bytes, then the bytes in UTF-8. Wide texts are written in the
// same form. Nearly all of them are ASCII, such as every uuid, and need no conversion.
#include "Platform/Streams/Streams.h"

#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/ZipPart.h"

#include <cstring>
#include <limits>

namespace Qv {
namespace {
constexpr std::size_t shortText = 252;

// Reads the count of a text. False, with a count of 0, only at the end of the stream. Throws when the stream holds
// fewer bytes than that, before any memory is taken for them.
bool readCount(const IBinaryReadStream* stream, unsigned int& count) {
  if (!stream->read(count)) return false;
  if (count > stream->size() - stream->position()) throwCorrupt("text");
  return true;
}

// A short text and the number of its bytes, which are written in one call.
struct ShortText {
  char bytes[sizeof(unsigned int) + shortText];
  bool write(IBinaryWriteStream* stream, std::size_t length) {
    const auto count = static_cast<unsigned int>(length);
    std::memcpy(bytes, &count, sizeof count);
    return stream->write(bytes, static_cast<unsigned int>(sizeof count + length));
  }
  char* text() { return bytes + sizeof(unsigned int); }
};
}

const IBinaryReadStream* binary(const IReadStreamBase* stream) {
  return stream && stream->binaryFormat() ? static_cast<const IBinaryReadStream*>(stream) : nullptr;
}

IBinaryWriteStream* binary(IWriteStreamBase* stream) {
  return stream && stream->binaryFormat() ? static_cast<IBinaryWriteStream*>(stream) : nullptr;
}

bool read(const IBinaryReadStream* stream, std::string& text) {
  unsigned int count = 0;
  text.clear();
  if (!readCount(stream, count)) return false;
  text.resize(count);
  return count == 0 || stream->read(text.data(), count);
}

bool write(IBinaryWriteStream* stream, const std::string& text) {
  if (text.size() <= shortText) {
    ShortText out;
    std::memcpy(out.text(), text.data(), text.size());
    return out.write(stream, text.size());
  }
  if (text.size() > std::numeric_limits<unsigned int>::max()) {
    // Hardly any caller looks at the answer, so a part remembers the failure. Other streams can't.
    const Exception tooLong(L"A text is too long to be stored.");
    auto* const part = dynamic_cast<ZipPart*>(stream);
    if (!part) throw tooLong;
    part->fail(std::make_exception_ptr(tooLong));
    return false;
  }
  const auto count = static_cast<unsigned int>(text.size());
  return stream->write(count) && stream->write(text.data(), count);
}

bool read(const IBinaryReadStream* stream, std::wstring& text) {
  unsigned int count = 0;
  if (!readCount(stream, count)) {
    text.clear();
    return false;
  }
  if (count <= shortText) {
    char bytes[shortText], all = 0;
    if (count) stream->read(bytes, count);
    text.resize(count);
    for (unsigned int i = 0; i < count; ++i) {
      text[i] = bytes[i];
      all |= bytes[i];
    }
    if (all < 0) text = ToIString(std::string(bytes, count));
    return true;
  }
  std::string narrow(count, '\0');
  stream->read(narrow.data(), count);
  text = ToIString(narrow);
  return true;
}

bool write(IBinaryWriteStream* stream, const std::wstring& text) {
  if (text.size() <= shortText) {
    ShortText out;
    wchar_t all = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
      out.text()[i] = static_cast<char>(text[i]);
      all |= text[i];
    }
    if (all >= 0 && all < 0x80) return out.write(stream, text.size());
  }
  return write(stream, ToHString(text));
}
}
