#pragma once
#include "DataModel/Refs/StrongRef.h"

#include <boost/intrusive/set_hook.hpp>
#include <map>
#include <vector>

namespace Qv {
class ISelectionMorpher;
class ISelectionObserver;
class SelectionSet;

// The base of everything that the user can pick. Selections that compare equal name the same thing, and interning keeps
// one object for each thing. Only references keep a selection alive. A selection belongs to the thread that owns the
// selected objects.
class Selection : public RefCounted {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  Selection(const Selection&) = delete;
  Selection& operator=(const Selection&) = delete;

  virtual bool canMorph() { return false; }
  // False when onCompare only tells equal from unequal. Interning then searches all selections of the class.
  virtual bool canSort() const { return true; }
  virtual bool canPriortizeThisSelection() const { return false; }
  // Whether a SelectionPopCache may keep this selection as the result of a pop.
  virtual bool isPopCacheable() const { return false; }
  // Whether a SelectionPopCache may keep the result of this selection's pop.
  virtual bool isPopUseCache() const { return false; }

  // Identity. The order is fixed for one run of the process only; null comes first.
  const UniqueString* selectionType() const { return onSelectionType(); }
  int compare(const StrongRef<Selection>& other) const;
  static int compare(const StrongRef<Selection>& a, const StrongRef<Selection>& b);
  bool equals(const StrongRef<Selection>& other) const;
  bool isResilientProxy() const { return m_bResilientProxy; }
  void resilientProxy(bool isProxy);  // takes part in the order, so it is refused once the selection is registered

  // Interning. Returns the registered selection that equals this one. When there is none, registers this one. If the
  // registered one is invalid and this one is valid, the registered one becomes valid, without an event.
  StrongRef<Selection> existingEquivalentSelection();
  // Appends all registered selections, except those that name an entity of another thread.
  static void existingEquivalentSelections(std::vector<StrongRef<Selection>>& all);
  Selection* uniqueSelection() const { return m_pUniqueSelection; }  // itself while registered, else null
  // For diagnosis: checks that the registry is in order and holds no two equal selections, which takes long.
  static bool validateUniqueSelections();

  // ---- Validity ----
  bool isValid() const { return m_bValid && onValidate(); }
  void markValid(bool valid);  // always fires the event of the SelectionChangeEventSource
  // A retired selection has lost what it named. It is never valid or registered again and equals only itself.
  bool isRetired() const { return m_bRetired; }

  // Ancestors
  StrongRef<Selection> pop();                                // the selection of the parent; null at the top
  StrongRef<Selection> findParent(const SelectionSet* set);  // the nearest ancestor that is a member, or null
  // Finds the first member below this logical selection. When the search meets a member on another branch, it ends with
  // null.
  StrongRef<Selection> findChild(const SelectionSet* set);

  // Other selections that stand for this one, by an id of the application. Setting null erases the entry.
  StrongRef<Selection> alternateSelection(const UniqueString* id) const;
  void alternateSelection(const UniqueString* id, const StrongRef<Selection>& alternate);
  void clearAlternateSelections();
  const StrongRef<Selection>& morphedSelection() const { return m_morphedSelection; }

  // Observers are told when a registered selection dies or is retired. They unsubscribe before their own end.
  void subscribe(ISelectionObserver* observer);
  void unsubscribe(ISelectionObserver* observer);

  bool isFromTimeline() const { return m_bFromTimeline; }
  void setFromTimeline(bool fromTimeline) { m_bFromTimeline = fromTimeline; }

protected:
  Selection() = default;
  ~Selection() override;
  void onPreDelete() override;  // leaves the registry, demorphs and tells the observers; overrides call the base

  virtual const UniqueString* onSelectionType() const = 0;
  // `other` is of the same type. The answer must not change while the selection is registered.
  virtual int onCompare(const StrongRef<Selection>& other) const = 0;
  virtual StrongRef<Selection> onPop() = 0;
  // Called for each alternate when the selection that holds it is popped; `id` is the id under which it is held.
  virtual void onPropagateAlternate(const StrongRef<Selection>& poppedFrom, const UniqueString* id,
                                    const StrongRef<Selection>& popped);
  virtual bool onValidate() const { return true; }

  bool _isValid() const { return m_bValid; }
  void markRetired();

private:
  friend class ISelectionMorpher;
  friend class SelectionRegistry;
  using RegistryHook = boost::intrusive::set_member_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>>;
  void tellObservers();

  RegistryHook m_registryHook;  // guarded by the registry's mutex
  Selection* m_pUniqueSelection = nullptr;
  bool m_bResilientProxy = false;
  bool m_bValid = true;
  bool m_bRetired = false;
  bool m_bPreDeleting = false;  // the observers are being told
  bool m_bFromTimeline = false;
  std::map<const UniqueString*, StrongRef<Selection>> m_alternateSelections;
  StrongRef<Selection> m_morphedSelection;
  ISelectionMorpher* m_pMorpher = nullptr;
  std::vector<ISelectionObserver*> m_observers;
};
}
