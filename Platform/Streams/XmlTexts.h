#pragma once
// Values as texts in XML, and back.
#include <string>
#include <string_view>

namespace Qv {
// XML can't hold every text: zero bytes, most control characters and bytes that are no UTF-8 are written as pairs of
// characters that Unicode keeps free for such uses.
bool isXmlText(std::string_view text);  // it can be written as it is
std::string toXmlText(std::string_view anyBytes);
std::string fromXmlText(std::string stored);

// For the numbers and bool of QV_STREAM_TYPES, whatever the locale: decimal, float and double with the 9 and 17 digits
// that give them back. A read also takes a sign and, for a bool, "true" and "false". It answers false when the text is
// no such number.
template <class T>
std::string numberToText(T value);
template <class T>
bool numberFromText(std::string_view text, T& value);
}
