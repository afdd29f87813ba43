/*
 * Links selections into one ring per object, with the ring's head stored in the map and the other
 * links owned by the selections.
 */
#include "DataModel/Selection/Impl/SelectionIndex.h"

namespace Qv {
SelectionIndex& SelectionIndex::get() {
  // Never destroyed, so selections that end during static destruction can still use it.
  static auto& index = *new SelectionIndex;
  return index;
}

void SelectionIndex::add(std::vector<SelectionLink>& links) {
  const std::lock_guard lock(m_mutex);
  for (SelectionLink& link : links) {
    SelectionLink& head = m_rings[link.object];
    link.next = &head;
    // A new head has no neighbours yet, so the first link gets the head on both sides.
    link.previous = head.previous ? head.previous : &head;
    link.previous->next = &link;
    head.previous = &link;
  }
}

void SelectionIndex::remove(std::vector<SelectionLink>& links) {
  const std::lock_guard lock(m_mutex);
  for (const SelectionLink& link : links) {
    link.previous->next = link.next;
    link.next->previous = link.previous;
    if (link.previous == link.next) m_rings.erase(link.object);  // only the head is left
  }
  links.clear();
}

std::vector<StrongRef<LogicalSelection>> SelectionIndex::selectionsOf(const Object* object) {
  std::vector<StrongRef<LogicalSelection>> selections;
  const std::lock_guard lock(m_mutex);
  const auto ring = m_rings.find(object);
  if (ring == m_rings.end()) return selections;
  // The head's null selection ends the walk.
  for (const SelectionLink* link = ring->second.next; link->selection; link = link->next)
    selections.emplace_back(link->selection);
  return selections;
}
}
