/*
 * Passes the values of one type in one member of an entity to a callback, and then the member
 * itself to another one if it is a collection. The constructor sets the entity as the start.
 * During the walk, onVisit() for members keeps m_nInSetMap, and isWanted() lets values through
 * only while it isn't 0.
 */
#include "DataModel/Visitor/SetMapVisitorWithLambda.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"

namespace Qv {
SetMapVisitorWithLambda::SetMapVisitorWithLambda(const PassiveRef<Entity>& entity, const std::string& memberId,
                                                 ValueMetaType* valueType, CollectionCallback collectionCallback,
                                                 ValueCallback valueCallback)
    : m_entity(entity),
      m_memberId(memberId),
      m_pValueType(valueType),
      m_collectionCallback(std::move(collectionCallback)),
      m_valueCallback(std::move(valueCallback)) {
  Entity* const current = m_entity.target();
  if (!QV_CHECK(current, "pEntity")) return;
  visitable(Entity::extractIVisitable(current));
  segment(current->segment());
}

bool SetMapVisitorWithLambda::isWanted(const MemberMetaType* meta) const {
  return m_nInSetMap != 0 && MetaType::isBaseOrSame(m_pValueType, meta);
}

VisitorResult SetMapVisitorWithLambda::onVisit(Member* member, bool returnPass) {
  const bool isTheMember = member->id() == m_memberId;
  // This is a count and not a flag, since a member inside may have the same id. Then it goes 1, 2,
  // 1, 0, and the values after the inner member are still found.
  if (isTheMember) m_nInSetMap += returnPass ? -1 : 1;
  MemberMetaType* const meta = member->meta();
  void* const data = member->realAddress(visitorContext());
  // The count has gone up already, so the member's own value is passed too if its type fits.
  if (!returnPass && isWanted(meta)) m_valueCallback(data, m_pValueType, visitorContext());
  if (returnPass && isTheMember && meta && meta->isCollection()) m_collectionCallback(data, meta, visitorContext());
  return {};
}

VisitorResult SetMapVisitorWithLambda::onVisit(NestedMember* nested, bool returnPass) {
  if (!returnPass && isWanted(nested->meta())) m_valueCallback(nested->data(), m_pValueType, visitorContext());
  return {};
}
}
