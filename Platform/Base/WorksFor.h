#pragma once
// Tells for which thread the calling thread works: for itself, or for another one that waits for the work, or at least
// stands still while it begins. The calling thread may then read what belongs to the other one, and do with it whatever
// else the work needs.
#include <cstdint>

namespace Qv {
class WorksFor {
public:
  static constexpr std::uint32_t uiThread = 0;
  static std::uint32_t current();  // uiThread, or else that thread's OS::platformThreadId()
  static bool itself();

  explicit WorksFor(std::uint32_t thread);  // until the end of the scope
  ~WorksFor();
  WorksFor(const WorksFor&) = delete;
  WorksFor& operator=(const WorksFor&) = delete;

private:
  const std::uint32_t m_before;
};
}
