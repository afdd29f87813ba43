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

std::uint64_t offsetFromPointers(const void* pField, const void* pBase) {
  const auto offset = reinterpret_cast<std::uintptr_t>(pField) - reinterpret_cast<std::uintptr_t>(pBase);
  QV_CHECK(offset < someRidiculousOffset);
  return offset;
}
}

MemberSet::~MemberSet() {
  for (Member* pMember : m_orderedMembers) pMember->deleteMe();  // also those whose id was taken by a later one
}

// Filling

void MemberSet::fillLocked(const std::function<void()>& fill) {
  ScopedLock lock(m_mutex, ScopedLock::eReader, 2, 0);
  if (isReady()) return;
  lock.upgradeToWriter();
  if (isReady()) return;  // somebody else was faster
  if (!initialized()) fill();
  markReady();
}

void MemberSet::markReady() {
  prepareWalks();
  m_bReady.store(true, std::memory_order_release);
}

void MemberSet::initialize(void* pBase, const char* className) {
  QV_CHECK(pBase != NULL);
  m_pBaseToInitialize = pBase;
  m_name = className ? className : "";
}

void MemberSet::meta(MetaType* pMeta) {
  QV_CHECK((dynamic_cast<EntityMetaType*>(pMeta) != NULL) || (dynamic_cast<ValueMetaType*>(pMeta) != NULL));
  m_pMeta = pMeta;
  m_pEntityMetaType = dynamic_cast<EntityMetaType*>(pMeta);
  m_pValueMetaType = dynamic_cast<ValueMetaType*>(pMeta);
}

Member* MemberSet::addNewMember(const std::string& id, void* pField, const char* typeName, MemberMetaType* pMeta,
                                TemplatizedFunctions* pFunctions, const std::string& scriptId, void** ppImpl) {
  QV_CHECK(!id.empty());
  QV_CHECK(m_pBaseToInitialize != NULL);
  std::uint64_t offsetToImpl = 0;
  const void* pBase = m_pBaseToInitialize;
  if (ppImpl && QV_CHECK(*ppImpl != NULL)) {
    offsetToImpl = offsetFromPointers(ppImpl, m_pBaseToInitialize);
    if (offsetToImpl < someRidiculousOffset)
      pBase = *ppImpl;
    else
      offsetToImpl = 0;
  }
  const std::string& usedScriptId = scriptId.empty() ? id : scriptId;
  Member* const pMember = Member::make(this, id, usedScriptId, offsetFromPointers(pField, pBase), typeName, pMeta,
                                       pFunctions, offsetToImpl);
  m_bReady = false;
  m_members[id] = pMember;
  m_membersByScriptId[usedScriptId] = pMember;
  m_orderedMembers.push_back(pMember);
  return pMember;
}

// Look-ups

Member* MemberSet::member(const std::string& id) const {
  for (const MemberSet* pSet = this; pSet; pSet = pSet->m_pBase)
    if (const auto found = pSet->m_members.find(id); found != pSet->m_members.end()) return found->second;
  return nullptr;
}

Member* MemberSet::memberFromScriptId(const std::string& scriptId) const {
  for (const MemberSet* pSet = this; pSet; pSet = pSet->m_pBase)
    if (const auto found = pSet->m_membersByScriptId.find(scriptId); found != pSet->m_membersByScriptId.end())
      return found->second;
  return nullptr;
}

// Addresses

void* MemberSet::memberData(const Member* pMember, void* pObject) const {
  if (pMember->offsetToImpl() != 0)
    pObject = *static_cast<void**>(voidPointerFromOffset(pMember->offsetToImpl(), pObject));
  return voidPointerFromOffset(pMember->offsetToData(), pObject);
}

void* MemberSet::voidPointerFromOffset(std::uint64_t offset, void* pBase) {
  const auto base = reinterpret_cast<std::uintptr_t>(pBase);
  QV_CHECK(offset < someRidiculousOffset && base + offset >= base);
  return reinterpret_cast<void*>(base + offset);
}

void* MemberSet::realBaseAddress(Entity* pEntity) const {
  return pEntity->isMigrating() ? pEntity->queryMTInterface(m_pMeta) : pEntity;
}

void* MemberSet::realBaseAddress(void* pValue) const {
  return m_pValueMetaType ? m_pValueMetaType->queryMTInterface(pValue) : pValue;
}

void* MemberSet::holderAddress(const VisitorContext& context) const {
  IVisitable* const pHolder = context.lastVisited(IVisitable::holders);
  switch (pHolder ? pHolder->type() : static_cast<IVisitable::EType>(0)) {
    case IVisitable::eEntity: return realBaseAddress(static_cast<Entity*>(pHolder->identity()));
    case IVisitable::eMember: return realBaseAddress(context.realAddress(pHolder));
    case IVisitable::eNestedMember: return pHolder->identity();
    case IVisitable::eValueHolder: return static_cast<ValueHolder*>(pHolder)->value();
    default: QV_CHECK(false); return nullptr;
  }
}

// Text forms

std::wstring MemberSet::toString() const {
  return formatText(L"Member set name: %1% size: %2%", ToIString(m_name), size());
}

std::wstring MemberSet::getMembersInfo() const {
  std::wstring text = formatText(L"MemberSet information: size=%1%", size());
  if (!m_members.empty()) text += L" Names=";
  const wchar_t* separator = L"";
  for (const auto& [id, pMember] : m_members) {
    text += separator + ToIString(id);
    separator = L" ";
  }
  return text;
}

// Walking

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
    MemberMetaType* const meta = step.pMember->meta();
    return !meta->isValueType() || !static_cast<ValueMetaType*>(meta)->mayStoreNothing();
  });
}

void MemberSet::prepareWalks() {
  m_bPlain = true;
  for (auto& steps : m_walks) steps.clear();
  for (const auto& [id, pMember] : m_members) {
    if (!pMember->meta()) continue;  // a field of unknown type is only listed
    const Step step = makeStep(pMember);
    m_bPlain = m_bPlain && step.isPlain;
    for (std::size_t purpose = 0; purpose < purposes; ++purpose)
      if (isWalked(*pMember, purpose)) m_walks[purpose].push_back(step);
  }
}

VisitorResult MemberSet::accept(Visitor* pVisitor, bool returnPass) {
  if (!initialized() && m_pMeta && m_pMeta->isDerived()) {
    QV_CHECK(false);
    pVisitor->addStatus(StatusCode::makeError(
        formatText(L"Meta Type %1% is not initialized. Did you forget to call initializeMemberSetIfNeeded from one of "
                   L"your constructors??",
                   ToIString(m_pMeta->name()))));
    return VisitorResult::eSkipChildren;
  }
  if (!returnPass) tracePersistence(pVisitor->visitorContext(), *this);
  return pVisitor->visit(this, returnPass);
}

void MemberSet::visitChildren(Visitor* pVisitor, const VisitorContext& context) {
  if (m_members.empty()) return;
  if (pVisitor->visitsDirectly()) return visitDirectly(pVisitor, context, holderAddress(context));
  const std::size_t purpose = MemberSet::purpose(context);
  for (const auto& [id, pMember] : m_members)
    if (isWalked(*pMember, purpose)) pVisitor->visit(pMember);
}

inline void* MemberSet::Step::data(void* pObject) const {
  char* p = static_cast<char*>(pObject);
  if (offsetToImpl != 0) p = *reinterpret_cast<char**>(p + offsetToImpl);
  return p + offsetToData;
}

void MemberSet::visitDirectly(Visitor* pVisitor, const VisitorContext& context, void* pObject) {
  fillOnce([] {});  // sets that were filled without it
  for (const Step& step : m_walks[purpose(context)]) {
    if (step.isPlain && pVisitor->m_bFindsStrongRefs) continue;
    void* const pData = step.data(pObject);
    const auto intrinsic = static_cast<IntrinsicMetaTypeBase::EIntrinsic>(step.intrinsic);
    if (step.kind != eSingleValue)
      pVisitor->visitDirectly(step.pMember, pData, step.pMember->meta(), step.kind == eHasChildren);
    else if (pVisitor->m_pReadStream)
      IntrinsicMetaTypeBase::read(intrinsic, pData, pVisitor->m_pReadStream);
    else
      IntrinsicMetaTypeBase::write(intrinsic, pData, pVisitor->m_pWriteStream);
  }
}
}
