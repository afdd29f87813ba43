#pragma once
// A scope in which a migration changes an asset or a document. Transactions record none of these changes, so no undo or
// abort can take back half a migration. Events are fired and observers told as usual.

namespace Qv {
class Unrecorded {
public:
  explicit Unrecorded(unsigned& depth) : m_depth(depth) { ++depth; }
  ~Unrecorded() { --m_depth; }
  Unrecorded(const Unrecorded&) = delete;
  Unrecorded& operator=(const Unrecorded&) = delete;

private:
  unsigned& m_depth;
};
}
