#pragma once
// What XML allows as a name.
#include <string>

namespace Qv {
bool isXmlName(const std::wstring& text);
bool isSimpleXmlName(const std::string& text);  // ASCII letters and digits, as nearly all are
bool isPlainXmlName(const std::wstring& text);  // a name that xmlName leaves alone
}
