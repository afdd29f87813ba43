/*
 * Computes a CRC-32 that doesn't depend on the width of wchar_t, by splitting characters above
 * 0xffff into surrogates.
 */
#include "DataModel/Utility/Checksum.h"

#include <boost/crc.hpp>

namespace Qv::Utility {
std::uint32_t checksum(const std::wstring& text) {
  boost::crc_32_type crc;
  const auto add = [&](std::uint32_t unit) {
    crc.process_byte(static_cast<unsigned char>(unit));
    crc.process_byte(static_cast<unsigned char>(unit >> 8));
  };
  for (const wchar_t character : text) {
    const auto code = static_cast<std::uint32_t>(character);
    if (code < 0x10000) {
      add(code);
    } else {
      // 0x1f600 gives 0xd83d and 0xde00, so the bytes 3d d8 00 de.
      add(0xd800 + ((code - 0x10000) >> 10));
      add(0xdc00 + ((code - 0x10000) & 0x3ff));
    }
  }
  return crc.checksum();
}
}
