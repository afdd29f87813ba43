#pragma once
#include <string>

namespace Host {
// What "help TOPIC" prints: all groups for an empty topic, else a group or a command. False: there is no such thing.
bool help(const std::wstring& topic, std::wstring& text);
}
