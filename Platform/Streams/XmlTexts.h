#pragma once
// Values as texts in XML, and back.
#include <string>
#include <string_view>

namespace Qv {
// XML can't hold every text: zero bytes, most control characters and bytes that are no UTF-8 are written as pairs of
// characters that Unicode keeps free for such uses.
bool isXmlText(std::string_view text);  // whether the text can be written as it is
std::string toXmlText(std::string_view anyBytes);
std::string fromXmlText(std::string stored);

// The numbers and bool of QV_STREAM_TYPES as texts, whatever the locale. A float has 9 digits and a double 17, so that
// a read gives the same value back. A read also takes a sign and, for a bool, "true" and "false". It returns false for
// any other text.
template <class T>
std::string numberToText(T value);
template <class T>
bool numberFromText(std::string_view text, T& value);
}
