#pragma once
#include "DataModel/Selection/Selection.h"

#include <boost/intrusive/set.hpp>
#include <map>
#include <mutex>

namespace Qv {
class OwnedDocuments;

// The interned selections, none of which it keeps alive. It may be called from any thread, because an entity can end on
// a worker and take its selections with it. No hook but onCompare runs under its mutex.
class SelectionRegistry {
public:
  static SelectionRegistry& get();
  StrongRef<Selection> intern(const StrongRef<Selection>& candidate);  // its registered equal, else itself
  void remove(Selection* selection);                                   // nothing happens when it is not there
  // Appends all selections except those that name an entity of another thread: that may end them at any moment. As long
  // as `kept` lives, no thread takes the documents of the appended ones.
  void collect(std::vector<StrongRef<Selection>>& all, OwnedDocuments& kept);
  bool validate();

private:
  // The selections of one class: in the order of compare, or in the order of their arrival when they cannot be sorted.
  // Each is inserted at a given position, so the tree itself never compares.
  using Collection = boost::intrusive::multiset<
      Selection, boost::intrusive::member_hook<Selection, Selection::RegistryHook, &Selection::m_registryHook>,
      boost::intrusive::constant_time_size<false>>;
  using Collections = std::map<const UniqueString*, Collection>;
  struct Place {
    Collection& collection;
    Collection::iterator position;  // of the equal selection, or where the candidate belongs
    bool isEqual;
  };
  Place findExisting(const StrongRef<Selection>& candidate);

  std::recursive_mutex m_mutex;  // the comparison of a group may intern its members
  Collections m_sortable, m_unsortable;
};
}
