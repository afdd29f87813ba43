/*
 * Saves the given segment, then loads the file, meta data before bulk data, into a new segment
 * whose document closes together with this object.
 */
#include "DataModel/Utility/TestSupport/ReloadedSegment.h"

#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/SegmentTestor.h"
#include "Platform/Base/Status.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
ReloadedSegment::ReloadedSegment(Segment* ownSegment, const std::wstring& path, bool binary)
    : m_finder(SegmentFinder::makeNewThenDelete()) {
  const BinaryPersistenceSwitch form(binary);
  Status status;
  {
    // The block ends the testor for saving before another one takes the same path for loading.
    const SegmentTestor testor(ownSegment, path, /*load*/ false);
    ownSegment->save(status);
  }
  const SegmentTestor testor(segment(), path, /*load*/ true);
  segment()->loadMeta(status);
  segment()->loadBulk(status);
}
}
