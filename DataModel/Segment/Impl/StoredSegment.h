#pragma once
#include "DataModel/Segment/Impl/MetaTypeRecord.h"
#include "DataModel/Segment/Impl/SegmentBinaryMetaStreamer.h"
#include "DataModel/Segment/Impl/XSegRefTable.h"
#include "Platform/Base/SoftwareVersion.h"

#include <atomic>
#include <boost/uuid/uuid.hpp>
#include <cstdint>
#include <unordered_map>
#include <utility>
#include <vector>

namespace Qv {
// An entity id that only rises. Other threads may read it meanwhile, and it is copied like a number.
class RisingId {
public:
  RisingId() = default;
  RisingId(const RisingId& other) : m_id(other.get()) {}
  RisingId& operator=(const RisingId& other) {
    m_id.store(other.get(), std::memory_order_relaxed);
    return *this;
  }
  uint64 get() const { return m_id.load(std::memory_order_relaxed); }
  void raiseTo(uint64 id) {
    uint64 present = get();
    while (id > present && !m_id.compare_exchange_weak(present, id, std::memory_order_relaxed)) {}
  }

private:
  std::atomic<uint64> m_id = 0;
};

// The data in a segment's streams besides its entities. Later saves, and references from other segments, need this data
// as it is in the package. So code that writes or reads streams elsewhere puts another object in the place of this one
// meanwhile.
struct StoredSegment {
  using Positions = std::vector<std::pair<uint64, uint64>>;  // ascending ids

  explicit StoredSegment(Segment* segment) : xSegRefTable(segment) {}
  // What the next save takes over: the keys of references, the versions, and the counter, so that no id is given away
  // twice. The save makes the rest anew.
  StoredSegment next() const {
    StoredSegment next(xSegRefTable.owningSeg());
    next.xSegRefTable = xSegRefTable;
    next.highestId = highestId;
    next.currentVersion = currentVersion;
    next.previousVersions = previousVersions;
    next.bulkSize = bulkSize;
    return next;
  }

  std::uint32_t streamVersion = SegmentBinaryMetaStreamer::currentVersion();
  SoftwareVersion::VersionInfo softwareVersion;
  boost::uuids::uuid currentVersion{};
  std::vector<boost::uuids::uuid> previousVersions;
  std::vector<MetaTypeRecord> metaTypes;
  std::unordered_map<const UniqueString*, unsigned int> metaTypeIndices;
  // Whether the segment stores an older version of a class. This is known after SegmentImpl::findEntityMetaTypes().
  bool hasOlderTypes = false;
  Positions entityPositions;
  Positions commonDataPositions;
  RisingId highestId;
  XSegRefTable xSegRefTable;
  uint64 bulkSize = 0;  // the size of the binary bulk stream when it was last loaded
};
}
