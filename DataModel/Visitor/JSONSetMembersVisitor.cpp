#include "DataModel/Visitor/JSONSetMembersVisitor.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/ValueHolder.h"
#include "Platform/Base/BugAlert.h"

#include <algorithm>

namespace Qv {
JSONSetMembersVisitor::JSONSetMembersVisitor(Entity* pEntity, const std::string& text)
    : Visitor(Entity::extractIVisitable(pEntity)), m_stream(text) {
  segment(pEntity->segment());
  followStrongRefs(false);
  m_stream.visitorContext(&visitorContext());
}

unsigned int JSONSetMembersVisitor::setMembers() {
  if (!makeReady()) return 0;
  visit();
  return m_stream.membersUpdated();
}

// The members of a value struct have an object of their own.
VisitorResult JSONSetMembersVisitor::onVisit(MemberSet* pSet, bool returnPass) {
  if (!pSet->entityMetaType() && pSet->size() != 0) returnPass ? m_stream.popBack() : m_stream.pushDown();
  return {};
}

// A count must not change without the array that it counts.
bool JSONSetMembersVisitor::countsOtherArray(const Member* pMember) const {
  const auto& members = pMember->memberSet()->members();
  return std::any_of(members.begin(), members.end(), [&](const auto& entry) {
    const TemplatizedFunctions* const pFunctions = entry.second->templatizedFunctions();
    if (!pFunctions || pFunctions->countId() != pMember->id()) return false;
    int count = 0;
    const JSONRef& object = m_stream.currentJSONNode();
    return !object[pMember->scriptId()].get(count) || !object.exists(entry.second->scriptId()) ||
           object[entry.second->scriptId()].size() != static_cast<unsigned int>(count);
  });
}

VisitorResult JSONSetMembersVisitor::onVisit(Member* pMember, bool returnPass) {
  MemberMetaType* const pMeta = pMember->meta();
  void* const pData = pMember->realAddress(visitorContext());
  if (returnPass) {
    pMeta->endSetJSON(pData, &m_stream, visitorContext());
    m_stream.clearCurrentMember();
    return {};
  }
  if (!pMeta || !m_stream.hasMember(pMember->scriptId()) || countsOtherArray(pMember))
    return VisitorResult::eSkipChildren;
  m_stream.setCurrentMember(pMember->scriptId());
  pMeta->startSetJSON(pData, &m_stream, visitorContext());
  pMeta->setJSON(pData, &m_stream, visitorContext());
  return {};
}

VisitorResult JSONSetMembersVisitor::onVisit(NestedMember* pMember, bool returnPass) {
  MemberMetaType* const pMeta = pMember->meta();
  if (returnPass) {
    pMeta->endSetJSON(pMember->data(), &m_stream, visitorContext());
    m_stream.clearCurrentIndex();
    return {};
  }
  if (!m_stream.hasIndex(pMember->index())) return VisitorResult::eSkipChildren;
  m_stream.setCurrentIndex(pMember->index());
  pMeta->startSetJSON(pMember->data(), &m_stream, visitorContext());
  pMeta->setJSON(pMember->data(), &m_stream, visitorContext());
  return {};
}

VisitorResult JSONSetMembersVisitor::onVisit(ValueHolder* pHolder, bool returnPass) {
  MemberMetaType* const pMeta = pHolder->meta();
  if (returnPass) {
    pMeta->endSetJSON(pHolder->value(), &m_stream, visitorContext());
    QV_CHECK(m_stream.currentMember() == pHolder->name());
    m_stream.clearCurrentMember();
    return {};
  }
  if (!m_stream.hasMember(pHolder->name())) return VisitorResult::eSkipChildren;
  m_stream.setCurrentMember(pHolder->name());
  pMeta->startSetJSON(pHolder->value(), &m_stream, visitorContext());
  pMeta->setJSON(pHolder->value(), &m_stream, visitorContext());
  return {};
}
}
