#pragma once
#include "DataModel/Selection/SelectionPopCache.h"
#include "Platform/Graph/Cloud.h"

#include <set>
#include <vector>

namespace Qv {
class SelectionFilter;

// The state of one filtering pass. Filters get a constant context, so the functions by which they change it are
// constant, too. A copy starts with an empty pop cache.
class SelectionFilterContext {
public:
  enum EFlags : std::uint32_t { eCheckIfFiltersAreEnabled = 1 };  // the other bits are the application's
  using Selections = std::vector<StrongRef<Selection>>;

  SelectionFilterContext(unsigned int flags, bool filteringForPreselection)
      : m_flags(flags), m_bForPreselection(filteringForPreselection) {}

  // ---- The kind of pass ----
  bool hasFlag(EFlags flag) const { return (m_flags & flag) != 0; }
  bool checkIfFiltersAreEnabled() const { return hasFlag(eCheckIfFiltersAreEnabled); }
  bool filteringForPreselection() const { return m_bForPreselection; }
  bool filteringForAreaSelection() const { return m_bForAreaSelection; }
  void filteringForAreaSelection(bool on) { m_bForAreaSelection = on; }
  bool filteringForSelExtractionFromDefaultSet() const { return m_bForExtraction; }
  void filteringForSelExtractionFromDefaultSet(bool on) { m_bForExtraction = on; }
  bool filteringForSortingOfPickResult() const { return m_bForSorting; }
  void filteringForSortingOfPickResult(bool on) { m_bForSorting = on; }

  // ---- What the pass has found ----
  const Selections& acceptedSelections() const { return m_acceptedSelections; }
  void acceptedSelections(const Selections& selections) { m_acceptedSelections = selections; }
  void addAcceptedSelection(const StrongRef<Selection>& selection) { m_acceptedSelections.push_back(selection); }
  const Selections& areaSelectionPickResultBeforeFiltering() const { return m_areaPickResult; }
  void areaSelectionPickResultBeforeFiltering(const std::vector<StrongRef<Scene::SceneSelection>>& picked);
  const std::set<StrongRef<Selection>>& additionalSelections() const { return m_additionalSelections; }
  void additionalSelections(const std::set<StrongRef<Selection>>& selections) { m_additionalSelections = selections; }

  // Each filter adds itself whenever it filters. The application clears the list between two candidates.
  const std::vector<const SelectionFilter*>& alreadyProcessedFilters() const { return m_processedFilters; }
  void addSelectionProcessedFilter(const SelectionFilter* filter) const { m_processedFilters.push_back(filter); }
  void clearSelectionProcessedFilter() const { m_processedFilters.clear(); }
  bool selectionsProcessed() const { return m_bSelectionsProcessed; }
  void selectionsProcessed(bool processed) const { m_bSelectionsProcessed = processed; }

  StrongRef<Selection> popWithCaching(const StrongRef<Selection>& selection) const { return m_popCache.pop(selection); }
  void evictIfUniqueInCache() const {}  // the cache keeps everything until the pass ends

private:
  struct OwnPopCache : SelectionPopCache {
    OwnPopCache() = default;
    OwnPopCache(const OwnPopCache&) : SelectionPopCache() {}
  };

  unsigned int m_flags;
  Selections m_acceptedSelections;
  Selections m_areaPickResult;
  std::set<StrongRef<Selection>> m_additionalSelections;
  mutable std::vector<const SelectionFilter*> m_processedFilters;
  mutable OwnPopCache m_popCache;
  mutable bool m_bSelectionsProcessed = false;
  bool m_bForPreselection;
  bool m_bForAreaSelection = false;
  bool m_bForExtraction = false;
  bool m_bForSorting = false;
};
}
