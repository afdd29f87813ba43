#pragma once
#include <string>

namespace Host {
// Gives what "help TOPIC" prints: all groups for an empty topic, else a group or a command. False when there is no such
// topic.
bool help(const std::wstring& topic, std::wstring& text);
}
