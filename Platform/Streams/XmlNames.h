#pragma once
// Tells which texts XML allows as names.
#include <string>

namespace Qv {
bool isXmlName(const std::wstring& text);
// Whether the text has only ASCII letters and digits, as nearly all names have.
bool isSimpleXmlName(const std::string& text);
bool isPlainXmlName(const std::wstring& text);  // a name that xmlName leaves alone
}
