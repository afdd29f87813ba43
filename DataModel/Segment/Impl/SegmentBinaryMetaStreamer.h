#pragma once
// The part "MetaStream.dat" of a segment: all that is needed before and while its entities are read.
#include "Platform/Streams/Streams.h"

#include <cstdint>
#include <string>

namespace Qv {
class MetaType;
class Segment;
class SegmentImpl;
class Status;

// For one load or one save. It is written after the bulk stream, which builds the meta-type records and positions.
class SegmentBinaryMetaStreamer {
public:
  explicit SegmentBinaryMetaStreamer(Segment* segment) : SegmentBinaryMetaStreamer(segment, nullptr) {}
  SegmentBinaryMetaStreamer(Segment* segment, IBinaryWriteStream* stream);  // writes there and makes no part
  static unsigned int currentVersion() { return 8; }
  static const std::wstring& metaStreamPartName();

  // A missing part is an error in the status; data that can't be read or is too new is an exception.
  void load(Status& status);
  void save(Status& status);  // a status that holds an error already leaves the part as it is

private:
  void readSoftwareVersion(unsigned int legacyVersion);
  void checkStreamerVersion() const;
  void readSegmentType() const;
  void readMetaTypes();
  void checkMigration(const MetaType& metaType, std::uint32_t persistedVersion) const;  // throws when there is none
  void checkOlderFileIsWanted() const;                                                  // throws when it isn't
  void markAssetMigrating() const;
  void readPositions();
  void readMigratorNumbers() const;
  void writeAll() const;
  void writeMetaTypes() const;
  void writePositions() const;
  void writeMigratorNumbers() const;

  Segment* const m_pSegment;
  SegmentImpl& m_segment;
  IBinaryWriteStream* m_pWriteStream;
  const IBinaryReadStream* m_pReadStream = nullptr;
};
}
