#include "DataModel/Visitor/JSONSetMembersVisitor.h"

#include "DataModel/MemberSet/IntrinsicMetaTypes.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Visitor/JSONGetMembersVisitor.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityRefConvertor.h"
#include "DataModel/entity/NameValueMap.h"

#include <algorithm>

namespace Qv {
namespace {
bool countsAnArray(const Member* member) {
  return std::ranges::any_of(member->memberSet()->members(), [&](const auto& entry) {
    const TemplatizedFunctions* const functions = entry.second->templatizedFunctions();
    return functions && functions->countId() == member->id();
  });
}

const Member* countOf(const Member* array) {
  const std::string& id = array->templatizedFunctions()->countId();
  return id.empty() ? nullptr : array->memberSet()->member(id);
}

bool isFloatingPoint(const MemberMetaType* meta) {
  if (!meta || !meta->isIntrinsic()) return false;
  const auto intrinsic = static_cast<const IntrinsicMetaTypeBase*>(meta)->intrinsic();
  return intrinsic == IntrinsicMetaTypeBase::eFloat || intrinsic == IntrinsicMetaTypeBase::eDouble;
}
}

JSONSetMembersVisitor::JSONSetMembersVisitor(Entity* entity, const std::string& text)
    : Visitor(Entity::extractIVisitable(entity)), m_pEntity(entity), m_stream(text) {
  segment(entity->segment());
  followStrongRefs(false);
  m_stream.visitorContext(&visitorContext());
}

unsigned int JSONSetMembersVisitor::setMembers() {
  if (!makeReady()) return 0;
  visit();
  return m_stream.membersUpdated();
}

std::string JSONSetMembersVisitor::keyOf(const Member* member) const {
  return JSONGetMembersVisitor::keyOf(member, m_pEntity);
}

// ---- the walk ----

// In the text, the members of a value struct lie in an object of their own.
VisitorResult JSONSetMembersVisitor::onVisit(MemberSet* set, bool returnPass) {
  if (set->entityMetaType() || set->size() == 0) return {};
  if (returnPass)
    m_stream.popBack();
  else
    m_stream.pushDown();
  return {};
}

// Observers may add and remove named values meanwhile. So this goes through the keys of the text, not through the map.
VisitorResult JSONSetMembersVisitor::onVisit(NameValueMap* map, bool) {
  const JSONRef object = m_stream.currentJSONNode();
  for (unsigned int i = 0; object.isObject() && i < object.size() && !visitorStatus().isError(); ++i) {
    const std::string name = object[i].name();
    m_stream.setCurrentMember(name);
    m_stream.setCurrentIndex(i);
    setNamedValue(map, name);
  }
  m_stream.clearCurrentIndex();
  m_stream.clearCurrentMember();
  return VisitorResult::eSkipChildren;
}

void JSONSetMembersVisitor::setNamedValue(NameValueMap* map, const std::string& name) {
  const ValueHolder* const holder = map->holder(name);
  if (!holder || JSONGetMembersVisitor::isKeyOfClass(name, m_pEntity)) return;
  m_bTransientAllowed = false;
  if (fits(m_stream.currentJSONRef(), holder->meta(), holder->templatizedFunctions(), nullptr)) {
    changeIfDifferent([&] {
      if (ValueHolder* const present = map->holder(name)) visit(present);
    });
  }
  m_stream.release();
}

VisitorResult JSONSetMembersVisitor::onVisit(ValueHolder* holder, bool) {
  setValue(holder, holder->meta(), holder->value());
  return VisitorResult::eSkipChildren;
}

VisitorResult JSONSetMembersVisitor::onVisit(Member* member, bool) {
  if (!member->meta()) return VisitorResult::eSkipChildren;
  m_stream.setCurrentMember(keyOf(member));
  const JSONRef json = m_stream.currentJSONRef();
  if (!member->memberSet()->entityMetaType()) {
    if (json.isValid() || m_stream.isComparing()) setMember(member);
  } else if (json.isValid()) {
    m_bTransientAllowed = member->isSet(Member::eRefToTransientAllowed);
    if (fits(json, member->meta(), member->templatizedFunctions(), member->targetTest())) setMember(member);
    m_stream.release();
  }
  m_stream.clearCurrentMember();
  return VisitorResult::eSkipChildren;
}

// The comparing walk also visits elements that the text lacks, since the entities to which they refer must be held.
VisitorResult JSONSetMembersVisitor::onVisit(NestedMember* member, bool) {
  if (!m_stream.hasIndex(member->index()) && !m_stream.isComparing()) return VisitorResult::eSkipChildren;
  m_stream.setCurrentIndex(m_stream.hasIndex(member->index()) ? member->index() : m_stream.currentJSONNode().size());
  setValue(member, member->meta(), member->data());
  m_stream.clearCurrentIndex();
  return VisitorResult::eSkipChildren;
}

// ---- values ----

void JSONSetMembersVisitor::setMember(Member* member) {
  void* const data = member->realAddress(visitorContext());
  // A pair is treated like a collection, since its halves may be collections.
  if (!member->meta()->isCollection() && !member->meta()->isPair()) {
    if (!countsAnArray(member)) setValue(member, member->meta(), data);
  } else if (m_bInWholeValue) {
    setCollection(member, data);
  } else {
    changeIfDifferent([&] { setCollection(member, data); });
  }
}

void JSONSetMembersVisitor::setValue(IVisitable* node, MemberMetaType* meta, void* data) {
  const bool isList = meta->isCollection() || meta->isPair();
  if (isList && !m_stream.currentJSONRef().isArray() && !m_stream.isComparing()) return;
  meta->startSetJSON(data, &m_stream, visitorContext());
  meta->setJSON(data, &m_stream, visitorContext());
  node->visitChildren(this, visitorContext());
  meta->endSetJSON(data, &m_stream, visitorContext());
}

template <class Walk>
void JSONSetMembersVisitor::changeIfDifferent(Walk&& walk) {
  m_bInWholeValue = true;
  m_stream.startComparing();
  walk();
  if (m_stream.endComparing()) {
    const unsigned int before = m_stream.membersUpdated();
    m_stream.openChange();
    walk();
    // The collection may only have lost elements.
    if (m_stream.membersUpdated() == before) m_stream.incrementMembersUpdated();
    m_stream.closeChange();
  }
  m_bInWholeValue = false;
}

// The count is set only together with the array that it counts, so that observers never find a wrong count.
void JSONSetMembersVisitor::setCollection(Member* member, void* data) {
  if (countOf(member)) {
    if (!canSetCount(member, data)) return;
    if (!m_stream.isComparing()) setCount(member);
  }
  setValue(member, member->meta(), data);
}

// True when the array keeps its length, or when the text has the new length for the count member too.
bool JSONSetMembersVisitor::canSetCount(const Member* array, const void* data) const {
  const JSONRef json = m_stream.currentJSONRef();
  if (!json.isArray()) return false;
  if (json.size() == array->templatizedFunctions()->templatizedElements(data, visitorContext())) return true;
  unsigned long long count = 0;
  return m_stream.currentJSONNode()[keyOf(countOf(array))].get(count) && count == json.size();
}

void JSONSetMembersVisitor::setCount(const Member* array) {
  auto& count = *static_cast<std::uint32_t*>(countOf(array)->realAddress(visitorContext()));
  const unsigned int size = m_stream.currentJSONRef().size();
  if (count != size) m_stream.change([&] { count = size; });
}

// ---- what the text has for a value ----

// Whether the text can be set as a value of this type. It can't if it has a reference to something that the value may
// not refer to, or a list with an element of another type. Such a list can't be set in part, since it is emptied before
// it is filled.
bool JSONSetMembersVisitor::fits(const JSONRef& json, MemberMetaType* meta, const TemplatizedFunctions* functions,
                                 TargetTest test, bool inList) {
  if (!json.isValid() || !meta) return true;
  if (meta->isIntrinsic()) return !inList || static_cast<IntrinsicMetaTypeBase*>(meta)->acceptsJSON(json);
  if (meta->isValueType()) return fitsStruct(json, static_cast<ValueMetaType*>(meta), inList);
  if (meta->isStrongRef() || meta->isPassiveRef()) {
    if (json.isNull() || (json.isObject() && json.size() == 0)) return true;
    const StrongRef<Entity> target = EntityRefConvertor::JSONToTargetFor(m_pEntity, json, m_bTransientAllowed);
    m_stream.hold(target);
    return target && (!test || test(target.target()));
  }
  if (!json.isArray() || !functions) return !inList;
  const NestedTypeInfo& types = *functions->nestedTypeInfo();
  if (meta->isPair())
    return (!inList || json.size() <= 2) &&
           fits(json[0u], types.keyMetaType, types.keyTemplatizedFunctions, types.keyAcceptsTarget, inList) &&
           fits(json[1u], types.valueMetaType, types.valueTemplatizedFunctions, types.valueAcceptsTarget, inList);
  const bool isRefilled = inList || functions->fixedArraySize() == 0;
  const bool takesNull = isFloatingPoint(types.valueMetaType);  // null stands for a number that is not finite
  for (unsigned int i = 0; i < json.size(); ++i)
    if (!(takesNull && json[i].isNull()) &&
        !fits(json[i], types.valueMetaType, types.valueTemplatizedFunctions, types.valueAcceptsTarget, isRefilled))
      return false;
  return true;
}

bool JSONSetMembersVisitor::fitsStruct(const JSONRef& json, ValueMetaType* type, bool inList) {
  if (!type->memberSet()->isReady()) {  // a struct registers its members when its first object is made
    if (void* const first = type->construct()) {
      type->implementJSON(first, visitorContext());
      type->destruct(first);
    }
  }
  if (type->visitsItself()) inList = false;  // only the callback of the struct knows what the text means
  if (inList && !json.isObject()) return false;
  for (const MemberSet* set = type->memberSet(); set; set = set->base())
    for (const auto& [id, member] : set->members())
      if (!fits(json[member->scriptId()], member->meta(), member->templatizedFunctions(), member->targetTest(), inList))
        return false;
  return true;
}
}
