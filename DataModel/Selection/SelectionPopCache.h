#pragma once
#include "DataModel/Selection/LogicalSelection.h"

#include <map>
#include <unordered_map>

namespace Qv {
// Remembers what selections pop to, so that a filtering pass makes each ancestor once. It keeps the selections and
// these ancestors alive.
class SelectionPopCache {
public:
  SelectionPopCache() = default;
  SelectionPopCache(const SelectionPopCache&) = delete;
  SelectionPopCache& operator=(const SelectionPopCache&) = delete;

  // As Selection::pop, but the alternates of a valid logical selection are not told. A remembered result is answered
  // also when it has become invalid.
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
