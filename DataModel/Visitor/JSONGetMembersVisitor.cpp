/*
 * Turns one walk over an entity into text: a value is opened on the way down and finished on the
 * return pass, all in one shared stream. Members and named values write a key and then let their
 * meta type write the value, while nested elements have no key. A node that returns eSkipChildren
 * gets no return pass, so it must have written either nothing or something complete. Options have
 * to be set before getMembers() makes the walk. JSONSetMembersVisitor uses the static key
 * functions too, so a change to them affects both reading and writing.
 */
#include "DataModel/Visitor/JSONGetMembersVisitor.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityRefConvertor.h"
#include "DataModel/entity/NameValueMap.h"

#include <algorithm>

namespace Qv {
JSONGetMembersVisitor::JSONGetMembersVisitor(Entity* entity) : Visitor(Entity::extractIVisitable(entity)) {
  segment(entity->segment());
  followStrongRefs(false);
}

const std::string& JSONGetMembersVisitor::getMembers() {
  visit();
  return m_stream.text();
}

void JSONGetMembersVisitor::addKey(const std::string& key) {
  m_stream.addOpeningText({});
  m_stream.addQuotedText(key);
  m_stream.addText(" : ");
}

std::string JSONGetMembersVisitor::keyOf(const Member* member, const Entity* entity) {
  const std::string& id = member->scriptId();
  if (!member->memberSet()->entityMetaType()) return id;
  int count = 0;
  // Counts the more derived sets that declare the id themselves; the comparison leaves out members
  // that a lookup finds in a base. If C derives from B and B from A, and all three declare "name",
  // the keys are "name" for C, "name1" for B and "name2" for A.
  for (const MemberSet* set = entity->outerMemberSet(); set && set != member->memberSet(); set = set->base())
    if (const Member* const other = set->memberFromScriptId(id)) count += other->memberSet() == set;
  return count ? id + std::to_string(count) : id;
}

bool JSONGetMembersVisitor::isKeyOfClass(const std::string& key, const Entity* entity) {
  for (const MemberSet* set = entity->outerMemberSet(); set; set = set->base())
    for (const auto& [id, member] : set->members())
      if (key.starts_with(member->scriptId()) && key == keyOf(member, entity)) return true;
  // These two keys are written by the visit of the entity itself, so no named value may use them.
  return key == "interfaceId" || key == "segment";
}

VisitorResult JSONGetMembersVisitor::onVisit(Entity* entity, bool returnPass) {
  if (returnPass) {
    m_stream.addClosingText("}");
    return {};
  }
  if (visitorContext().hasVisited(Entity::extractIVisitable(entity))) {
    m_stream.addOpeningText(EntityRefConvertor::EntityRefToJSON(entity));
    return VisitorResult::eSkipChildren;
  }
  m_stream.addOpeningText("{ \"interfaceId\" : ");
  m_stream.addQuotedText(entity->getInterfaceId()->name());
  m_stream.addText(", \"segment\" : ");
  m_stream.addText(std::to_string(entity->segment()->sessionWideID()));
  m_stream.addSeparatorText(", ");
  return {};
}

VisitorResult JSONGetMembersVisitor::onVisit(MemberSet* set, bool) {
  // Sets without an entity meta type belong to structs and still pass, since a named value may
  // hold a struct.
  return m_bCustomOnly && set->entityMetaType() ? VisitorResult::eSkipChildren : VisitorResult();
}

VisitorResult JSONGetMembersVisitor::onVisit(Member* member, bool returnPass) {
  MemberMetaType* const meta = member->meta();
  void* const data = member->realAddress(visitorContext());
  if (returnPass) {
    // The meta type can't be null here, because a member without one was skipped on the way down.
    meta->endGetJSON(data, &m_stream, visitorContext());
    m_stream.addSeparatorText(", ");
    return {};
  }
  // The limit compares plain script ids, without an appended number, and applies only to members
  // of entity classes. The members of a struct pass, or else a wanted struct would lose its
  // contents.
  const bool isWanted = m_limitTo.empty() || !member->memberSet()->entityMetaType() ||
                        std::ranges::count(m_limitTo, member->scriptId()) != 0;
  if (!meta || !isWanted || !meta->implementJSON(data, visitorContext()) ||
      !(m_bReturnNulls || meta->includeJSON(data, &m_stream, visitorContext())))
    return VisitorResult::eSkipChildren;
  addKey(keyOf(member, visitorContext().currentEntity()));
  meta->startGetJSON(data, &m_stream, visitorContext());
  meta->getJSON(data, &m_stream, visitorContext());
  return {};
}

VisitorResult JSONGetMembersVisitor::onVisit(NestedMember* member, bool returnPass) {
  MemberMetaType* const meta = member->meta();
  if (returnPass) {
    meta->endGetJSON(member->data(), &m_stream, visitorContext());
    m_stream.addClosingText({});
    m_stream.addSeparatorText(" , ");
    return {};
  }
  // A struct never counts as null. If a list were written without it, the list would lose it when the JSON is read
  // back.
  if (!m_bReturnNulls && !meta->isValueType() && !meta->includeJSON(member->data(), &m_stream, visitorContext()))
    return VisitorResult::eSkipChildren;
  meta->startGetJSON(member->data(), &m_stream, visitorContext());
  m_stream.addOpeningText({});
  meta->getJSON(member->data(), &m_stream, visitorContext());
  return {};
}

VisitorResult JSONGetMembersVisitor::onVisit(NameValueMap* map, bool) {
  return m_bNoCustom || (!m_bReturnNulls && map->size() == 0) ? VisitorResult::eSkipChildren : VisitorResult();
}

VisitorResult JSONGetMembersVisitor::onVisit(ValueHolder* holder, bool returnPass) {
  MemberMetaType* const meta = holder->meta();
  if (returnPass) {
    meta->endGetJSON(holder->value(), &m_stream, visitorContext());
    m_stream.addSeparatorText(", ");
    return {};
  }
  // Numbered keys count as well: if a base and a derived class both declare "name", a named value
  // "name1" is left out. Other named values are written without asking includeJSON, even when
  // nulls are not wanted.
  if (isKeyOfClass(holder->name(), visitorContext().currentEntity())) return VisitorResult::eSkipChildren;
  addKey(holder->name());
  meta->startGetJSON(holder->value(), &m_stream, visitorContext());
  meta->getJSON(holder->value(), &m_stream, visitorContext());
  return {};
}
}
