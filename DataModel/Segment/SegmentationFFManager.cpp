/*
 * Decides whether a segment is written, and asks for the feature only when a browser segment isn't
 * on disk yet.
 */
#include "DataModel/Segment/SegmentationFFManager.h"

#include "DataModel/Segment/Segment.h"
#include "Platform/Base/OS.h"
#include "Platform/Events/FeatureFlags.h"

namespace Qv {
SegmentationFFManager* SegmentationFFManager::get() {
  static SegmentationFFManager manager;
  return &manager;
}

bool SegmentationFFManager::IsFFEnabled() const {
  // Read once, at the first call, so later changes to the environment have no effect. The feature
  // flag is asked anew at each call that gets that far.
  static const bool isSetByEnvironment = OS::platformGetEnvironmentVariable("BrowserSegmentationEnabled") == "YES";
  return isSetByEnvironment || FlagsManager::get()->isFeatureEnabled("design-performance-segmentation", true, false);
}

bool SegmentationFFManager::shouldPersistSegment(const Segment* segment) const {
  if (!segment) return false;
  if (segment->segmentType()->velkornType() != SegmentType::eBrowser || segment->existsOnDisk()) return true;
  return IsFFEnabled() && segment->segmentType()->addIn() == "Orvida";
}
}
