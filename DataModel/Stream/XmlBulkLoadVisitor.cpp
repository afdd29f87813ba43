#include "DataModel/Stream/XmlBulkLoadVisitor.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"

namespace Qv {
XmlBulkLoadVisitor::XmlBulkLoadVisitor(Segment* segment)
    : BulkLoadVisitor(segment), m_stream(segment, /*isReading*/ true, nullptr) {
  context().isLoadingCopiedAsset(segment->asset()->isLoadingCopiedAsset());
}

void XmlBulkLoadVisitor::load(Status& status) {
  m_stream.initialize(status);
  if (status.isError()) return;
  buildEntities();
  visit();
  blameClass();
  status += visitorStatus();
}

// The walk finds elements by their place. So elements from which no entity can be made (see EntityMetaType::make) are
// removed first.
void XmlBulkLoadVisitor::buildEntities() {
  segment()->impl()->findEntityMetaTypes();
  XMLNode entities = m_stream.bulkStreamNode();
  const std::vector<XMLNode> nodes = entities.getChildren();
  std::vector<IVisitable*> visitables;
  m_entities.reserve(nodes.size());
  visitables.reserve(nodes.size());
  for (const XMLNode& node : nodes) {
    StrongRef<Entity> entity = EntityMetaType::make(segment(), node);
    if (entity.isNull()) {
      entities.removeChild(node);
      continue;
    }
    visitables.push_back(Entity::extractIVisitable(entity.target()));
    m_entities.push_back(std::move(entity));
  }
  this->visitables(visitables);
  m_bAddInMissing = segment()->asset()->isAddInMissing();
}

VisitorResult XmlBulkLoadVisitor::onVisit(Entity* entity, bool returnPass) {
  EntityMetaType* const metaType = entity->metaType();
  m_pClassBeingRead = returnPass ? nullptr : metaType;
  if (returnPass) {
    metaType->postLoad(entity, &m_stream, visitorContext());
  } else {
    metaType->load(entity, &m_stream, visitorContext());
    if (m_bAddInMissing) segment()->impl()->holdEntity(entity);
  }
  return {};
}
}
