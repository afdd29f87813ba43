// The streams of a segment: written and read in memory, by one thread and by eight.
#include "Bench/Bench.h"
#include "Bench/SampleEntity.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "Platform/Base/Status.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/ZipPackage.h"

#include <deque>
#include <stdexcept>
#include <tbb/global_control.h>
#include <tbb/parallel_for.h>

namespace Qv::Bench {
namespace {
// The package has to be in place before the first save(). The entities are made in chains of 256.
struct StoredSegment : SampleSegment {
  explicit StoredSegment(unsigned int entities) {
    Status status;
    document()->impl()->zipPackage(ZipPackage::create({}, status));
    SampleEntity::makeMany(primarySegment(), entities, 256);
  }
  void save() {
    Status status;
    primarySegment()->save(status);
    check(status);
  }
  // Reads back what save() wrote, so a save has to come first. The entities in memory are released
  // and the meta data is loaded before the clock starts; only the bulk stream is timed.
  double load() {
    Status status;
    primarySegment()->impl()->releaseEntities();
    primarySegment()->loadMeta(status);
    const double time = seconds([&] { primarySegment()->loadBulk(status); });
    check(status);
    return time;
  }
  double bytes() { return primarySegment()->impl()->streamFolder()->getPart(L"BulkStream.dat")->size(); }
  static void check(const Status& status) {
    if (status.isError()) throw std::runtime_error("The segment's streams can't be used");
  }
};

// load() returns its own time, so the median is taken of those figures and not of the whole call.
// Afterwards the option, which isn't tied to this segment, is set to true.
double medianLoad(StoredSegment& segment, bool multiThreaded) {
  MultiThreadOptionGroup::multiThreadLoad(multiThreaded);
  const double time = median(5, [&] { return segment.load(); });
  MultiThreadOptionGroup::multiThreadLoad(true);
  return time;
}
}

// "write8" writes the same entities as eight segments, side by side.
QV_BENCH(streams, 200000) {
  // The limit holds as long as this object lives, here to the end of the bench.
  const tbb::global_control threads(tbb::global_control::max_allowed_parallelism, 8);
  StoredSegment segment(n);
  report("write", medianSeconds(5, [&] { segment.save(); }));
  report("read", medianLoad(segment, false));
  report("read8", medianLoad(segment, true));
  report("entitySize", segment.bytes() / n, "bytes");
  // A deque builds its elements in place and doesn't move them as it grows. With 200000 entities,
  // each of the eight parts gets 25000.
  std::deque<StoredSegment> parts;
  for (int i = 0; i < 8; ++i) parts.emplace_back(n / 8);
  report("write8", medianSeconds(5, [&] { tbb::parallel_for(0, 8, [&](int i) { parts[i].save(); }); }));
}

QV_BENCH(xml, 200000) {
  StoredSegment segment(n);
  // Set before the first save, so that writing and reading use the same form, and set to true
  // again at the end for benches that run later.
  PersistenceOptionGroup::binaryPersistence(false);
  report("write", medianSeconds(3, [&] { segment.save(); }));
  report("read", median(3, [&] { return segment.load(); }));
  PersistenceOptionGroup::binaryPersistence(true);
}
}
