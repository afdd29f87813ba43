#pragma once
#include <cstddef>
#include <type_traits>

namespace Qv {
// Most texts are ASCII, which has the same bytes in every encoding used here. The loop checks blocks of a fixed size,
// for which the compiler uses vector instructions.
template <class Text>
bool isAscii(const Text& text) {
  using Char = typename Text::value_type;
  constexpr std::size_t kBlock = 16;
  std::make_unsigned_t<Char> bits = 0;
  const Char *at = text.data(), *end = at + text.size();
  for (; end - at >= static_cast<std::ptrdiff_t>(kBlock); at += kBlock)
    for (std::size_t i = 0; i < kBlock; ++i) bits |= static_cast<std::make_unsigned_t<Char>>(at[i]);
  for (; at != end; ++at) bits |= static_cast<std::make_unsigned_t<Char>>(*at);
  return bits < 0x80;
}
}
