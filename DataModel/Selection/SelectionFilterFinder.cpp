#include "DataModel/Selection/SelectionFilterFinder.h"

namespace Qv {
namespace {
// Walked by index: a finder may make others while it is asked.
std::vector<SelectionFilterFinder*>& instances() {
  static auto& finders = *new std::vector<SelectionFilterFinder*>;
  return finders;
}
}

SelectionFilterFinder::SelectionFilterFinder() { instances().push_back(this); }
SelectionFilterFinder::~SelectionFilterFinder() { std::erase(instances(), this); }

SelectionFilter* SelectionFilterFinder::findFilter(const UniqueString* name) {
  for (std::size_t i = 0; i < instances().size(); ++i)
    if (SelectionFilter* const filter = instances()[i]->onFindFilter(name)) return filter;
  return nullptr;
}

void SelectionFilterFinder::addNames(std::vector<UniqueString*>& names) {
  for (std::size_t i = 0; i < instances().size(); ++i) instances()[i]->onAddNames(names);
}
}
