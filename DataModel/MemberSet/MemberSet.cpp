#include "DataModel/MemberSet/MemberSet.h"

#include "DataModel/MemberSet/CollectionMetaTypes.h"
#include "DataModel/MemberSet/IntrinsicMetaTypes.h"
#include "DataModel/MemberSet/PersistenceTrace.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Visitor/Visitor.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/ValueHolder.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

#include <algorithm>

namespace Qv {
namespace {
constexpr std::uint64_t someRidiculousOffset = 0x10000;

std::uint64_t offsetFromPointers(const void* field, const void* base) {
  const auto offset = reinterpret_cast<std::uintptr_t>(field) - reinterpret_cast<std::uintptr_t>(base);
  QV_CHECK(offset < someRidiculousOffset);
  return offset;
}
}

MemberSet::~MemberSet() {
  // Also deletes members whose id was given to a later member.
  for (Member* member : m_orderedMembers) member->deleteMe();
}

// ---- Filling ----

void MemberSet::fillLocked(const std::function<void()>& fill) {
  ScopedLock lock(m_mutex, ScopedLock::eReader);
  if (isReady()) return;
  lock.upgradeToWriter();
  if (isReady()) return;  // another thread has filled the set meanwhile
  if (!initialized()) fill();
  markReady();
}

void MemberSet::markReady() {
  prepareWalks();
  m_bReady.store(true, std::memory_order_release);
}

void MemberSet::initialize(void* base, const char* className) {
  QV_CHECK(base != NULL, "pBase != NULL");
  m_pBaseToInitialize = base;
  m_name = className ? className : "";
}

void MemberSet::meta(MetaType* meta) {
  QV_CHECK((dynamic_cast<EntityMetaType*>(meta) != NULL) || (dynamic_cast<ValueMetaType*>(meta) != NULL),
           "(dynamic_cast<EntityMetaType*>(pMeta) != NULL) || (dynamic_cast<ValueMetaType*>(pMeta) != NULL)");
  m_pMeta = meta;
  m_pEntityMetaType = dynamic_cast<EntityMetaType*>(meta);
  m_pValueMetaType = dynamic_cast<ValueMetaType*>(meta);
}

Member* MemberSet::addNewMember(const std::string& id, void* field, const char* typeName, MemberMetaType* meta,
                                TemplatizedFunctions* functions, const std::string& scriptId, void** impl) {
  QV_CHECK(!id.empty());
  QV_CHECK(m_pBaseToInitialize != NULL);
  std::uint64_t offsetToImpl = 0;
  const void* base = m_pBaseToInitialize;
  if (impl && QV_CHECK(*impl != NULL, "*ppImpl != NULL")) {
    offsetToImpl = offsetFromPointers(impl, m_pBaseToInitialize);
    if (offsetToImpl < someRidiculousOffset)
      base = *impl;
    else
      offsetToImpl = 0;
  }
  const std::string& usedScriptId = scriptId.empty() ? id : scriptId;
  Member* const member =
      Member::make(this, id, usedScriptId, offsetFromPointers(field, base), typeName, meta, functions, offsetToImpl);
  m_bReady = false;
  m_members[id] = member;
  m_membersByScriptId[usedScriptId] = member;
  m_orderedMembers.push_back(member);
  return member;
}

// ---- Look-ups ----

Member* MemberSet::member(const std::string& id) const {
  for (const MemberSet* set = this; set; set = set->m_pBase)
    if (const auto found = set->m_members.find(id); found != set->m_members.end()) return found->second;
  return nullptr;
}

Member* MemberSet::memberFromScriptId(const std::string& scriptId) const {
  for (const MemberSet* set = this; set; set = set->m_pBase)
    if (const auto found = set->m_membersByScriptId.find(scriptId); found != set->m_membersByScriptId.end())
      return found->second;
  return nullptr;
}

// ---- Addresses ----

void* MemberSet::memberData(const Member* member, void* object) const {
  if (member->offsetToImpl() != 0) object = *static_cast<void**>(voidPointerFromOffset(member->offsetToImpl(), object));
  return voidPointerFromOffset(member->offsetToData(), object);
}

void* MemberSet::voidPointerFromOffset(std::uint64_t offset, void* object) {
  const auto base = reinterpret_cast<std::uintptr_t>(object);
  QV_CHECK(offset < someRidiculousOffset && base + offset >= base);
  return reinterpret_cast<void*>(base + offset);
}

void* MemberSet::realBaseAddress(Entity* entity) const {
  return entity->isMigrating() ? entity->queryMTInterface(m_pMeta) : entity;
}

void* MemberSet::realBaseAddress(void* value) const {
  return m_pValueMetaType ? m_pValueMetaType->queryMTInterface(value) : value;
}

void* MemberSet::holderAddress(const VisitorContext& context) const {
  IVisitable* const holder = context.lastVisited(IVisitable::holders);
  switch (holder ? holder->type() : static_cast<IVisitable::EType>(0)) {
    case IVisitable::eEntity: return realBaseAddress(static_cast<Entity*>(holder->identity()));
    case IVisitable::eMember: return realBaseAddress(context.realAddress(holder));
    case IVisitable::eNestedMember: return holder->identity();
    case IVisitable::eValueHolder: return static_cast<ValueHolder*>(holder)->value();
    default: QV_CHECK(false); return nullptr;
  }
}

// ---- Text forms ----

std::wstring MemberSet::toString() const {
  return formatText(L"Member set name: %1% size: %2%", ToIString(m_name), size());
}

std::wstring MemberSet::getMembersInfo() const {
  std::wstring text = formatText(L"MemberSet information: size=%1%", size());
  if (!m_members.empty()) text += L" Names=";
  const wchar_t* separator = L"";
  for (const auto& [id, member] : m_members) {
    text += separator + ToIString(id);
    separator = L" ";
  }
  return text;
}

// ---- Walking ----

std::size_t MemberSet::purpose(const VisitorContext& context) {
  return (context.isCloning() ? 1 : 0) |
         (context.isCopyingAssetToDocument() || context.isLoadingCopiedAsset() ? 2 : 0) |
         (context.isUndoRedoOrAbort() ? 4 : 0);
}

bool MemberSet::isWalked(const Member& member, std::size_t purpose) {
  if ((purpose & 1) && member.isSet(Member::eSkipOnClone)) return false;
  return member.isSet(Member::ePersist) || ((purpose & 3) && member.isSet(Member::eClone)) ||
         ((purpose & 4) && member.isSet(Member::eUndoRedo));
}

MemberSet::Step MemberSet::makeStep(Member* member) {
  MemberMetaType* const meta = member->meta();
  const TemplatizedFunctions* const functions = member->templatizedFunctions();
  Step step{member, member->offsetToData(), member->offsetToImpl(),
            0,      eHasChildren,           CollectionMetaTypeBase::isPlain(meta, functions)};
  if (meta->isIntrinsic()) {
    step.kind = eSingleValue;
    step.intrinsic = static_cast<IntrinsicMetaTypeBase*>(meta)->intrinsic();
  } else if (CollectionMetaTypeBase::isWhole(meta, functions)) {
    step.kind = eWhole;
  }
  return step;
}

bool MemberSet::storesBytes() const {
  return std::any_of(m_walks[0].begin(), m_walks[0].end(), [](const Step& step) {
    MemberMetaType* const meta = step.member->meta();
    return !meta->isValueType() || !static_cast<ValueMetaType*>(meta)->mayStoreNothing();
  });
}

void MemberSet::prepareWalks() {
  m_bPlain = true;
  for (auto& steps : m_walks) steps.clear();
  for (const auto& [id, member] : m_members) {
    if (!member->meta()) continue;  // members of unknown type are listed, but never visited
    const Step step = makeStep(member);
    m_bPlain = m_bPlain && step.isPlain;
    for (std::size_t purpose = 0; purpose < purposes; ++purpose)
      if (isWalked(*member, purpose)) m_walks[purpose].push_back(step);
  }
}

VisitorResult MemberSet::accept(Visitor* visitor, bool returnPass) {
  if (!initialized() && m_pMeta && m_pMeta->isDerived()) {
    QV_CHECK(false);
    visitor->addStatus(StatusCode::makeError(
        formatText(L"Meta Type %1% is not initialized. Did you forget to call initializeMemberSetIfNeeded from one of "
                   L"your constructors??",
                   ToIString(m_pMeta->name()))));
    return VisitorResult::eSkipChildren;
  }
  if (!returnPass) tracePersistence(visitor->visitorContext(), *this);
  return visitor->visit(this, returnPass);
}

void MemberSet::visitChildren(Visitor* visitor, const VisitorContext& context) {
  if (m_members.empty()) return;
  if (visitor->visitsDirectly()) return visitDirectly(visitor, context, holderAddress(context));
  const std::size_t purpose = MemberSet::purpose(context);
  for (const auto& [id, member] : m_members)
    if (isWalked(*member, purpose)) visitor->visit(member);
}

inline void* MemberSet::Step::data(void* object) const {
  char* p = static_cast<char*>(object);
  if (offsetToImpl != 0) p = *reinterpret_cast<char**>(p + offsetToImpl);
  return p + offsetToData;
}

void MemberSet::visitDirectly(Visitor* visitor, const VisitorContext& context, void* object) {
  fillOnce([] {});  // Some sets were filled without fillOnce(). This prepares their walks.
  for (const Step& step : m_walks[purpose(context)]) {
    if (step.isPlain && visitor->m_bFindsStrongRefs) continue;
    void* const data = step.data(object);
    const auto intrinsic = static_cast<IntrinsicMetaTypeBase::EIntrinsic>(step.intrinsic);
    if (step.kind != eSingleValue)
      visitor->visitDirectly(step.member, data, step.member->meta(), step.kind == eHasChildren);
    else if (visitor->m_pReadStream)
      IntrinsicMetaTypeBase::read(intrinsic, data, visitor->m_pReadStream);
    else
      IntrinsicMetaTypeBase::write(intrinsic, data, visitor->m_pWriteStream);
  }
}
}
