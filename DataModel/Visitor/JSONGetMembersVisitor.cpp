#include "DataModel/Visitor/JSONGetMembersVisitor.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/NameValueMap.h"

#include <algorithm>

namespace Qv {
JSONGetMembersVisitor::JSONGetMembersVisitor(Entity* pEntity) : Visitor(Entity::extractIVisitable(pEntity)) {
  segment(pEntity->segment());
  followStrongRefs(false);
}

const std::string& JSONGetMembersVisitor::getMembers() {
  visit();
  return m_stream.text();
}

void JSONGetMembersVisitor::addKey(const std::string& key) {
  m_stream.addOpeningText("\"");
  m_stream.addText(key + "\" : ");
}

// Classes may use the same script id as those that they derive from. Then the number of the classes between tells.
std::string JSONGetMembersVisitor::keyOf(const Member* pMember) const {
  const std::string& id = pMember->scriptId();
  const MemberSet* const pOwn = pMember->memberSet();
  Entity* const pEntity = pOwn->entityMetaType() ? visitorContext().currentEntity() : nullptr;
  if (!pEntity) return id;
  int count = 0;
  const MemberSet* pSet = pEntity->outerMemberSet();
  for (; pSet && pSet != pOwn; pSet = pSet->base())
    if (const Member* const pOther = pSet->memberFromScriptId(id)) count += pOther->memberSet() == pSet;
  return count ? id + std::to_string(count) : id;
}

VisitorResult JSONGetMembersVisitor::onVisit(Entity* pEntity, bool returnPass) {
  if (returnPass) {
    m_stream.addClosingText("}");
    return {};
  }
  m_stream.addOpeningText("{ \"interfaceId\" : \"");
  m_stream.addText(pEntity->getInterfaceId()->name() + "\"");
  m_stream.addSeparatorText(", ");
  m_stream.addOpeningText("\"segment\" : ");
  m_stream.addText(std::to_string(pEntity->segment()->sessionWideID()));
  m_stream.addSeparatorText(", ");
  return {};
}

VisitorResult JSONGetMembersVisitor::onVisit(MemberSet*, bool) {
  return m_bCustomOnly ? VisitorResult::eSkipChildren : VisitorResult();
}

VisitorResult JSONGetMembersVisitor::onVisit(Member* pMember, bool returnPass) {
  MemberMetaType* const pMeta = pMember->meta();
  void* const pData = pMember->realAddress(visitorContext());
  if (returnPass) {
    pMeta->endGetJSON(pData, &m_stream, visitorContext());
    m_stream.addSeparatorText(", ");
    return {};
  }
  const bool isWanted =
      m_limitTo.empty() || std::find(m_limitTo.begin(), m_limitTo.end(), pMember->scriptId()) != m_limitTo.end();
  if (!pMeta || !isWanted || !pMeta->implementJSON(pData, visitorContext()) ||
      !(m_bReturnNulls || pMeta->includeJSON(pData, &m_stream, visitorContext())))
    return VisitorResult::eSkipChildren;
  addKey(keyOf(pMember));
  pMeta->startGetJSON(pData, &m_stream, visitorContext());
  pMeta->getJSON(pData, &m_stream, visitorContext());
  return {};
}

VisitorResult JSONGetMembersVisitor::onVisit(NestedMember* pMember, bool returnPass) {
  MemberMetaType* const pMeta = pMember->meta();
  if (returnPass) {
    pMeta->endGetJSON(pMember->data(), &m_stream, visitorContext());
    m_stream.addClosingText({});
    m_stream.addSeparatorText(" , ");
    return {};
  }
  if (!m_bReturnNulls && !pMeta->includeJSON(pMember->data(), &m_stream, visitorContext()))
    return VisitorResult::eSkipChildren;
  pMeta->startGetJSON(pMember->data(), &m_stream, visitorContext());
  m_stream.addOpeningText({});
  pMeta->getJSON(pMember->data(), &m_stream, visitorContext());
  return {};
}

VisitorResult JSONGetMembersVisitor::onVisit(NameValueMap* pMap, bool) {
  return m_bNoCustom || (!m_bReturnNulls && pMap->size() == 0) ? VisitorResult::eSkipChildren : VisitorResult();
}

VisitorResult JSONGetMembersVisitor::onVisit(ValueHolder* pHolder, bool returnPass) {
  MemberMetaType* const pMeta = pHolder->meta();
  if (returnPass) {
    pMeta->endGetJSON(pHolder->value(), &m_stream, visitorContext());
    m_stream.addSeparatorText(", ");
    return {};
  }
  addKey(pHolder->name());
  pMeta->startGetJSON(pHolder->value(), &m_stream, visitorContext());
  pMeta->getJSON(pHolder->value(), &m_stream, visitorContext());
  return {};
}
}
