#include "DataModel/Selection/SelectionFilter.h"

#include "DataModel/Selection/SelectionFilterContext.h"
#include "DataModel/Selection/SelectionFilterEvent.h"
#include "Platform/Objects/InterfaceOf.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(SelectionFilter, "Qv::SelectionFilter", Object)
SelectionFilter::~SelectionFilter() = default;

namespace {
bool hasRealLatestHit(const LogicalSelection& selection) {
  return selection.hasHitInfo(LogicalSelection::eLatest) && !selection.isHitInfoNominal(LogicalSelection::eLatest);
}

void transferLatestHit(const Selection* candidate, Selection* result) {
  const auto* const from = interfaceOf<LogicalSelection>(candidate);
  auto* const to = interfaceOf<LogicalSelection>(result);
  if (from && to && hasRealLatestHit(*from) && !hasRealLatestHit(*to))
    to->acceptHitInfo(from, LogicalSelection::eLatest);
}
}

StrongRef<Selection> SelectionFilter::filter(const StrongRef<Selection>& selection,
                                             const SelectionFilterContext* context) const {
  if (!context || (context->checkIfFiltersAreEnabled() && !onIsEnabled()) || !selection) return nullptr;
  const StrongRef<Selection> candidate = selection;
  context->addSelectionProcessedFilter(this);
  StrongRef<Selection> result = onFilter(candidate, context);
  if (SelectionFilterEventSource* const source = SelectionFilterEventSource::get();
      result && source->hasSubscriptions()) {
    SecondaryFilteringQueryEvent query(this, context, result, candidate);
    source->fireSelectionFilterEvent(&query);
    result = query.permitted() ? query.selection() : nullptr;
  }
  if (result != candidate) transferLatestHit(candidate.target(), result.target());
  return result;
}
}
