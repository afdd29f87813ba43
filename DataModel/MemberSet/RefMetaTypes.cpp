// A reference in binary streams:
//
//   ref   = hasTarget bool, [hasTarget: entityId u64, isCrossAsset bool, place]
//   place = [isCrossAsset: segmentId u32, assetGuid wstr, isSameDocument bool]     ; undo streams
//           [not isCrossAsset: isOtherSegment bool, [isOtherSegment: segmentId u32]]
#include "DataModel/MemberSet/RefMetaTypes.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Visitor/Visitor.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/Impl/EntityTxnStream.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/Streams.h"
#include <atomic>
#include <cstring>

namespace Qv {
namespace {
template <class Ref>
constexpr bool isStrong = std::is_same_v<Ref, StrongRefBase>;

struct Target {
  Segment* pSegment = nullptr;  // null: no target
  uint64 id = 0;
};

// ---- writing ----

Target pendingTarget(const XSegEntityRef* pRecord, bool find) {
  if (!pRecord || pRecord->isNull()) return {};
  return {const_cast<XSegEntityRef*>(pRecord)->targetSegment(find), pRecord->targetEntityId()};
}

Target targetOf(const StrongRefBase& ref, const Segment*) {
  if (const auto* const pTarget = static_cast<Entity*>(ref.get())) return {pTarget->segment(), pTarget->id()};
  return pendingTarget(ref.xSegRef(), false);
}

// A plain one is written as it is, also when its entity is gone.
Target targetOf(const PassiveRefBase& ref, const Segment* pOwnSegment) {
  if (ref.isXSeg()) return pendingTarget(ref.xSegRef(), true);
  Segment* const pSegment = ref.getSegment();
  const bool isThere = pSegment && ref.getEntityId() != PassiveRefBase::nullId &&
                       (pSegment == pOwnSegment || SegmentImpl::isLiveSegment(pSegment));
  return isThere ? Target{pSegment, ref.getEntityId()} : Target{};
}

const Member* memberOf(const VisitorContext& context) {
  IVisitable* const pTarget = context.currentTarget();
  if (pTarget && pTarget->type() == IVisitable::eMember) return static_cast<Member*>(pTarget);
  return static_cast<Member*>(context.lastVisited(IVisitable::eMember));
}

// What lies in a transient segment is gone at the next start; only undo, redo and abort can come back to it.
bool isLost(const Segment& segment, bool strong, const VisitorContext& context) {
  if (!segment.isTransient()) return false;
  if (context.isUndoRedoOrAbort()) return strong ? !segment.isTransacting() : !segment.asset();
  const Member* const pMember = memberOf(context);
  const bool bRefToTransientAllowed = pMember && pMember->isSet(Member::eRefToTransientAllowed);
  QV_CHECK(bRefToTransientAllowed);
  return true;
}

void writePlace(const Segment& segment, IBinaryWriteStream* pStream, const VisitorContext& context) {
  const Segment& own = *context.segment();
  const bool isCrossAsset = segment.asset() != own.asset();
  pStream->write(isCrossAsset);
  if (!isCrossAsset) {
    pStream->write(true);
    pStream->write(segment.id());
    return;
  }
  if (!context.isUndoRedoOrAbort() || segment.document() != own.document())
    throw Exception(L"References between assets can't be stored yet.", "CrossAssetReference");
  pStream->write(segment.id());
  Qv::write(pStream, fromUuid(segment.asset()->guid()));
  pStream->write(true);
}

void writeTarget(const Target& target, bool strong, IBinaryWriteStream* pStream, const VisitorContext& context) {
  if (target.pSegment && target.pSegment == context.segment()) {  // nearly all
    char record[11] = {1};
    std::memcpy(record + 1, &target.id, sizeof target.id);
    pStream->write(record, sizeof record);
    return;
  }
  const bool hasTarget = target.pSegment && !isLost(*target.pSegment, strong, context);
  pStream->write(hasTarget);
  if (!hasTarget) return;
  pStream->write(target.id);
  writePlace(*target.pSegment, pStream, context);
}

// ---- reading ----

[[noreturn]] void throwNoSegment() {
  const std::wstring message = StringTable::getLocalizedString("QvDataModel", "ReferenceError1",
                                                               "Failed to load, Target segment is NULL! ");
  bugAlertInternal(message, __PRETTY_FUNCTION__, __FILE__, __LINE__);
  throw Exception(message, ErrorCodeDefMgr::NULL_TARGET_SEGMENT);
}

Segment* readPlace(bool isCrossAsset, const IBinaryReadStream* pStream, const Segment& own) {
  unsigned int segmentId = 0;
  if (!isCrossAsset) {
    pStream->read(segmentId);
    return own.asset() ? own.asset()->segmentWithId(segmentId) : nullptr;
  }
  std::wstring assetGuid;
  bool isSameDocument = false;
  pStream->read(segmentId);
  Qv::read(pStream, assetGuid);
  pStream->read(isSameDocument);
  Asset* const pAsset = own.document() ? own.document()->asset(fromString(assetGuid)) : nullptr;
  return pAsset ? pAsset->segmentWithId(segmentId) : nullptr;
}

Target readTarget(const IBinaryReadStream* pStream, const VisitorContext& context) {
  bool hasTarget = false;
  pStream->read(hasTarget);
  if (!hasTarget) return {};
  char record[10];  // the shortest that can follow
  pStream->read(record, sizeof record);
  Target target{context.segment(), 0};
  std::memcpy(&target.id, record, sizeof target.id);
  const bool isCrossAsset = record[8], isOtherSegment = record[9];
  if (!isCrossAsset && !isOtherSegment) return target;
  if (isCrossAsset) pStream->seek(pStream->position() - 1);
  target.pSegment = readPlace(isCrossAsset, pStream, *context.segment());
  if (!target.pSegment) throwNoSegment();
  return target;
}

bool isOfDeclaredClass(Entity* pTarget, const VisitorContext& context) {
  IVisitable* const pNode = context.currentTarget();
  if (pNode && pNode->type() == IVisitable::eMember) return static_cast<Member*>(pNode)->acceptsTarget(pTarget);
  if (pNode && pNode->type() == IVisitable::eNestedMember)
    return static_cast<NestedMember*>(pNode)->acceptsTarget(pTarget);
  return true;
}

void setTarget(StrongRefBase& ref, const Target& target, const VisitorContext& context) {
  if (!target.pSegment) return ref.reset();
  Entity* pTarget = target.pSegment->impl()->_entity(target.id);
  if (!pTarget && context.isUndoRedoOrAbort()) pTarget = EntityTxnStream::findLostEntity(target.pSegment, target.id);
  if (!pTarget && target.pSegment != context.segment()) return ref.setTarget(target.pSegment, target.id);  // not loaded
  const bool isTargetFitting = !pTarget || isOfDeclaredClass(pTarget, context);
  ref.setTarget(QV_CHECK(isTargetFitting) ? pTarget : nullptr);
}

void setTarget(PassiveRefBase& ref, const Target& target, const VisitorContext&) {
  target.pSegment ? ref.setTarget(target.pSegment, target.id) : ref.setNull();
}

std::atomic<uint64> s_strongRefCount, s_strongRefBytes, s_passiveRefCount, s_passiveRefBytes;
}

// ---- the member types ----

template <class Ref>
RefMetaType<Ref>* RefMetaType<Ref>::get() {
  static RefMetaType instance;
  return &instance;
}

template <class Ref>
RefMetaType<Ref>::RefMetaType()
    : MemberMetaType(UniqueString::find(isStrong<Ref> ? "StrongRefMetaType" : "PassiveRefMetaType", true),
                     isStrong<Ref> ? "StrongRefMetaType" : "PassiveRefMetaType", 0,
                     isStrong<Ref> ? eStrongRef : ePassiveRef) {}

// The typed references add nothing to their base.
template <class Ref>
using EntityRef = std::conditional_t<isStrong<Ref>, StrongRef<Entity>, PassiveRef<Entity>>;

template <class Ref>
void* RefMetaType<Ref>::doConstruct() {
  return new EntityRef<Ref>();
}

template <class Ref>
void* RefMetaType<Ref>::doConstruct(void* p, const VisitorContext&) {
  return new (p) EntityRef<Ref>();
}

template <class Ref>
void RefMetaType<Ref>::doDestruct(void* p) {
  delete static_cast<EntityRef<Ref>*>(p);
}

template <class Ref>
void RefMetaType<Ref>::doLoad(void* p, const IReadStreamBase* pStream, const VisitorContext& context) {
  const IBinaryReadStream* const pBinary = binary(pStream);
  if (!pBinary) return;
  const uint64 start = pBinary->position();
  setTarget(*static_cast<Ref*>(p), readTarget(pBinary, context), context);
  context.countRef(isStrong<Ref>, pBinary->position() - start);
}

template <class Ref>
void RefMetaType<Ref>::doSave(const void* p, IWriteStreamBase* pStream, const VisitorContext& context) {
  if (IBinaryWriteStream* const pBinary = binary(pStream))
    writeTarget(targetOf(*static_cast<const Ref*>(p), context.segment()), isStrong<Ref>, pBinary, context);
}

template <class Ref>
void RefMetaType<Ref>::doVisitChildren(void* p, Visitor* pVisitor, const VisitorContext& context) {
  if (!(isStrong<Ref> ? context.followStrongRefs() : context.followPassiveRefs())) return;
  auto* const pTarget = static_cast<Entity*>(static_cast<Ref*>(p)->getTarget());
  if (pTarget && (!context.segment() || pTarget->segment() == context.segment()))
    pVisitor->visit(Entity::extractIVisitable(pTarget));
}

template <class Ref>
std::wstring RefMetaType<Ref>::doToString(const void* p, const VisitorContext&) {
  const std::wstring kind = isStrong<Ref> ? L"Strong" : L"Weak";
  const auto* const pTarget = static_cast<Entity*>(static_cast<const Ref*>(p)->getTarget());
  if (!pTarget) return isStrong<Ref> ? L"strong ref: (null)" : L"weak ref: (null)";
  return kind + formatText(L" Ref to entity id: %1%", pTarget->id());
}

template class RefMetaType<StrongRefBase>;
template class RefMetaType<PassiveRefBase>;

// ---- metrics ----

void RefMetrics::add(const RefMetrics& read) {
  s_strongRefCount += read.strongRefs;
  s_strongRefBytes += read.strongBytes;
  s_passiveRefCount += read.passiveRefs;
  s_passiveRefBytes += read.passiveBytes;
}

void RefMetrics::reset() { s_strongRefCount = s_strongRefBytes = s_passiveRefCount = s_passiveRefBytes = 0; }

std::wstring RefMetrics::text() {
  return formatText(L"PassiveRefs [Number: %1%, Total bytes: %2%]\r\nStrongRefs [Number: %3%, Total bytes: %4%]",
                    s_passiveRefCount.load(), s_passiveRefBytes.load(), s_strongRefCount.load(),
                    s_strongRefBytes.load());
}
}
