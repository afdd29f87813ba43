/*
 * Ties an adapter to its segment on construction, which needs a non-null segment, and gives the
 * hooks empty defaults, so subclasses override only what they need.
 */
#include "DataModel/Segment/SegmentAdapter.h"

#include "DataModel/Segment/Segment.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(SegmentAdapter, "Qv::SegmentAdapter", Object)

SegmentAdapter::SegmentAdapter(Segment* segment) : m_pSegment(segment) { segment->adapter(this); }
SegmentAdapter::~SegmentAdapter() { onPreDeletion(); }
void SegmentAdapter::onPreMigrate(const std::string&) {}
void SegmentAdapter::onPostMigrate(const std::string&) {}
void SegmentAdapter::onInitializeNewSegment() {}
void SegmentAdapter::destroy() { delete this; }
}
