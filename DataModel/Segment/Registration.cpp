#include "DataModel/Registration.h"

#include "DataModel/Segment/SegmentAdapter.h"
#include "DataModel/Segment/SegmentType.h"

namespace Qv {
void registerSegment() {
  static const InterfaceRegister segmentAdapter("Qv::SegmentAdapter", SegmentAdapter::queryInterfaceOrGetInterfaces);

  static SegmentType unknown("Unknown", SegmentType::eUnknown, /*transacting*/ true);
  static SegmentType transient("Transient", SegmentType::eTransient, /*transacting*/ false);
  static SegmentType transientTransacted("TransientTransacted", SegmentType::eTransientTransacted,
                                         /*transacting*/ true);
}
}
