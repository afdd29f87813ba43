#include "Platform/Streams/XmlTexts.h"

#include "Platform/Streams/Streams.h"

#include <charconv>
#include <cstdint>
#include <iterator>
#include <system_error>
#include <type_traits>

namespace Qv {
namespace {
// A byte that XML can't hold is written as two characters: U+FDD0 plus its high half, then U+FDE0 plus its low half.
// Both begin with kStart in UTF-8. The last byte of each is kHighHalf or kLowHalf plus the half.
constexpr unsigned char kHighHalf = 0x90, kLowHalf = 0xA0;
constexpr std::string_view kStart = "\xEF\xB7";
constexpr std::size_t kPair = 6;

// The number of bytes of the text's first character; 0 when XML can't hold the character as it is.
std::size_t lengthOfFirst(std::string_view text) {
  const auto byte = [&](std::size_t i) { return i < text.size() ? static_cast<unsigned char>(text[i]) : 0u; };
  const unsigned first = byte(0);
  if (first < 0x80) return first >= ' ' || first == '\t' || first == '\n' || first == '\r';
  if (first < 0xC2 || first > 0xF4) return 0;
  const std::size_t length = first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
  std::uint32_t character = first & (0x7Fu >> length);
  for (std::size_t i = 1; i < length; ++i) {
    if ((byte(i) & 0xC0) != 0x80) return 0;
    character = character << 6 | (byte(i) & 0x3F);
  }
  const bool isOverlong = character < (length == 2 ? 0x80u : length == 3 ? 0x800u : 0x10000u);
  const bool isSurrogate = (character & 0xFFFFF800) == 0xD800;
  const bool isOurs = character >= 0xFDD0 && character <= 0xFDEF;
  return isOverlong || isSurrogate || isOurs || character == 0xFFFE || character == 0xFFFF || character > 0x10FFFF
             ? 0
             : length;
}

// The number of plain characters at the start of the text. Nearly all texts have only plain characters.
std::size_t lengthOfPlain(std::string_view text) {
  std::size_t length = 0;
  while (length < text.size() && text[length] >= ' ') ++length;  // also ends at bytes above 0x7F: a char is signed
  return length;
}
}

bool isXmlText(std::string_view text) {
  for (text.remove_prefix(lengthOfPlain(text)); !text.empty(); text.remove_prefix(lengthOfPlain(text))) {
    const std::size_t length = lengthOfFirst(text);
    if (length == 0) return false;
    text.remove_prefix(length);
  }
  return true;
}

std::string toXmlText(std::string_view anyBytes) {
  std::string text;
  for (std::string_view rest = anyBytes; !rest.empty();) {
    const std::size_t length = lengthOfFirst(rest);
    if (length == 0) {
      const auto byte = static_cast<unsigned char>(rest[0]);
      text.append(kStart) += static_cast<char>(kHighHalf + (byte >> 4));
      text.append(kStart) += static_cast<char>(kLowHalf + (byte & 15));
    }
    text += rest.substr(0, length);
    rest.remove_prefix(length ? length : 1);
  }
  return text;
}

std::string fromXmlText(std::string stored) {
  std::size_t at = stored.find(kStart), done = 0;
  if (at == stored.npos) return stored;
  std::string text;
  const auto half = [&](std::size_t place, unsigned char from) {
    return static_cast<unsigned>(static_cast<unsigned char>(stored[place + kStart.size()]) - from);
  };
  for (; at != stored.npos && at + kPair <= stored.size(); at = stored.find(kStart, at + 1)) {
    const std::size_t second = at + kPair / 2;
    if (stored.compare(second, kStart.size(), kStart) != 0) continue;
    const unsigned high = half(at, kHighHalf), low = half(second, kLowHalf);
    if (high > 15 || low > 15) continue;
    text.append(stored, done, at - done) += static_cast<char>(high << 4 | low);
    done = at + kPair;
    at = done - 1;
  }
  return text.append(stored, done);
}

template <class T>
std::string numberToText(T value) {
  char text[32];
  std::to_chars_result end{};
  if constexpr (std::is_same_v<T, bool>)
    return value ? "1" : "0";
  else if constexpr (std::is_floating_point_v<T>)
    end = std::to_chars(text, std::end(text), value, std::chars_format::general, sizeof(T) == sizeof(float) ? 9 : 17);
  else
    end = std::to_chars(text, std::end(text), +value);
  return {text, end.ptr};
}

template <class T>
bool numberFromText(std::string_view text, T& value) {
  if constexpr (std::is_same_v<T, bool>) {
    value = text == "1" || text == "true";
    return value || text == "0" || text == "false";
  } else if constexpr (std::is_same_v<T, char>) {
    signed char number = 0;
    const bool isNumber = numberFromText(text, number);
    value = static_cast<char>(number);
    return isNumber;
  } else {
    const bool isNegated = std::is_unsigned_v<T> && text.size() > 1 && text[0] == '-';  // "-1" is the largest value
    if (isNegated || (text.size() > 1 && text[0] == '+' && text[1] != '-')) text.remove_prefix(1);
    const auto [stop, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if constexpr (std::is_unsigned_v<T>)
      if (isNegated) value = static_cast<T>(0 - value);
    return error == std::errc() && stop == text.data() + text.size();
  }
}

#define X(T)                               \
  template std::string numberToText<T>(T); \
  template bool numberFromText<T>(std::string_view, T&);
QV_STREAM_TYPES(X)
#undef X
}
