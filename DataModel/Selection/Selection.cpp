/*
 * Gives selections their identity, their end and their family relations. The order made by compare
 * says which selections are equal, and existingEquivalentSelection exchanges equal ones for a
 * single registered object, whose m_pUniqueSelection points to itself. That pointer steers much of
 * the rest: it blocks a change of the proxy flag, shortens equals, and decides whether a dying
 * selection must demorph, leave the registry and tell its observers. The searches for parents and
 * children climb with pop, which asks the subclass for the parent and then lets the alternates
 * react.
 */
#include "DataModel/Selection/Selection.h"

#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Selection/ISelectionMorpher.h"
#include "DataModel/Selection/ISelectionObserver.h"
#include "DataModel/Selection/Impl/SelectionRegistry.h"
#include "DataModel/Selection/LogicalSelection.h"
#include "DataModel/Selection/SelectionChangeEvent.h"
#include "DataModel/Selection/SelectionSet.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Status.h"
#include "Platform/Events/Tasks.h"
#include "Platform/Objects/InterfaceOf.h"

#include <algorithm>

namespace Qv {
QV_IMPLEMENT_INTERFACE(Selection, "Qv::Selection", RefCounted)

Selection::~Selection() {
  // Normally onPreDelete or markRetired has cleared the pointer by now. If not, the registry must
  // still drop its link before the memory goes.
  if (!QV_CHECK(!m_pUniqueSelection, "m_pUniqueSelection == NULL")) SelectionRegistry::get().remove(this);
}

// ---- identity ----

int Selection::compare(const StrongRef<Selection>& other) const {
  const Selection* const that = other.target();
  if (!that) return 1;
  if (that == this) return 0;
  // Live selections come before retired ones, and two retired ones are ordered by the objects
  // themselves, so onCompare is not asked about a thing that is lost.
  if (m_bRetired != that->m_bRetired) return m_bRetired ? 1 : -1;
  if (m_bRetired) return compareForOrder(this, that);
  if (m_bResilientProxy != that->m_bResilientProxy) return m_bResilientProxy ? 1 : -1;
  // The types are settled first, which lets onCompare rely on getting its own type.
  if (const int order = compareForOrder(onSelectionType(), that->onSelectionType())) return order;
  return onCompare(other);
}

int Selection::compare(const StrongRef<Selection>& a, const StrongRef<Selection>& b) {
  if (a) return a->compare(b);
  return b ? -1 : 0;
}

bool Selection::equals(const StrongRef<Selection>& other) const {
  if (!other) return false;
  IIdleHandler::tick();
  if (other == this) return true;
  // Two different objects that are both registered can't be equal, since interning keeps one for
  // each thing. That saves the comparison.
  return !(m_pUniqueSelection && other->m_pUniqueSelection) && compare(other) == 0;
}

void Selection::resilientProxy(bool isProxy) {
  if (isProxy == m_bResilientProxy) return;
  if (QV_CHECK(!m_pUniqueSelection, "m_pUniqueSelection == NULL")) m_bResilientProxy = isProxy;
}

StrongRef<Selection> Selection::existingEquivalentSelection() {
  if (m_pUniqueSelection || m_bRetired) return this;
  StrongRef<Selection> registered = SelectionRegistry::get().intern(this);
  // Marks a newcomer as registered; for a selection that was registered before, it writes the same
  // value again.
  registered->m_pUniqueSelection = registered.target();
  if (m_bValid) registered->m_bValid = true;
  return registered;
}

void Selection::existingEquivalentSelections(std::vector<StrongRef<Selection>>& all) {
  OwnedDocuments kept;
  SelectionRegistry::get().collect(all, kept);
}

bool Selection::validateUniqueSelections() { return SelectionRegistry::get().validate(); }

// ---- validity and the end ----

void Selection::markValid(bool valid) {
  m_bValid = valid && !m_bRetired;
  SelectionChangeEvent event(this);
  event.timing(Event::eAfter);
  SelectionChangeEventSource::get()->fireSelectionInvalidated(&event);
}

void Selection::markRetired() {
  // Leaves the registry before the flag changes, because compare sorts by m_bRetired and the
  // selection would otherwise change its place while registered.
  if (m_pUniqueSelection) SelectionRegistry::get().remove(this);
  m_pUniqueSelection = nullptr;
  m_bValid = false;
  m_bRetired = true;
}

// This runs when a reference is released. So exceptions of the application must not leave it.
void Selection::onPreDelete() {
  // The second test keeps a nested call, made while the observers are being told, from repeating
  // the teardown.
  if (m_pUniqueSelection && !m_bPreDeleting) {
    if (m_morphedSelection && m_pMorpher) {
      Status dropped;
      catchAndAlert([&] { m_pMorpher->deMorph(this, dropped); });
      m_morphedSelection.reset();
      m_pMorpher = nullptr;
    }
    // Comes before the observers are told, so that one who interns an equal selection does not get
    // this dying one. The pointer itself is cleared only after they have been told.
    SelectionRegistry::get().remove(this);
    tellObservers();
    m_pUniqueSelection = nullptr;
  }
  RefCounted::onPreDelete();
}

// ---- observers ----

void Selection::subscribe(ISelectionObserver* observer) {
  if (!QV_CHECK(observer)) return;
  QV_CHECK(std::ranges::find(m_observers, observer) == m_observers.end(), "iter == m_observers.end()");
  m_observers.push_back(observer);
}

void Selection::unsubscribe(ISelectionObserver* observer) {
  const auto found = std::ranges::find(m_observers, observer);
  if (found == m_observers.end()) return;
  if (m_bPreDeleting)
    *found = nullptr;  // not erased, since a loop may be running over the list
  else
    m_observers.erase(found);
}

void Selection::tellObservers() {
  m_bPreDeleting = true;
  // The count is taken once. With two observers, a third that subscribes during the loop lands at
  // index 2, is not called, and is dropped by the clear.
  for (std::size_t i = 0, count = m_observers.size(); i < count; ++i)
    if (ISelectionObserver* const observer = m_observers[i])
      catchAndAlert([&] { observer->onObservedSelectionPreDeletion(this); });
  m_observers.clear();
  m_bPreDeleting = false;
}

// ---- ancestors ----

StrongRef<Selection> Selection::pop() {
  // Holds a reference, so that a hook can't end this selection in the middle of the call.
  const StrongRef<Selection> self(this);
  StrongRef<Selection> popped = onPop();
  const auto alternates = m_alternateSelections;  // the hooks may change them
  for (const auto& [id, alternate] : alternates) alternate->onPropagateAlternate(self, id, popped);
  return popped;
}

void Selection::onPropagateAlternate(const StrongRef<Selection>&, const UniqueString*, const StrongRef<Selection>&) {}

StrongRef<Selection> Selection::findParent(const SelectionSet* set) {
  if (!set || set->empty()) return nullptr;
  // Starts at the parent, so this selection is not found even when it is a member.
  StrongRef<Selection> ancestor = pop();
  while (ancestor && !set->contains(ancestor)) ancestor = ancestor->pop();
  return ancestor;
}

StrongRef<Selection> Selection::findChild(const SelectionSet* set) {
  const StrongRef<LogicalSelection> self = interfaceOf<LogicalSelection>(this);
  if (!set || !self) return nullptr;
  std::vector<StrongRef<Selection>> members;
  set->selections(members);
  for (const StrongRef<Selection>& member : members) {
    const auto* const logical = interfaceOf<LogicalSelection>(member.target());
    if (!logical) continue;
    const auto own = self->logicalPath().stack();
    const auto other = logical->logicalPath().stack();
    const std::size_t common = std::min(own.size(), other.size());
    // Compares only the shared length. For own path A/B, a member A/C ends the search, A/B/D
    // passes on to the climb below, and A passes too but has no ancestor equal to this one.
    if (!std::ranges::equal(own.first(common), other.first(common))) return nullptr;
    for (StrongRef<Selection> ancestor = member->pop(); ancestor; ancestor = ancestor->pop())
      if (compare(ancestor) == 0) return member;
  }
  return nullptr;
}

// ---- alternates ----

StrongRef<Selection> Selection::alternateSelection(const UniqueString* id) const {
  const auto found = m_alternateSelections.find(id);
  return found == m_alternateSelections.end() ? nullptr : found->second;
}

// The former alternate is released only when the map is whole again, since its end calls the application.
void Selection::alternateSelection(const UniqueString* id, const StrongRef<Selection>& alternate) {
  if (!alternate) {
    m_alternateSelections.extract(id);
    return;
  }
  const auto isThis = [this](const auto& entry) { return entry.second == this; };
  // Two selections that hold each other would never be released. A refused alternate leaves the
  // former entry in place.
  const bool pointsBack = alternate == this || std::ranges::any_of(alternate->m_alternateSelections, isThis);
  if (QV_CHECK(!pointsBack, "false")) m_alternateSelections[id] = alternate;
}

// The entries move into a temporary that dies after the map is empty, so code that runs on their
// release finds no half-cleared map.
void Selection::clearAlternateSelections() { std::exchange(m_alternateSelections, {}); }
}
