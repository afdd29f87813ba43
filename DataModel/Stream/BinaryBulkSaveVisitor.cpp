#include "DataModel/Stream/BinaryBulkSaveVisitor.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/NameValueMap.h"

namespace Qv {
BinaryBulkSaveVisitor::BinaryBulkSaveVisitor(Entity* pEntity, IWriteStreamBase* pStream)
    : Visitor(Entity::extractIVisitable(pEntity)), m_pStream(pStream) {
  context().isUndoRedoOrAbort(true);
  segment(pEntity->segment());
  followStrongRefs(false);
  writesDirectlyTo(binary(pStream));
}

void BinaryBulkSaveVisitor::save(Status& status) {
  visit();
  status += visitorStatus();
}

bool BinaryBulkSaveVisitor::saveAnother(Entity* pEntity) {
  segment(pEntity->segment());
  visitOnly(Entity::extractIVisitable(pEntity));
  return !visitorStatus().isError();
}

VisitorResult BinaryBulkSaveVisitor::onVisit(Entity* pEntity, bool returnPass) {
  static const auto& noMetaText = *new std::string;
  EntityMetaType* const pMetaType = pEntity->metaType();
  if (returnPass)
    pMetaType->postSave(pEntity, m_pStream, visitorContext());
  else
    pMetaType->save(pEntity, noMetaText, m_pStream, visitorContext());
  return {};
}

VisitorResult BinaryBulkSaveVisitor::onVisit(Member* pMember, bool returnPass) {
  const void* const pData = pMember->data(visitorContext());
  if (returnPass)
    pMember->meta()->postSave(pData, visitorContext());
  else
    pMember->meta()->save(pData, m_pStream, visitorContext());
  return {};
}

VisitorResult BinaryBulkSaveVisitor::onVisit(NestedMember* pMember, bool returnPass) {
  if (returnPass)
    pMember->meta()->postSave(pMember->data(), visitorContext());
  else
    pMember->meta()->save(pMember->data(), m_pStream, visitorContext());
  return {};
}

VisitorResult BinaryBulkSaveVisitor::onVisit(NameValueMap* pMap, bool returnPass) {
  if (!returnPass) pMap->save(m_pStream, visitorContext());
  return {};
}

VisitorResult BinaryBulkSaveVisitor::onVisit(ValueHolder* pHolder, bool returnPass) {
  if (!returnPass) pHolder->save(m_pStream, visitorContext());
  return {};
}
}
