#pragma once
#include "DataModel/Selection/Selection.h"

#include <boost/intrusive/set.hpp>
#include <map>
#include <mutex>

namespace Qv {
class OwnedDocuments;

// The interned selections. The registry keeps none of them alive. Any thread may use it, because an entity can end on a
// worker, and its selections with it. Only the hook onCompare runs under its mutex.
class SelectionRegistry {
public:
  static SelectionRegistry& get();
  // Returns the registered selection that equals it, or else the candidate itself.
  StrongRef<Selection> intern(const StrongRef<Selection>& candidate);
  void remove(Selection* selection);  // nothing happens when it is not there
  // Appends all selections, except those that name an entity of another thread, since that thread may end them at any
  // moment. As long as `kept` lives, no thread can take the documents of the appended selections.
  void collect(std::vector<StrongRef<Selection>>& all, OwnedDocuments& kept);
  bool validate();

private:
  // The selections of one class, in the order of compare. If they can't be sorted, they stand in the order of their
  // arrival. Each is inserted at a given position, so the tree itself never compares.
  using Collection = boost::intrusive::multiset<
      Selection, boost::intrusive::member_hook<Selection, Selection::RegistryHook, &Selection::m_registryHook>,
      boost::intrusive::constant_time_size<false>>;
  using Collections = std::map<const UniqueString*, Collection>;
  struct Place {
    Collection& collection;
    Collection::iterator position;  // the place of the equal selection, or the place for the candidate
    bool isEqual;
  };
  Place findExisting(const StrongRef<Selection>& candidate);

  std::recursive_mutex m_mutex;  // recursive, since the comparison of a group may intern its members
  Collections m_sortable, m_unsortable;
};
}
