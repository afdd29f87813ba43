#pragma once
#include "DataModel/Selection/LogicalSelection.h"

#include <mutex>
#include <unordered_map>

namespace Qv {
// The place of a selection in the list of those that name one object. The links of an object form a ring.
struct SelectionLink {
  const Object* object = nullptr;
  LogicalSelection* selection = nullptr;  // null in the link that the index itself holds
  SelectionLink* previous = nullptr;
  SelectionLink* next = nullptr;
  const Entity* entity = nullptr;  // the object, when it is an entity
};

// Finds the logical selections, interned or not, that hold the address of an object. So the end of an entity costs only
// as much as the entity has selections. Any thread may use the index, and it calls no hook under its mutex.
class SelectionIndex {
public:
  static SelectionIndex& get();
  // The links must stay where they are until they are removed.
  void add(std::vector<SelectionLink>& links);
  void remove(std::vector<SelectionLink>& links);
  std::vector<StrongRef<LogicalSelection>> selectionsOf(const Object* object);  // oldest first

private:
  std::mutex m_mutex;
  std::unordered_map<const Object*, SelectionLink> m_rings;
};
}
