#pragma once
// Whether browser segments are written to packages.

namespace Qv {
class Segment;

class SegmentationFFManager {
public:
  static SegmentationFFManager* get();
  bool IsFFEnabled() const;  // the environment decides, else the feature flag
  // Always true but for a browser segment that was never saved.
  bool shouldPersistSegment(const Segment* segment) const;

private:
  SegmentationFFManager() = default;
};
}
