#pragma once
// The undone list of a transaction. The next change to redo stands first, so this vector grows at its front.
#include "DataModel/Transactions/Change.h"

#include <algorithm>

namespace Qv {
class UndoneChanges {
public:
  std::span<const Change> all() const { return std::span(m_changes).subspan(m_first); }
  bool empty() const { return m_first == m_changes.size(); }

  void pushFront(const Change& change) {
    if (m_first == 0) {
      m_first = std::max<std::size_t>(m_changes.size(), 4);
      m_changes.insert(m_changes.begin(), m_first, Change());
    }
    m_changes[--m_first] = change;
  }
  Change popFront() {
    const Change front = m_changes[m_first++];
    if (empty()) *this = {};
    return front;
  }
  bool remove(const Change& change) {
    const auto found = find(change);
    if (found == m_changes.end()) return false;
    m_changes.erase(found);
    return true;
  }
  std::vector<Change> takeFrom(const Change& first) {  // takes out that change and all after it
    const auto found = find(first);
    const std::vector<Change> taken(found, m_changes.end());
    m_changes.erase(found, m_changes.end());
    return taken;
  }

private:
  std::vector<Change>::iterator find(const Change& change) {
    return std::find(m_changes.begin() + m_first, m_changes.end(), change);
  }

  std::vector<Change> m_changes;
  std::size_t m_first = 0;  // the entries before this index are free
};
}
