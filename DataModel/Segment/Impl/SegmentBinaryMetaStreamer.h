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

// Each object serves one load or one save. The meta stream is written after the bulk stream, which builds the meta-type
// records and positions.
class SegmentBinaryMetaStreamer {
public:
  explicit SegmentBinaryMetaStreamer(Segment* segment) : SegmentBinaryMetaStreamer(segment, nullptr) {}
  SegmentBinaryMetaStreamer(Segment* segment, IBinaryWriteStream* stream);  // writes to that stream and makes no part
  static unsigned int currentVersion() { return 8; }
  static const std::wstring& metaStreamPartName();

  // When the part is missing, the status has an error. Data that can't be read or is too new throws an exception.
  void load(Status& status);
  void save(Status& status);  // does nothing when the status already has an error

private:
  void readSoftwareVersion(unsigned int legacyVersion);
  void checkStreamerVersion() const;
  void readSegmentType() const;
  void readMetaTypes();
  // Throws when there is no migration from that version.
  void checkMigration(const MetaType& metaType, std::uint32_t persistedVersion) const;
  void checkOlderFileIsWanted() const;  // throws when older files are refused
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
