#pragma once
#include "DataModel/Selection/Selection.h"
#include "Platform/Objects/ApiObjects.h"

#include <functional>
#include <list>
#include <unordered_map>
#include <vector>

namespace Qv {
// Through this interface the application takes part in the changes of a set. The handler may change the set and may
// throw, but must not destroy the set.
class ISelectionSetHandler {
public:
  virtual ~ISelectionSetHandler() = default;
  // Called once around each change, however many members it concerns. Only a SelectionSetChangeBatcher names a source.
  virtual void onPreChange(SelectionSet* set, const Object* source) = 0;
  virtual void onPostChange(SelectionSet* set, const Object* source) = 0;
  virtual void onPreAdd(SelectionSet* set, const StrongRef<Selection>& selection) = 0;
  virtual void onPostAdd(SelectionSet* set, const StrongRef<Selection>& selection) = 0;
  virtual void onPreRemove(SelectionSet* set, const StrongRef<Selection>& selection) = 0;
  virtual void onPostRemove(SelectionSet* set, const StrongRef<Selection>& selection) = 0;
  virtual bool onIsRemoveAllowed(SelectionSet* set, const StrongRef<Selection>& selection) = 0;
};

// Selections in the order in which they were added, each object at most once. The set keeps its members alive, even
// invalid ones. The application's SelectionChangeEventSite has to remove these. It belongs to the UI thread. While a
// worker owns a document (TransactionUtil::TxnMgrThreadScope), the UI thread neither makes nor releases selections of
// it, so an application leaves its set alone until the worker is done.
class SelectionSet : public Jf::imp::IJoinface {
public:
  enum EClearMode : std::uint32_t { eAskHandler = 0, eUnconditional = 1 };
  using Selections = std::vector<StrongRef<Selection>>;

  SelectionSet() = default;
  explicit SelectionSet(ISelectionSetHandler* handler) : m_pHandler(handler) {}  // the handler is not owned
  // Copying or destroying a set doesn't call the handler.
  SelectionSet(const SelectionSet& other);
  SelectionSet& operator=(const SelectionSet& other);
  ~SelectionSet() override;

  // ---- Members ----
  bool contains(const StrongRef<Selection>& selection) const { return m_positions.contains(selection.target()); }
  std::size_t size() const { return m_members.size(); }
  bool empty() const { return m_members.empty(); }
  const std::list<StrongRef<Selection>>& selections() const { return m_members; }
  void selections(Selections& members) const;                                                           // appends
  StrongRef<Selection> first(const std::function<bool(const StrongRef<Selection>&)>& predicate) const;  // or null
  bool operator==(const SelectionSet& other) const;                                                     // in any order

  // Single changes. When a selection is a member already, adding it does nothing, whatever the flag says. Removing a
  // selection that is no member raises an alert.
  void add(const StrongRef<Selection>& selection, bool skipMembershipTest);
  void remove(const StrongRef<Selection>& selection, bool askHandler);

  // Each of these is one change. Members that the handler refuses to give up stay.
  void batchChange(const Selections& toAdd, const Selections& toRemove);
  void clear(EClearMode mode);
  void replace(const Selections& selections, bool skipMembershipTest);
  void toggle(const Selections& selections);

  // In these two, each removal is a change of its own, which the handler may refuse.
  void intersection(const Selections& selections);  // keeps the members that equal one of these
  void extractChildSelections();                    // keeps the members that have no ancestor in the set

  // Whether each single change ticks the idle handler. A change of many members ticks only once, and then sets this to
  // true.
  void tickEnable(bool enable) { m_bTick = enable; }

private:
  friend class SelectionSetChangeBatcher;
  using Members = std::list<StrongRef<Selection>>;

  const char* factoryId() const override;
  void preChange(const Object* source);
  void postChange(const Object* source);
  bool isRemoveAllowed(const StrongRef<Selection>& member);
  template <class Work>
  void change(Work work);
  template <class Work>
  void bulkChange(Work work);
  void append(const StrongRef<Selection>& selection);
  void _remove(StrongRef<Selection> member, bool askHandler);

  Members m_members;
  std::unordered_map<const Selection*, Members::iterator> m_positions;
  ISelectionSetHandler* m_pHandler = nullptr;
  std::int32_t m_changeCount = 0;  // the depth of the open changes
  bool m_bTick = true;
};

// Makes all changes of a set within a scope one change for its handler. The set may be null.
class SelectionSetChangeBatcher {
public:
  // With deferStart, the change begins only at continueBatching. The handler then gets no source in onPreChange.
  SelectionSetChangeBatcher(SelectionSet* set, bool deferStart, const Object* source);
  ~SelectionSetChangeBatcher();
  SelectionSetChangeBatcher(const SelectionSetChangeBatcher&) = delete;
  SelectionSetChangeBatcher& operator=(const SelectionSetChangeBatcher&) = delete;
  void continueBatching();

private:
  SelectionSet* const m_pSet;
  bool m_bActive;
  const Object* const m_pSource;
};

// Remembers the members of a set, and restores them at the end of the scope, except those that have been retired.
class SelectionSetScopedRecoverer {
public:
  explicit SelectionSetScopedRecoverer(SelectionSet* set) : m_pSet(set) { set->selections(m_snapshot); }
  ~SelectionSetScopedRecoverer();
  SelectionSetScopedRecoverer(const SelectionSetScopedRecoverer&) = default;
  SelectionSetScopedRecoverer& operator=(const SelectionSetScopedRecoverer&) = default;

private:
  SelectionSet* m_pSet;
  SelectionSet::Selections m_snapshot;
};
}
