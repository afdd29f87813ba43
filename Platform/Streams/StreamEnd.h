#pragma once
// What binary streams do when a read finds too little.
#include <cstddef>
#include <cstring>
#include <string>

namespace Qv {
[[noreturn]] void throwCorruptFile(const std::string& code);  // users read the same whatever the code
[[noreturn]] void throwCorrupt(const char* what);             // what was read

// With nothing left a read answers false and an empty value, once. All else means a damaged file, and throws.
bool missedRead(void* value, std::size_t count, unsigned long long left, bool& missed, const char* what);

// A stored byte other than 0 and 1 is true as well, but no valid bool.
template <class T>
void normalize(T*, std::size_t) {}
inline void normalize(bool* values, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) {
    unsigned char byte;
    std::memcpy(&byte, values + i, 1);
    values[i] = byte != 0;
  }
}
}
