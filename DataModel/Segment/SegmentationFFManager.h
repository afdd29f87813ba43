#pragma once
// Whether browser segments are written to packages.

namespace Qv {
class Segment;

class SegmentationFFManager {
public:
  static SegmentationFFManager* get();
  bool IsFFEnabled() const;  // set by the environment, or else by the feature flag
  // Always true, except for a browser segment that was never saved. That is written only if the feature is on and the
  // segment belongs to the application's own add-in.
  bool shouldPersistSegment(const Segment* segment) const;

private:
  SegmentationFFManager() = default;
};
}
