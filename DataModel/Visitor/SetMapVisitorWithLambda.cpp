#include "DataModel/Visitor/SetMapVisitorWithLambda.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"

namespace Qv {
SetMapVisitorWithLambda::SetMapVisitorWithLambda(const PassiveRef<Entity>& entity, const std::string& memberId,
                                                 ValueMetaType* pValueType, CollectionCallback collectionCallback,
                                                 ValueCallback valueCallback)
    : m_entity(entity),
      m_memberId(memberId),
      m_pValueType(pValueType),
      m_collectionCallback(std::move(collectionCallback)),
      m_valueCallback(std::move(valueCallback)) {
  Entity* const pEntity = m_entity.target();
  if (!QV_CHECK(pEntity)) return;
  visitable(Entity::extractIVisitable(pEntity));
  segment(pEntity->segment());
}

bool SetMapVisitorWithLambda::isWanted(const MemberMetaType* pMeta) const {
  return pMeta && MetaType::isBaseOrSame(m_pValueType, pMeta);
}

VisitorResult SetMapVisitorWithLambda::onVisit(Member* pMember, bool returnPass) {
  if (pMember->id() != m_memberId) return {};
  m_nInSetMap += returnPass ? -1 : 1;
  QV_CHECK(m_nInSetMap == (returnPass ? 0 : 1), returnPass ? "m_nInSetMap == 0" : "m_nInSetMap == 1");
  MemberMetaType* const pMeta = pMember->meta();
  const bool isCollection = pMeta && pMeta->isCollection();
  void* const pData = pMember->realAddress(visitorContext());
  if (!returnPass && !isCollection && isWanted(pMeta)) m_valueCallback(pData, m_pValueType, visitorContext());
  if (returnPass && isCollection) m_collectionCallback(pData, pMeta, visitorContext());
  return {};
}

VisitorResult SetMapVisitorWithLambda::onVisit(NestedMember* pNested, bool returnPass) {
  if (!returnPass && m_nInSetMap != 0 && pNested->meta() && pNested->meta()->isValueType() && isWanted(pNested->meta()))
    m_valueCallback(pNested->data(), m_pValueType, visitorContext());
  return {};
}
}
