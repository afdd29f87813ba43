#pragma once
// What XML allows as a name.
#include <string>

namespace Qv {
bool isXmlName(const std::wstring& text);
bool isPlainXmlName(const std::wstring& text);                   // a name that xmlName leaves alone
}
