#pragma once
// Writes and reads the part "MetaStream.xml" of a segment; see XmlMetaStream.h.
#include "DataModel/Segment/Impl/SegmentVersions.h"

namespace Qv {
class IXmlWriteStream;
class Segment;
class Status;
class XMLNode;

// Each object serves one load or one save. The meta stream is written after the bulk stream, which builds the meta-type
// records.
class SegmentXmlMetaStreamer {
public:
  explicit SegmentXmlMetaStreamer(Segment* segment) : SegmentXmlMetaStreamer(segment, nullptr) {}
  SegmentXmlMetaStreamer(Segment* segment, IXmlWriteStream* stream);  // writes to that stream and makes no part
  static unsigned int currentVersion() { return 1; }

  // When the part is missing, the status has an error. Data that can't be read throws an exception, and so does data of
  // another version, since XML can't be migrated.
  void load(Status& status);
  void save(Status& status);

private:
  void checkStreamVersion() const;
  void readMetaTypes(const XMLNode& records);
  [[noreturn]] void refuse(bool isNewer, const VersionDetails& details) const;

  Segment* const m_pSegment;
  SegmentImpl& m_segment;
  IXmlWriteStream* const m_pWriteStream;
};
}
