#pragma once
#include "DataModel/Selection/LogicalSelection.h"

#include <cstdint>
#include <map>
#include <vector>

namespace Qv {
class IMeasureClient;
class Measurable;
class SelectionFilter;

// Hands a measurement to the measurables of one, two or three selections, and keeps the settings and the filters of the
// application's measure command. It belongs to the UI thread.
class MeasureMgr {
public:
  // A distance runs from the first point to the second. An angle has its vertex at the second point, and the other two
  // lie on its arms. Points that a measurement does not give are left as they were.
  struct MeasureResult {
    double value = 0;
    TqGePoint3d firstPoint, secondPoint, thirdPoint;
  };
  // The application defines all other values. Two of its measurements have components that can be asked for.
  enum EMeasureType : std::uint32_t {
    eDeltaX = 18,
    eDeltaY = 19,
    eDeltaZ = 20,
    eThreePoints = 21,
    eSecondDeltaX = 25,
    eSecondDeltaY = 26,
    eSecondDeltaZ = 27
  };
  enum EMeasureMode : std::uint32_t {};    // only passed on to the measurables
  enum ESelectionType : std::uint32_t {};  // single bits
  enum EMeasureDeltaCoordSystem : std::uint32_t { eWorld = 0, eOwnSystem = 1, eOtherSystem = 2 };
  using Filters = std::map<ESelectionType, std::vector<SelectionFilter*>>;

  static MeasureMgr* get();

  // Measuring. The result is false when a selection is null or invalid or has no measurable, and when no measurable
  // supports the measurement. When the first of two selections can't measure, the second does. Then the result's first
  // point lies on the second selection.
  bool measure(const StrongRef<LogicalSelection>& selection, EMeasureType type, MeasureResult& result,
               EMeasureMode mode) const;
  bool measure(const StrongRef<LogicalSelection>& first, const StrongRef<LogicalSelection>& second, EMeasureType type,
               MeasureResult& result, EMeasureMode mode) const;
  bool measure(const Measurable* first, const Measurable* second, EMeasureType type, MeasureResult& result,
               EMeasureMode mode) const;
  // Takes only eThreePoints, and only measurables that are an IMeasurablePoint.
  bool measure(const StrongRef<LogicalSelection>& first, const StrongRef<LogicalSelection>& second,
               const StrongRef<LogicalSelection>& third, EMeasureType type, MeasureResult& result) const;
  bool isFullArc(const StrongRef<LogicalSelection>& selection) const;
  // Asks the clients until one knows the loop that the selection belongs to.
  bool getLoopSelections(const StrongRef<LogicalSelection>& selection, std::vector<StrongRef<Selection>>& loop);

  // Filters. They belong to the clients.
  void initialize();  // collects the filters of the clients that were made since the last call
  std::vector<SelectionFilter*> filters(ESelectionType type) const;
  // The filters of the types in selectionTypes(), beginning with the lowest bit.
  std::vector<SelectionFilter*> allFilters() const;

  // ---- Settings ----
  unsigned int selectionTypes() const { return m_selectionTypes; }
  void selectionTypes(unsigned int mask) { m_selectionTypes = mask; }
  unsigned int measureSelectionTypes() const { return m_measureSelectionTypes; }
  void measureSelectionTypes(unsigned int mask) { m_measureSelectionTypes = mask; }
  void addMeasureSelectionType(ESelectionType type) { m_measureSelectionTypes |= type; }
  void removeMeasureSelectionType(ESelectionType type) { m_measureSelectionTypes &= ~type; }
  EMeasureDeltaCoordSystem deltaCoordSystem() const { return m_deltaCoordSystem; }
  void deltaCoordSystem(EMeasureDeltaCoordSystem system) { m_deltaCoordSystem = system; }

private:
  friend class IMeasureClient;
  MeasureMgr() = default;
  void registerClient(IMeasureClient* client);
  void unregisterClient(IMeasureClient* client);
  IMeasureClient* clientAfter(IMeasureClient* client) const;
  void addFilters(const Filters& filters);
  void removeFilters(const Filters& filters);

  unsigned int m_selectionTypes = 63;
  Filters m_filters;
  std::map<IMeasureClient*, Filters> m_clients;
  EMeasureDeltaCoordSystem m_deltaCoordSystem = eOwnSystem;
  unsigned int m_measureSelectionTypes = 15;
};
}
