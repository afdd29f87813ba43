#pragma once
#include <cstdint>
#include <string>

namespace Qv {
enum class CreateVersionStatus : std::uint32_t { eCancelled, eFailed, eSuccessful };

class CreateVersionUtil {
public:
  // Sends the analytics event that tells how the user's command to create a version ended.
  static void addAnalyticsReport(CreateVersionStatus, std::wstring errorType);
};
}
