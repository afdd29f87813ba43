#pragma once
// Whose thread's work the calling thread does: its own, or that of another one, which waits for it or stands still
// while it begins. What belongs to that thread is then open to this one, to read it and whatever else that work needs.
#include <cstdint>

namespace Qv {
class WorksFor {
public:
  static constexpr std::uint32_t uiThread = 0;
  static std::uint32_t current();  // the other thread's OS::platformThreadId(), or uiThread
  static bool itself();

  explicit WorksFor(std::uint32_t thread);  // until the end of the scope
  ~WorksFor();
  WorksFor(const WorksFor&) = delete;
  WorksFor& operator=(const WorksFor&) = delete;

private:
  const std::uint32_t m_before;
};
}
