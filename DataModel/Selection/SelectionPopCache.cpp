#include "DataModel/Selection/SelectionPopCache.h"

#include "Platform/Objects/InterfaceOf.h"

namespace Qv {
namespace {
bool isCacheable(const Selection* selection) {
  return selection && selection->isValid() && selection->isPopCacheable();
}
}

StrongRef<Selection> SelectionPopCache::pop(const StrongRef<Selection>& selection) {
  if (!selection) return nullptr;
  if (!selection->isValid() || !selection->isPopUseCache()) return selection->pop();
  if (const auto known = m_pops.find(selection.target()); known != m_pops.end()) return known->second.to;
  const StrongRef<Selection> from = selection;
  const auto* const logical = interfaceOf<LogicalSelection>(from.target());
  StrongRef<Selection> popped = logical ? popInternal(logical) : from->pop();
  if (isCacheable(popped.target())) m_pops.try_emplace(from.target(), Pop{from, popped});
  return popped;
}

// Finds the parent. A retired parent is made anew, since the addresses on its path may belong to other objects by now.
StrongRef<Selection> SelectionPopCache::popInternal(const StrongRef<LogicalSelection>& selection) {
  return LogicalSelection::makeParent(selection->logicalPath(), [this](const ObjectPath& path) {
    const auto known = m_selectionsByPath.find(path);
    if (known != m_selectionsByPath.end() && !known->second->isRetired()) return known->second;
    StrongRef<LogicalSelection> made = LogicalSelection::make(path);
    if (isCacheable(made.target())) m_selectionsByPath[path] = made;
    return made;
  });
}

void SelectionPopCache::evictIfUnique(StrongRef<Selection>& selection) {
  const Selection* const key = selection.target();
  const bool isCached = m_pops.contains(key);
  selection.reset();
  if (isCached && key->unique()) m_pops.extract(key);
}
}
