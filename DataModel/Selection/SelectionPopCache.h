#pragma once
#include "DataModel/Selection/LogicalSelection.h"

#include <map>
#include <unordered_map>

namespace Qv {
// Remembers the results of pops, so that a filtering pass makes each ancestor once. It keeps the popped selections and
// their ancestors alive.
class SelectionPopCache {
public:
  SelectionPopCache() = default;
  SelectionPopCache(const SelectionPopCache&) = delete;
  SelectionPopCache& operator=(const SelectionPopCache&) = delete;

  // Like Selection::pop, but the alternates of a valid logical selection are not told. A remembered result is returned
  // even if it has become invalid.
  StrongRef<Selection> pop(const StrongRef<Selection>& selection);
  // Releases the caller's reference, and forgets the selection when nobody else holds it.
  void evictIfUnique(StrongRef<Selection>& selection);

private:
  struct Pop {
    StrongRef<Selection> from, to;
  };
  StrongRef<Selection> popInternal(const StrongRef<LogicalSelection>& selection);

  std::unordered_map<const Selection*, Pop> m_pops;
  std::map<ObjectPath, StrongRef<LogicalSelection>> m_selectionsByPath;
};
}
