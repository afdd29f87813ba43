#pragma once
// The behaviour of binary streams when a read finds too few bytes.
#include <cstddef>
#include <cstring>
#include <string>

namespace Qv {
[[noreturn]] void throwCorruptFile(const std::string& code);  // users see the same message whatever the code
[[noreturn]] void throwCorrupt(const char* what);             // `what` names the value that was read

// Called when a read finds too little. The first read at the end of the stream returns false and an empty value. Any
// other one means a damaged file, and throws.
bool missedRead(void* value, std::size_t count, unsigned long long left, bool& missed, const char* what);

// Makes stored bytes valid bools: any byte except 0 is true.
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
