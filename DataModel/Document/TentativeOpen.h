#pragma once
// Use an object of this class while you open documents that may turn out to be useless. Unless keep() was called, the
// destructor closes all documents that were opened meanwhile and that nothing else locks. Other documents stay open,
// even if only the new ones reference them.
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
