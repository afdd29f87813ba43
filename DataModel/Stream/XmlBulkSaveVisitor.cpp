#include "DataModel/Stream/XmlBulkSaveVisitor.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"

namespace Qv {
XmlBulkSaveVisitor::XmlBulkSaveVisitor(Segment* segment, IXmlWriteStream* output)
    : BulkSaveVisitor(segment), m_stream(segment, /*isReading*/ false, output) {
  stream(&m_stream);
  collectEntities();
}

void XmlBulkSaveVisitor::save(Status& status) {
  m_stream.initialize(status);
  XMLDocument& document = m_stream.document();
  document.setRoot(document.createNode(XmlBulkStream::bulkStreamKey()));
  if (!visitorStatus().isError()) visitEach(collectedEntities());
  if (!visitorStatus().isError()) m_stream.terminate(status);
  status += visitorStatus();
}

// A member of unknown type gets an empty element, since readers count the elements.
VisitorResult XmlBulkSaveVisitor::onVisit(Member* member, bool returnPass) {
  if (!member->meta() && !returnPass) m_stream.appendMember(visitorContext());
  return BulkSaveVisitor::onVisit(member, returnPass);
}

VisitorResult XmlBulkSaveVisitor::onVisit(Entity* entity, bool returnPass) {
  EntityMetaType* const metaType = entity->metaType();
  if (returnPass)
    metaType->postSave(entity, &m_stream, visitorContext());
  else
    metaType->save(entity, std::to_string(segment()->impl()->persistedMetaTypeIndex(metaType)), &m_stream,
                   visitorContext());
  return {};
}
}
