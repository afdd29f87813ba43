#include "Platform/Streams/StreamEnd.h"

#include "Platform/Base/Status.h"

#include <cstring>
#include <string>

namespace Qv {
void throwCorruptFile(const std::string& code) {
  throw Exception(L"The file you are trying to open is corrupt! The current operation will be aborted!", code);
}

void throwCorrupt(const char* what) { throwCorruptFile(std::string("Reading failed: ") + what); }

bool missedRead(void* value, std::size_t count, unsigned long long left, bool& missed, const char* what) {
  if (left != 0 || missed) throwCorrupt(what);
  missed = true;
  std::memset(value, 0, count);
  return false;
}
}
