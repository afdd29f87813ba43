/*
 * Keeps one registered selection for each distinct value and looks candidates up by class and
 * comparison. Interning, collecting and validating share one mutex, and the first and last also
 * share the search in findExisting. The collections link the selections through a hook inside
 * them, so registering one takes no reference.
 */
#include "DataModel/Selection/Impl/SelectionRegistry.h"

#include "DataModel/Selection/LogicalSelection.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Objects/InterfaceOf.h"

#include <algorithm>

namespace Qv {
SelectionRegistry& SelectionRegistry::get() {
  static auto& registry = *new SelectionRegistry;
  return registry;
}

// The registered selections compare themselves with the candidate. So no reference is taken to one of them that another
// thread may be releasing.
SelectionRegistry::Place SelectionRegistry::findExisting(const StrongRef<Selection>& candidate) {
  const auto isEqual = [&](const Selection& entry) { return entry.compare(candidate) == 0; };
  // Without an order only a linear search works, and a new candidate goes to the end.
  if (!candidate->canSort()) {
    Collection& collection = m_unsortable[candidate->getInterfaceId()];
    const auto found = std::find_if(collection.begin(), collection.end(), isEqual);
    return {collection, found, found != collection.end()};
  }
  Collection& collection = m_sortable[candidate->getInterfaceId()];
  const auto found = collection.lower_bound(
      candidate, [](const Selection& entry, const StrongRef<Selection>& key) { return entry.compare(key) < 0; });
  // The lower bound is the first entry not less than the candidate: either its equal or the place
  // where it must be inserted.
  return {collection, found, found != collection.end() && isEqual(*found)};
}

StrongRef<Selection> SelectionRegistry::intern(const StrongRef<Selection>& candidate) {
  const std::lock_guard lock(m_mutex);
  const Place place = findExisting(candidate);
  if (place.isEqual) return &*place.position;
  place.collection.insert_before(place.position, *candidate);
  return candidate;
}

void SelectionRegistry::remove(Selection* selection) {
  const std::lock_guard lock(m_mutex);
  // The hook unlinks itself without its collection, but this changes the tree, so it needs the
  // mutex.
  selection->m_registryHook.unlink();
}

void SelectionRegistry::collect(std::vector<StrongRef<Selection>>& all, OwnedDocuments& kept) {
  const std::lock_guard lock(m_mutex);
  for (const Collections* const collections : {&m_sortable, &m_unsortable})
    for (const auto& [id, collection] : *collections)
      for (const Selection& entry : collection)
        if (const auto* const logical = interfaceOf<LogicalSelection>(&entry); !logical || logical->keepDocuments(kept))
          all.emplace_back(&entry);
}

bool SelectionRegistry::validate() {
  // Declared first and so destroyed last: the documents stay held until the collected references
  // are released.
  OwnedDocuments kept;
  std::vector<StrongRef<Selection>> all;  // released after the mutex
  const std::lock_guard lock(m_mutex);
  collect(all, kept);
  return std::ranges::all_of(all, [this](const StrongRef<Selection>& entry) {
    // Searching for a registered entry must lead back to that very entry; a different one means a
    // duplicate or a broken order.
    const Place place = findExisting(entry);
    return QV_CHECK(entry == entry->uniqueSelection(), "pSelection == pSelection->uniqueSelection()") &&
           QV_CHECK(place.isEqual, "itr != existingSelections.end()") &&
           QV_CHECK(entry == &*place.position, "(*itr).m_pSelection == pSelection");
  });
}
}
