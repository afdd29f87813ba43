#pragma once
// Tells for which thread the calling thread works. Usually, a thread works for itself. A worker works for a thread that
// waits for it, or at least stands still while the work begins. So the worker may read what belongs to that thread, and
// do with it whatever else the work needs.
#include <cstdint>

namespace Qv {
class WorksFor {
public:
  static constexpr std::uint32_t uiThread = 0;
  static std::uint32_t current();  // OS::platformThreadId() of that thread, or uiThread
  static bool itself();

  explicit WorksFor(std::uint32_t thread);  // until the end of the scope
  ~WorksFor();
  WorksFor(const WorksFor&) = delete;
  WorksFor& operator=(const WorksFor&) = delete;

private:
  const std::uint32_t m_before;
};
}
