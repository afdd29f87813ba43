#pragma once
// The checksum by which dumps are compared.
#include <cstdint>
#include <string>

namespace Qv::Utility {
std::uint32_t checksum(const std::wstring& text);  // CRC-32 of the text in UTF-16, low byte first
}
