#include "DataModel/Selection/SelectionFilterFinder.h"

namespace Qv {
namespace {
// Loops over the list go by index, since a finder may make others while it is asked.
std::vector<SelectionFilterFinder*>& finders() {
  static auto& finders = *new std::vector<SelectionFilterFinder*>;
  return finders;
}
}

SelectionFilterFinder::SelectionFilterFinder() { finders().push_back(this); }
SelectionFilterFinder::~SelectionFilterFinder() { std::erase(finders(), this); }

SelectionFilter* SelectionFilterFinder::findFilter(const UniqueString* name) {
  for (std::size_t i = 0; i < finders().size(); ++i)
    if (SelectionFilter* const filter = finders()[i]->onFindFilter(name)) return filter;
  return nullptr;
}

void SelectionFilterFinder::addNames(std::vector<UniqueString*>& names) {
  for (std::size_t i = 0; i < finders().size(); ++i) finders()[i]->onAddNames(names);
}
}
