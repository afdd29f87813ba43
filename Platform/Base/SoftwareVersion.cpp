/*
 * Converts versions between text such as 2.5.1, a 64-bit number whose parts take 16, 16 and 32
 * bits, and a 32-bit number whose parts take 8, 8 and 16.
 */
#include "Platform/Base/SoftwareVersion.h"

#include <algorithm>
#include <charconv>
#include <system_error>

namespace Qv::SoftwareVersion {
std::string currentSoftwareVersion() { return QV_VERSION; }

// Needs exactly three decimal numbers joined by dots. The results are written only after the last
// check, so a failed call leaves the caller's variables untouched.
bool parseVersionString(const std::string& text, unsigned& maj, unsigned& min, unsigned& build) {
  unsigned numbers[3] = {};
  const char *at = text.data(), *end = at + text.size();
  for (int i = 0; i < 3; ++i) {
    if (i && (at == end || *at++ != '.')) return false;
    const auto [stop, error] = std::from_chars(at, end, numbers[i]);
    if (error != std::errc()) return false;
    at = stop;
  }
  if (at != end || numbers[0] > 0xFFFF || numbers[1] > 0xFFFF) return false;
  maj = numbers[0], min = numbers[1], build = numbers[2];
  return true;
}

VersionInfo versionInfo(const std::string& text) {
  unsigned maj = 0, min = 0, build = 0;
  return parseVersionString(text, maj, min, build) ? VersionInfo(maj, min, build) : VersionInfo();
}

VersionInfo versionInfo(std::uint32_t legacy) { return {legacy >> 24, legacy >> 16 & 0xFF, legacy & 0xFFFF}; }

// A part too big for its narrower field is capped, so that it can't spill into its neighbour:
// 300.2.70000 becomes 0xFF02FFFF, which is 255.2.65535.
std::uint32_t convert(std::uint64_t version) {
  const auto capped = [](std::uint64_t part, std::uint32_t limit) {
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(part, limit));
  };
  return capped(version >> 48, 0xFF) << 24 | capped(version >> 32 & 0xFFFF, 0xFF) << 16 |
         capped(version & 0xFFFFFFFF, 0xFFFF);
}

std::string versionString(std::uint64_t version) {
  return std::to_string(version >> 48) + "." + std::to_string(version >> 32 & 0xFFFF) + "." +
         std::to_string(version & 0xFFFFFFFF);
}
}
