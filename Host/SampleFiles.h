#pragma once
#include <string>

namespace Host {
// Writes a file that the built-in tests only read. Other names are left alone: a test may be about to write them.
void makeSampleFile(const std::wstring& name, const std::wstring& path);
}
