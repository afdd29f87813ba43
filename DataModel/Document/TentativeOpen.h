#pragma once
// A scope for opening documents that may turn out to be of no use. Unless they are kept, its end closes those that were
// opened meanwhile and that nothing else locks. Documents that were open before stay open, even when the new ones were
// the only ones to reference them.
#include <cstdint>

namespace Qv {
class TentativeOpen {
public:
  TentativeOpen();
  ~TentativeOpen();
  TentativeOpen(const TentativeOpen&) = delete;
  TentativeOpen& operator=(const TentativeOpen&) = delete;

  void keep() { m_bKept = true; }

private:
  const std::uint64_t m_registrationsBefore;
  bool m_bKept = false;
};
}
