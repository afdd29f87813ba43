#pragma once
#include "Platform/Base/UniqueString.h"

#include <vector>

namespace Qv {
class SelectionFilter;

// Knows some of the application's filters by name. All living finders are asked, the oldest first, on the UI thread.
class SelectionFilterFinder {
public:
  static SelectionFilter* findFilter(const UniqueString* name);  // null when no finder knows the name
  static void addNames(std::vector<UniqueString*>& names);

protected:
  SelectionFilterFinder();
  SelectionFilterFinder(const SelectionFilterFinder&) = default;  // a copy is not asked
  SelectionFilterFinder& operator=(const SelectionFilterFinder&) = default;
  virtual ~SelectionFilterFinder();
  virtual SelectionFilter* onFindFilter(const UniqueString* name) = 0;
  virtual void onAddNames(std::vector<UniqueString*>& names) = 0;
};
}
