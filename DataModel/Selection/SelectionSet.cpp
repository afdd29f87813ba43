#include "DataModel/Selection/SelectionSet.h"

#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Events/Tasks.h"

#include <algorithm>
#include <optional>
#include <unordered_set>

namespace Qv {
namespace {
// Runs `work` and then `end`, even if `work` throws. A destructor could not do that, since `end` may throw, too.
template <class Work, class End>
void runWithEnd(Work work, End end) {
  try {
    work();
  } catch (...) {
    catchAndAlert(end);
    throw;
  }
  end();
}

// A list of selections in which one that equals another is found quickly.
class ComparedSelections {
public:
  ComparedSelections(const SelectionSet::Selections& selections, bool withRegistered) {
    for (const StrongRef<Selection>& selection : selections)
      if (selection && (withRegistered || !selection->uniqueSelection()))
        (selection->canSort() ? m_sorted : m_unsortable).push_back(selection);
    std::sort(m_sorted.begin(), m_sorted.end(), isBefore);
  }

  bool hasEqual(const StrongRef<Selection>& other) const {
    const auto isEqual = [&](const StrongRef<Selection>& selection) { return selection->equals(other); };
    const auto found = std::lower_bound(m_sorted.begin(), m_sorted.end(), other, isBefore);
    return (found != m_sorted.end() && isEqual(*found)) || std::ranges::any_of(m_unsortable, isEqual);
  }

private:
  static bool isBefore(const StrongRef<Selection>& a, const StrongRef<Selection>& b) { return a->compare(b) < 0; }
  SelectionSet::Selections m_sorted, m_unsortable;
};
}

SelectionSet::SelectionSet(const SelectionSet& other) : IJoinface(other) { *this = other; }

SelectionSet& SelectionSet::operator=(const SelectionSet& other) {
  if (&other == this) return *this;
  const Members former = std::exchange(m_members, {});  // released when the set is whole again
  m_positions.clear();
  for (const StrongRef<Selection>& member : other.m_members) append(member);
  m_pHandler = other.m_pHandler;
  m_bTick = other.m_bTick;
  return *this;
}

SelectionSet::~SelectionSet() { onPreDeletion(); }

const char* SelectionSet::factoryId() const { return vtok::core::Selections::classType(); }

// ---- members ----

void SelectionSet::selections(Selections& members) const {
  members.insert(members.end(), m_members.begin(), m_members.end());
}

StrongRef<Selection> SelectionSet::first(const std::function<bool(const StrongRef<Selection>&)>& predicate) const {
  const auto found = std::ranges::find_if(m_members, predicate);
  return found == m_members.end() ? nullptr : *found;
}

bool SelectionSet::operator==(const SelectionSet& other) const {
  return size() == other.size() &&
         std::ranges::all_of(m_members, [&](const StrongRef<Selection>& member) { return other.contains(member); });
}

// ---- the brackets around changes ----

// Raises the count first, so that changes which the handler makes in onPreChange belong to this change.
void SelectionSet::preChange(const Object* source) {
  if (++m_changeCount != 1 || !m_pHandler) return;
  try {
    m_pHandler->onPreChange(this, source);
  } catch (...) {
    --m_changeCount;
    throw;
  }
}

void SelectionSet::postChange(const Object* source) {
  --m_changeCount;
  QV_CHECK(m_changeCount >= 0);
  if (m_changeCount == 0 && m_pHandler) m_pHandler->onPostChange(this, source);
}

template <class Work>
void SelectionSet::change(Work work) {
  preChange(nullptr);
  runWithEnd(work, [this] { postChange(nullptr); });
}

template <class Work>
void SelectionSet::bulkChange(Work work) {
  change([&] {
    m_bTick = false;
    runWithEnd(work, [this] {
      m_bTick = true;
      IIdleHandler::tick();
    });
  });
}

bool SelectionSet::isRemoveAllowed(const StrongRef<Selection>& member) {
  return !m_pHandler || m_pHandler->onIsRemoveAllowed(this, member);
}

// ---- single changes ----
// Any call of the handler may change the set, so no position is kept across one.

void SelectionSet::append(const StrongRef<Selection>& selection) {
  m_positions.emplace(selection.target(), m_members.insert(m_members.end(), selection));
}

void SelectionSet::add(const StrongRef<Selection>& selection, bool /*skipMembershipTest*/) {
  if (!QV_CHECK(selection, "false") || contains(selection)) return;
  change([this, added = selection] {
    if (m_pHandler && !contains(added)) m_pHandler->onPreAdd(this, added);
    if (m_pHandler && contains(added)) return;
    append(added);
    if (m_pHandler) m_pHandler->onPostAdd(this, added);
  });
  if (m_bTick) IIdleHandler::tick();
}

void SelectionSet::remove(const StrongRef<Selection>& selection, bool askHandler) {
  if (!QV_CHECK(selection, "false")) return;
  const StrongRef<Selection> member = selection;
  if (askHandler && !isRemoveAllowed(member)) return;
  if (QV_CHECK(contains(member), "false")) _remove(member, /*askHandler*/ false);
}

// Does nothing for a selection that is no member any more.
void SelectionSet::_remove(StrongRef<Selection> member, bool askHandler) {
  if (!contains(member) || (askHandler && !isRemoveAllowed(member))) return;
  change([&] {
    if (m_pHandler && contains(member)) m_pHandler->onPreRemove(this, member);
    const auto position = m_positions.extract(member.target());
    if (!position) return;
    m_members.erase(position.mapped());
    if (m_pHandler) m_pHandler->onPostRemove(this, member);
  });
  if (m_bTick) IIdleHandler::tick();
}

// ---- changes of many ----

void SelectionSet::batchChange(const Selections& toAdd, const Selections& toRemove) {
  if (toAdd.empty() && toRemove.empty()) return;
  bulkChange([&] {
    for (const StrongRef<Selection>& selection : toAdd) add(selection, /*skipMembershipTest*/ false);
    for (const StrongRef<Selection>& selection : toRemove) _remove(selection, /*askHandler*/ true);
  });
}

void SelectionSet::clear(EClearMode mode) {
  if (empty()) return;
  bulkChange([&] {
    for (StrongRef<Selection>& member : Selections(m_members.begin(), m_members.end()))
      _remove(std::move(member), /*askHandler*/ mode != eUnconditional);
  });
}

void SelectionSet::replace(const Selections& selections, bool skipMembershipTest) {
  if (empty() && selections.empty()) return;
  bulkChange([&] {
    clear(eAskHandler);
    for (const StrongRef<Selection>& selection : selections) add(selection, skipMembershipTest);
  });
}

void SelectionSet::toggle(const Selections& selections) {
  if (selections.empty()) return;
  bulkChange([&] {
    for (const StrongRef<Selection>& selection : selections) {
      if (contains(selection))
        _remove(selection, /*askHandler*/ true);
      else
        add(selection, /*skipMembershipTest*/ true);
    }
  });
}

// A registered selection equals another registered one only if both are the same object. So a registered member is
// compared only with unregistered selections, and usually there are none.
void SelectionSet::intersection(const Selections& selections) {
  std::unordered_set<const Selection*> given(selections.size());
  for (const StrongRef<Selection>& selection : selections) given.insert(selection.target());
  const ComparedSelections unregistered(selections, /*withRegistered*/ false);
  std::optional<ComparedSelections> all;
  Selections others;
  for (const StrongRef<Selection>& member : m_members) {
    if (given.contains(member.target())) continue;
    if (!member->uniqueSelection() && !all) all.emplace(selections, /*withRegistered*/ true);
    if (!(member->uniqueSelection() ? unregistered : *all).hasEqual(member)) others.push_back(member);
  }
  for (StrongRef<Selection>& member : others) _remove(std::move(member), /*askHandler*/ true);
}

void SelectionSet::extractChildSelections() {
  Selections children(m_members.begin(), m_members.end());
  std::erase_if(children, [this](const StrongRef<Selection>& member) { return !member->findParent(this); });
  for (StrongRef<Selection>& child : children) _remove(std::move(child), /*askHandler*/ true);
}

// ---- scopes ----

SelectionSetChangeBatcher::SelectionSetChangeBatcher(SelectionSet* set, bool deferStart, const Object* source)
    : m_pSet(set), m_bActive(!deferStart), m_pSource(source) {
  if (m_pSet && m_bActive) m_pSet->preChange(source);
}

void SelectionSetChangeBatcher::continueBatching() {
  if (m_pSet && !m_bActive) m_pSet->preChange(nullptr);
  m_bActive = true;
}

SelectionSetChangeBatcher::~SelectionSetChangeBatcher() {
  if (m_pSet && m_bActive) catchAndAlert([this] { m_pSet->postChange(m_pSource); });
}

SelectionSetScopedRecoverer::~SelectionSetScopedRecoverer() {
  m_pSet->tickEnable(false);
  catchAndAlert([this] {
    m_pSet->clear(SelectionSet::eUnconditional);
    for (const StrongRef<Selection>& member : m_snapshot)
      if (!member->isRetired()) m_pSet->add(member, /*skipMembershipTest*/ false);
  });
  m_pSet->tickEnable(true);
  IIdleHandler::tick();
}
}
