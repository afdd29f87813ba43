#pragma once
// Writes and reads the part "MetaStream.xml" of a segment; see XmlMetaStream.h.
#include "DataModel/Segment/Impl/SegmentVersions.h"

namespace Qv {
class IXmlWriteStream;
class Segment;
class Status;
class XMLNode;

// For one load or one save. It is written after the bulk stream, which builds the meta-type records.
class SegmentXmlMetaStreamer {
public:
  explicit SegmentXmlMetaStreamer(Segment* segment) : SegmentXmlMetaStreamer(segment, nullptr) {}
  SegmentXmlMetaStreamer(Segment* segment, IXmlWriteStream* stream);  // writes there and makes no part
  static unsigned int currentVersion() { return 1; }

  // A missing part is an error in the status; data that can't be read or is of another version is an exception, since
  // nothing migrates in this form.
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
