#pragma once
// Writes the entities of a segment in the XML form; see XmlBulkStream.h.
#include "DataModel/Stream/BulkSaveVisitor.h"
#include "DataModel/Stream/XmlBulkStream.h"

namespace Qv {
class XmlBulkSaveVisitor : public BulkSaveVisitor {
public:
  // Writes all entities that the segment's roots reach, into the segment's part "BulkStream.xml" or the given stream.
  // The segment then has the meta-type records that its meta stream needs.
  XmlBulkSaveVisitor(Segment* segment, IXmlWriteStream* stream);
  void save(Status& status);

protected:
  XmlBulkSaveVisitor() { stream(&m_stream); }  // for entities that the subclass names, into a document of its own
  XmlBulkStream& xmlStream() { return m_stream; }

  using BulkSaveVisitor::onVisit;
  VisitorResult onVisit(Member* member, bool returnPass) override;
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity* entity, bool returnPass) override;

private:
  XmlBulkStream m_stream;
};
}
