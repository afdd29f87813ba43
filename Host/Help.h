#pragma once
#include <string>

namespace Host {
// The text that "help TOPIC" prints: all groups for an empty topic, otherwise a group or a command. False when there is
// no such topic.
bool help(const std::wstring& topic, std::wstring& text);
}
