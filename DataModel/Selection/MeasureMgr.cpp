/*
 * Runs measurements on selections and collects the filters that clients supply for picking them.
 * Selections are first turned into measurables, which are held together with their selections
 * until the measurement is done. Clients register themselves, but their filters count only after
 * the next initialize(). The manager keeps a copy of each client's filter lists, so that
 * unregistering can take them out of the common lists again.
 */
#include "DataModel/Selection/MeasureMgr.h"

#include "DataModel/Selection/IMeasureClient.h"
#include "DataModel/Selection/Measurable.h"
#include "Platform/Objects/InterfaceOf.h"

namespace Qv {
namespace {
// A measurable, with a reference that keeps its selection alive. An invalid selection has no measurable, since it has
// lost its place in the world.
struct HeldMeasurable {
  explicit HeldMeasurable(const StrongRef<LogicalSelection>& of)
      : selection(of), measurable(of && of->isValid() ? of->measurable() : nullptr) {}
  // The order of these members matters: the measurable is destroyed first, while the selection to
  // which it points is still held.
  const StrongRef<LogicalSelection> selection;
  const std::unique_ptr<const Measurable> measurable;
};

// A caller may have made the measurable some time ago, so its selection is checked again. A
// measurable without a selection is accepted.
bool isUsable(const Measurable* measurable) {
  if (!measurable) return false;
  const StrongRef<LogicalSelection> selection = measurable->selection();
  return !selection || selection->isValid();
}
}

MeasureMgr* MeasureMgr::get() {
  // The manager is never destroyed, so clients can still unregister while static objects are being
  // destroyed at exit.
  static auto* const manager = new MeasureMgr;
  return manager;
}

// ---- measuring ----

bool MeasureMgr::measure(const StrongRef<LogicalSelection>& selection, EMeasureType type, MeasureResult& result,
                         EMeasureMode mode) const {
  const HeldMeasurable held(selection);
  return held.measurable && held.measurable->canMeasure(type, mode) && held.measurable->measure(type, mode, result);
}

bool MeasureMgr::measure(const StrongRef<LogicalSelection>& first, const StrongRef<LogicalSelection>& second,
                         EMeasureType type, MeasureResult& result, EMeasureMode mode) const {
  // Both selections stay held until the measurement returns, since either measurable may read the
  // other.
  const HeldMeasurable a(first), b(second);
  return measure(a.measurable.get(), b.measurable.get(), type, result, mode);
}

bool MeasureMgr::measure(const Measurable* first, const Measurable* second, EMeasureType type, MeasureResult& result,
                         EMeasureMode mode) const {
  if (!isUsable(first) || !isUsable(second)) return false;
  // Once the first agrees to measure, its answer is final. The second isn't asked when that
  // measurement fails.
  if (first->canMeasure(second, type, mode)) return first->measure(second, type, mode, result);
  return second->canMeasure(first, type, mode) && second->measure(first, type, mode, result);
}

bool MeasureMgr::measure(const StrongRef<LogicalSelection>& first, const StrongRef<LogicalSelection>& second,
                         const StrongRef<LogicalSelection>& third, EMeasureType type, MeasureResult& result) const {
  if (type != eThreePoints) return false;
  const HeldMeasurable a(first), b(second), c(third);
  const auto* const point1 = interfaceOf<IMeasurablePoint>(a.measurable.get());
  const auto* const point2 = interfaceOf<IMeasurablePoint>(b.measurable.get());
  const auto* const point3 = interfaceOf<IMeasurablePoint>(c.measurable.get());
  if (!point1 || !point2 || !point3 || !point1->measureThreePoints(point2, point3, result)) return false;
  // The points are set after the measurement, so they are the selected points in the order of the
  // arguments, whatever the measurable wrote there.
  result.firstPoint = point1->point();
  result.secondPoint = point2->point();
  result.thirdPoint = point3->point();
  return true;
}

bool MeasureMgr::isFullArc(const StrongRef<LogicalSelection>& selection) const {
  const HeldMeasurable held(selection);
  const auto* const measurableCurve = interfaceOf<IMeasurableCurve>(held.measurable.get());
  const std::shared_ptr<TqGeCurve3d> curve = measurableCurve ? measurableCurve->curve() : nullptr;
  // Only circular arcs count. A closed curve of another kind gives false.
  return curve && curve->isKindOf(TqGeEntity3d::kCircArc3d) && curve->isClosed(TqGeContext::gTol);
}

bool MeasureMgr::getLoopSelections(const StrongRef<LogicalSelection>& selection,
                                   std::vector<StrongRef<Selection>>& loop) {
  // Clients are asked in the order of their addresses, not of their registration, and the first
  // that returns true ends the search.
  for (IMeasureClient* client = clientAfter(nullptr); client; client = clientAfter(client))
    if (client->getLoopSelections(selection, loop)) return true;
  return false;
}

// ---- clients and their filters ----

void MeasureMgr::registerClient(IMeasureClient* client) { m_clients[client].clear(); }

void MeasureMgr::unregisterClient(IMeasureClient* client) {
  // The entry leaves the map first and lives on in the extracted node while its filters are
  // removed. For an unknown client nothing happens.
  if (const auto entry = m_clients.extract(client)) removeFilters(entry.mapped());
}

// Returns the next client. The loops over clients keep no iterator, because a client may make and destroy clients while
// it is asked.
IMeasureClient* MeasureMgr::clientAfter(IMeasureClient* client) const {
  // Only the address is compared, so this works even when the client was destroyed meanwhile. A
  // client made during a loop is met only if its address is higher than the current one.
  const auto next = m_clients.upper_bound(client);
  return next == m_clients.end() ? nullptr : next->first;
}

void MeasureMgr::initialize() {
  for (IMeasureClient* client = clientAfter(nullptr); client; client = clientAfter(client)) {
    if (client->m_bInitialized) continue;
    Filters filters;
    client->onGetFilters(filters);
    // The client may have been destroyed while it was asked. Then neither it nor its filters may
    // be touched.
    if (!m_clients.contains(client)) continue;
    // The filters must be added before the next line moves them away.
    addFilters(filters);
    m_clients[client] = std::move(filters);
    client->m_bInitialized = true;
  }
}

// Filters are appended without a check for duplicates.
void MeasureMgr::addFilters(const Filters& filters) {
  for (const auto& [type, added] : filters) m_filters[type].insert(m_filters[type].end(), added.begin(), added.end());
}

// This drops the pointers only, and takes out all occurrences of a filter under its type. Two
// clients must therefore not supply the same filter for one type.
void MeasureMgr::removeFilters(const Filters& filters) {
  for (const auto& [type, removed] : filters)
    for (SelectionFilter* const filter : removed) std::erase(m_filters[type], filter);
}

// The caller gets a copy of the list, which later registrations don't change, but the filters
// still belong to their clients.
std::vector<SelectionFilter*> MeasureMgr::filters(ESelectionType type) const {
  const auto found = m_filters.find(type);
  return found == m_filters.end() ? std::vector<SelectionFilter*>() : found->second;
}

std::vector<SelectionFilter*> MeasureMgr::allFilters() const {
  std::vector<SelectionFilter*> all;
  // Shifting the highest bit out gives zero and ends the loop. With the mask 5, the filters of
  // type 1 come first, then those of type 4. A filter listed under both appears twice.
  for (std::uint32_t bit = 1; bit != 0; bit <<= 1) {
    if (!(m_selectionTypes & bit)) continue;
    const std::vector<SelectionFilter*> ofType = filters(ESelectionType(bit));
    all.insert(all.end(), ofType.begin(), ofType.end());
  }
  return all;
}
}
