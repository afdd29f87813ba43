#pragma once
#include "Platform/Base/Time.h"

#include <atomic>
#include <optional>
#include <string>

namespace Qv {
// The log of the work with relationship graphs. It is off at the start. Its lines go to Utility::outputMessage. Any
// thread may write to it.
class RelationshipGraphLogger {
public:
  static void enableLogging(bool verbose);
  static void disableLogging();
  static bool isLoggingEnabled() { return m_bEnableLogging; }
  static bool isVerboseLoggingEnabled() { return m_bEnableVerboseLog; }

  static void log(const std::wstring& text);
  // Appends the timer's seconds to the text. A verbose line is written only to a verbose log.
  static void log(const std::wstring& text, std::optional<Utility::timer>, bool verbose);

private:
  static std::atomic<bool> m_bEnableLogging;
  static std::atomic<bool> m_bEnableVerboseLog;
};
}
