#include "DataModel/Stream/XmlBulkSaveVisitor.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"

namespace Qv {
XmlBulkSaveVisitor::XmlBulkSaveVisitor(Segment* pSegment, IXmlWriteStream* pStream)
    : BulkSaveVisitor(pSegment), m_stream(pSegment, /*isReading*/ false, pStream) {
  stream(&m_stream);
  collectEntities();
}

void XmlBulkSaveVisitor::save(Status& status) {
  m_stream.initialize(status);
  XMLDocument& document = m_stream.document();
  document.setRoot(document.createNode(XmlBulkStream::bulkStreamKey()));
  if (!visitorStatus().isError()) visit();
  if (!visitorStatus().isError()) m_stream.terminate(status);
  status += visitorStatus();
}

// One of unknown type has an empty element: readers count.
VisitorResult XmlBulkSaveVisitor::onVisit(Member* pMember, bool returnPass) {
  if (!pMember->meta() && !returnPass) m_stream.appendMember(visitorContext());
  return BulkSaveVisitor::onVisit(pMember, returnPass);
}

VisitorResult XmlBulkSaveVisitor::onVisit(Entity* pEntity, bool returnPass) {
  EntityMetaType* const pMetaType = pEntity->metaType();
  if (returnPass)
    pMetaType->postSave(pEntity, &m_stream, visitorContext());
  else
    pMetaType->save(pEntity, std::to_string(segment()->impl()->persistedMetaTypeIndex(pMetaType)), &m_stream,
                    visitorContext());
  return {};
}
}
