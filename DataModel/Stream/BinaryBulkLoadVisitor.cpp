#include "DataModel/Stream/BinaryBulkLoadVisitor.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/NameValueMap.h"

namespace Qv {
BinaryBulkLoadVisitor::BinaryBulkLoadVisitor(Entity* pEntity, IBinaryReadStream* pStream)
    : m_pEntityBeingLoaded(pEntity), m_pStream(pStream) {
  context().isUndoRedoOrAbort(true);
  segment(pEntity->segment());
  followStrongRefs(false);
  readsDirectlyFrom(pStream);
}

void BinaryBulkLoadVisitor::load(Status& status) {
  status += m_pEntityBeingLoaded->metaType()->loadFromUndoStream(this, m_pEntityBeingLoaded);
}

bool BinaryBulkLoadVisitor::loadAnother(Entity* pEntity) {
  segment(pEntity->segment());
  return !pEntity->metaType()->loadFromUndoStream(this, pEntity).isError();
}

VisitorResult BinaryBulkLoadVisitor::onVisit(Entity* pEntity, bool returnPass) {
  EntityMetaType* const pMetaType = pEntity->metaType();
  if (returnPass)
    pMetaType->postLoad(pEntity, m_pStream, visitorContext());
  else
    pMetaType->load(pEntity, m_pStream, visitorContext());
  return {};
}

VisitorResult BinaryBulkLoadVisitor::onVisit(Member* pMember, bool returnPass) {
  void* const pData = pMember->realAddress(visitorContext());
  if (returnPass)
    pMember->meta()->postLoad(pData, visitorContext());
  else
    pMember->meta()->load(pData, m_pStream, visitorContext());
  return {};
}

VisitorResult BinaryBulkLoadVisitor::onVisit(NestedMember* pMember, bool returnPass) {
  if (returnPass)
    pMember->meta()->postLoad(pMember->data(), visitorContext());
  else
    pMember->meta()->load(pMember->data(), m_pStream, visitorContext());
  return {};
}

VisitorResult BinaryBulkLoadVisitor::onVisit(NameValueMap* pMap, bool returnPass) {
  if (returnPass)
    pMap->rekeyByName();
  else
    pMap->load(m_pStream, visitorContext());
  return {};
}

VisitorResult BinaryBulkLoadVisitor::onVisit(ValueHolder* pHolder, bool returnPass) {
  if (!returnPass) pHolder->load(m_pStream, visitorContext());
  return {};
}
}
