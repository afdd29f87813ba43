#pragma once
// The scope in which a migration changes an asset or a document. Transactions record nothing of it meanwhile, so no
// undo or abort takes half a migration back. Events and observers are told as ever.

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
