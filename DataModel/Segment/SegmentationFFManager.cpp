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
  static const bool isSetByEnvironment = OS::platformGetEnvironmentVariable("BrowserSegmentationEnabled") == "YES";
  return isSetByEnvironment || FlagsManager::get()->isFeatureEnabled("design-performance-segmentation", true, false);
}

bool SegmentationFFManager::shouldPersistSegment(const Segment* pSegment) const {
  if (!pSegment) return false;
  if (pSegment->segmentType()->velkornType() != SegmentType::eBrowser || pSegment->existsOnDisk()) return true;
  return IsFFEnabled() && pSegment->segmentType()->addIn() == "Orvida";
}
}
