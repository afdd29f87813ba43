#pragma once
// Names of folders and parts in a package file. A user may call a design "1/2 inch" or "..".
#include <string>
#include <string_view>

namespace Qv {
std::string toEntryName(const std::wstring& name);  // characters that a path can't hold become '%' and two hex digits
std::wstring fromEntryName(std::string_view step);  // turns back only what toEntryName has changed
}
