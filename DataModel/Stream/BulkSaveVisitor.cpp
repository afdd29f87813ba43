#include "DataModel/Stream/BulkSaveVisitor.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Impl/SaveContext.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Visitor/ReachableEntitiesVisitor.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/NameValueMap.h"

namespace Qv {
BulkSaveVisitor::BulkSaveVisitor(Segment* pSegment) {
  if (const SaveContext* const pSaveContext = pSegment->asset()->impl()->saveContext()) {
    context().isAutoSaving(pSaveContext->isAutoSaving());
    context().isCopyingAssetToDisk(pSaveContext->isCopyingAssetToDisk());
    context().isCopyingAssetToDocument(pSaveContext->isCopyingAssetToDocument());
  }
  segment(pSegment);
  followStrongRefs(false);
}

BulkSaveVisitor::BulkSaveVisitor(Segment* pSegment, IVisitable* pEntity) : Visitor(pEntity) {
  segment(pSegment);
  followStrongRefs(false);
}

BulkSaveVisitor::BulkSaveVisitor() { followStrongRefs(false); }
BulkSaveVisitor::~BulkSaveVisitor() = default;

// Named values can refer to entities of other segments, which those segments write themselves.
void BulkSaveVisitor::collectEntities() {
  std::set<ValueMetaType*> valueTypes;
  {
    ReachableEntitiesVisitor walk(segment());
    walk.isAutoSaving(visitorContext().isAutoSaving());
    walk.calculateResults(/*withLeaked*/ false);
    for (const StatusCode& code : walk.visitorStatus().topLevelStatusCodes()) addStatus(code);
    if (visitorStatus().isError()) return;
    m_entities = walk.takeReachableEntities();
    valueTypes = walk.reachableValueTypes();
  }
  std::erase_if(m_entities, [this](const StrongRef<Entity>& entity) { return entity->segment() != segment(); });
  segment()->impl()->buildMetaTypeRecords(m_entities, valueTypes);
  segment()->impl()->clearEntityPositions(m_entities.size());
  std::vector<IVisitable*> visitables;
  visitables.reserve(m_entities.size());
  for (const StrongRef<Entity>& entity : m_entities) visitables.push_back(Entity::extractIVisitable(entity.target()));
  this->visitables(std::move(visitables));
}

void BulkSaveVisitor::writeMember(MemberMetaType* pMeta, const void* pData, bool returnPass) {
  if (!pMeta) return;  // a field of unknown type is only listed
  if (returnPass)
    pMeta->postSave(pData, visitorContext());
  else
    pMeta->save(pData, m_pStream, visitorContext());
}

VisitorResult BulkSaveVisitor::onVisit(Member* pMember, bool returnPass) {
  writeMember(pMember->meta(), pMember->data(visitorContext()), returnPass);
  return {};
}

VisitorResult BulkSaveVisitor::onVisit(NestedMember* pMember, bool returnPass) {
  writeMember(pMember->meta(), pMember->data(), returnPass);
  return {};
}

VisitorResult BulkSaveVisitor::onVisit(NameValueMap* pMap, bool returnPass) {
  if (!returnPass) pMap->save(m_pStream, visitorContext());
  return {};
}

VisitorResult BulkSaveVisitor::onVisit(ValueHolder* pHolder, bool returnPass) {
  if (!returnPass) pHolder->save(m_pStream, visitorContext());
  return {};
}
}
