#pragma once
// The observers of entities that don't exist at the moment: the document has deleted them and may bring them back, or
// they aren't loaded yet. This class only finds the observers. The EntitySubjects of an observer tell whether it still
// observes the entity.
#include "DataModel/Refs/PassiveRef.h"

#include <map>
#include <set>
#include <utility>
#include <vector>

namespace Qv {
class WaitingObservers {
public:
  using Key = std::pair<Segment*, uint64>;  // the segment and id of an entity
  bool isEmpty() const { return m_bySubject.empty(); }
  void add(const Key& subject, const Key& observer) {
    Observers& observers = m_bySubject[subject];
    if (observers.known.insert(observer).second) observers.inOrder.push_back(observer);
  }
  std::vector<Key> take(const Key& subject) {
    const auto waiting = m_bySubject.extract(subject);
    return waiting ? std::move(waiting.mapped().inOrder) : std::vector<Key>();
  }
  std::vector<uint64> subjectsIn(Segment* segment) const {
    std::vector<uint64> ids;
    for (auto i = m_bySubject.lower_bound({segment, 0}); i != m_bySubject.end() && i->first.first == segment; ++i)
      ids.push_back(i->first.second);
    return ids;
  }

private:
  struct Observers {
    std::vector<Key> inOrder;
    std::set<Key> known;
  };
  std::map<Key, Observers> m_bySubject;
};
}
