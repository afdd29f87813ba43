// A reference in binary streams. RefMetaPersister.cpp describes `place`:
//
//   ref = hasTarget bool, [hasTarget: entityId u64, [V==3: metaName str], isCrossAsset bool, place]
#include "DataModel/MemberSet/RefMetaTypes.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Cloning/CloneRefMetaPersister.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/MemberSet/RefMetaPersister.h"
#include "DataModel/MemberSet/RefXml.h"
#include "DataModel/MultiThread/SegmentDataLoader.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/SegmentationFFManager.h"
#include "DataModel/Stream/JSONGetStream.h"
#include "DataModel/Stream/JSONSetStream.h"
#include "DataModel/Stream/XmlBulkStream.h"
#include "DataModel/Visitor/Visitor.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/EntityRefConvertor.h"
#include "DataModel/entity/Impl/EntityTxnStream.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Streams.h"

#include <atomic>
#include <cstring>

namespace Qv {
namespace {
template <class Ref>
constexpr bool isStrong = std::is_same_v<Ref, StrongRefBase>;

struct Target {
  Segment* segment = nullptr;
  uint64 id = 0;
  const XSegEntityRef* pending = nullptr;  // Names an entity in a document that isn't open. Null when `segment` is set.
};

// ---- writing ----

// The target of a reference that is pending. A reference whose entity is missing is written too, since it may find the
// entity again. In a state for undo, a reference into another document stays pending, because only its first use makes
// sure that the document is kept open.
Target pendingTarget(const XSegEntityRef& record, bool alsoMissing, const VisitorContext& context) {
  if (record.isNull()) {
    const bool hasId = record.missingEntityId() != PassiveRefBase::nullId;
    Segment* const segment = alsoMissing && hasId ? record.targetSegment(/*find*/ false) : nullptr;
    return SegmentImpl::isLiveSegment(segment) ? Target{segment, record.missingEntityId()} : Target{};
  }
  const uint64 id = record.targetEntityId();  // this call may find out that the entity was deleted
  const bool isLeftPending = context.isUndoRedoOrAbort() && record.isInterDocument();
  Segment* const segment = isLeftPending ? nullptr : record.targetSegment(/*find*/ true);
  return {segment, id, segment ? nullptr : &record};
}

// An undo may bring back the deleted target even after a save. But a missing target in another asset of the document is
// written only if that asset is referenced, since the save would fail otherwise, and never in a set or map, since the
// next open would sort that wrongly.
bool mayComeBack(const XSegEntityRef& missing, const VisitorContext& context) {
  if (context.isUndoRedoOrAbort()) return true;
  const Segment* const segment = missing.targetSegment(/*find*/ false);
  if (context.isCloning() || !SegmentImpl::isLiveSegment(segment)) return false;
  if (segment->document() != context.segment()->document()) return true;
  const Asset *const source = context.segment()->asset(), *const target = segment->asset();
  return target != source && source->isAssetRefd(target, /*directOnly*/ true) && !context.setOrMapMember();
}

Target targetOf(const StrongRefBase& ref, const VisitorContext& context) {
  if (const auto* const target = static_cast<Entity*>(ref.get())) return {target->segment(), target->id()};
  return ref.xSegRef() ? pendingTarget(*ref.xSegRef(), mayComeBack(*ref.xSegRef(), context), context) : Target{};
}

// A passive reference that is not pending is always written, even when its entity is gone.
Target targetOf(const PassiveRefBase& ref, const VisitorContext& context) {
  if (ref.isXSeg()) return pendingTarget(*ref.xSegRef(), /*alsoMissing*/ true, context);
  Segment* const segment = ref.getSegment();
  const bool isThere = segment && ref.getEntityId() != PassiveRefBase::nullId &&
                       (segment == context.segment() || SegmentImpl::isLiveSegment(segment));
  return isThere ? Target{segment, ref.getEntityId()} : Target{};
}

// Whether the target's segment is transient or not stored. Such a target is gone after the next start. Only undo, redo
// and abort can reach it.
bool isLost(const Segment& segment, bool strong, const VisitorContext& context) {
  if (!segment.isTransient())
    return !context.isUndoRedoOrAbort() && !SegmentationFFManager::get()->shouldPersistSegment(&segment);
  if (context.isUndoRedoOrAbort()) return strong ? !segment.isTransacting() : !segment.asset();
  const Member* const member = context.currentMember();
  const bool bRefToTransientAllowed = member && member->isSet(Member::eRefToTransientAllowed);
  QV_CHECK(bRefToTransientAllowed);
  return true;
}

// For targets outside the own segment. False when the reference is written as null.
bool isWritten(const Target& target, bool strong, const VisitorContext& context) {
  const RefMetaPersister& persister = RefMetaPersister::of(context);
  return target.pending ? persister.validateEntity(*target.pending, context)
                        : target.segment && !isLost(*target.segment, strong, context) &&
                              persister.validateEntity(*target.segment, target.id, context);
}

// Both overloads return false when the reference has a target but was written as null.
bool writeTarget(const Target& target, bool strong, IBinaryWriteStream* stream, const VisitorContext& context) {
  if (target.segment && target.segment == context.segment()) {  // this is the case for nearly all references
    char record[11] = {1};
    std::memcpy(record + 1, &target.id, sizeof target.id);
    stream->write(record, sizeof record);
    return true;
  }
  const RefMetaPersister& persister = RefMetaPersister::of(context);
  const bool hasTarget = isWritten(target, strong, context);
  stream->write(hasTarget);
  if (!hasTarget) return !target.segment;
  stream->write(target.id);
  if (target.pending) {
    persister.writePlace(*target.pending, stream, context);
    return true;
  }
  if (strong && target.segment->asset() != context.segment()->asset())
    persister.validateCrossAsset(*target.segment, context);
  persister.writePlace(*target.segment, target.id, stream, context);
  return true;
}

bool writeTarget(const Target& target, bool strong, XmlBulkStream* stream, const VisitorContext& context) {
  const Segment* const own = context.segment();
  RefXml ref;
  ref.id = target.id;
  if (target.pending) {
    ref.place = RefMetaPersister::placeOf(*target.pending);
    ref.isOwnSegment = ref.isOwnAsset = ref.isOwnDocument = false;
  } else if (target.segment && target.segment == own) {
    const Entity* const targetEntity = own->impl()->_entity(target.id);
    if (targetEntity) ref.place.metaTypeName = targetEntity->metaType()->identifier()->name();
  } else if (isWritten(target, strong, context)) {
    ref.isOwnSegment = false;
    ref.isOwnAsset = target.segment->asset() == own->asset();
    ref.isOwnDocument = ref.isOwnAsset || isSameDocumentForSave(own, target.segment);
    ref.place = RefMetaPersister::of(context).placeOf(*target.segment, target.id, context);
    if (strong && !ref.isOwnAsset) RefXml::verifyCrossAssetRef(*target.segment, ref.place.metaTypeName, context);
  } else {
    RefXml::write(std::nullopt, stream, context);
    return !target.segment;
  }
  RefXml::write(ref, stream, context);
  return true;
}

void writeCopiedTarget(const Target& target, bool strong, IBinaryWriteStream* stream, const VisitorContext& context) {
  CloneRefMetaPersister& persister = CloneRefMetaPersister::of(context);
  if (target.pending) return persister.write(*target.pending, stream, context);
  Segment* const segment = target.segment;
  const bool isDropped =
      segment && segment != context.segment() && segment->isTransient() && isLost(*segment, strong, context);
  persister.write(isDropped ? nullptr : segment, target.id, stream, context);
}

// Notes the reference for the save. At its end, the save looks for targets that the next open wouldn't find.
void noteForeignRef(const Target& target, bool strong, bool isWritten, const VisitorContext& context) {
  if ((!target.segment && !target.pending) || context.isUndoRedoOrAbort() || context.isCloning()) return;
  const Entity* const owner = context.currentEntity();
  if (!owner || !owner->asset() || owner->asset()->impl()->saveContext()) return;
  SegmentImpl* const segment = owner->segment()->impl();
  if (target.segment)
    segment->addWrittenForeignRef(
        {owner->id(), context.currentMember(), target.segment, target.id, strong, !isWritten});
  else if (target.pending && target.pending->isInterDocument())
    segment->addAwaitedAsset(target.pending->targetAssetGuid());
}

// ---- reading ----

TargetTest targetTest(const VisitorContext& context) {
  IVisitable* const node = context.currentTarget();
  if (node && node->type() == IVisitable::eMember) return static_cast<Member*>(node)->targetTest();
  if (node && node->type() == IVisitable::eNestedMember) return static_cast<NestedMember*>(node)->targetTest();
  return nullptr;
}

// Null, with an alert, when the target has another class than the reference declares. That happens only in a damaged
// file.
Entity* ofDeclaredClass(Entity* target, const VisitorContext& context) {
  const TargetTest test = target ? targetTest(context) : nullptr;
  const bool isTargetFitting = !test || test(target);
  return QV_CHECK(isTargetFitting) ? target : nullptr;
}

// Tests the class of a target in another segment, if it is loaded. If the segment belongs to another document, another
// thread may be deleting the target. So the segment's lock is held during the test.
bool isOfDeclaredClass(const Segment& segment, uint64 id, TargetTest test, const VisitorContext& context) {
  bool isTargetFitting = true;
  const auto look = [&](Entity* target) {
    isTargetFitting = !target || target->isCreating() || target->isWithoutState() || test(target);
  };
  if (segment.document() == context.segment()->document())
    look(segment.impl()->_entity(id));
  else
    segment.impl()->withEntity(id, look);
  return QV_CHECK(isTargetFitting);
}

// An entity may own an entity of another asset only if its own asset references that asset. If not, this returns false
// with an alert. That happens only in a damaged file. No save would accept the reference, and the target's asset might
// close before the owner.
bool mayOwnIn(const Segment& target, const VisitorContext& context) {
  if (&target == context.segment() || context.isUndoRedoOrAbort() || context.isCloning()) return true;
  const Asset* const source = context.segment()->asset();
  if (!source || source == target.asset() || source->document() != target.document()) return true;
  return QV_CHECK(source->isAssetRefd(target.asset(), /*directOnly*/ true),
                  "A strong reference leads into an asset that is not referenced");
}

bool isWithOtherThread(const Segment& segment) {
  return segment.document() && Occupation::isWithOtherThread(segment.document());
}

// If the target's segment isn't loaded yet, or another thread has its document, the reference stays pending.
void setTarget(StrongRefBase& ref, Segment* segment, uint64 id, const VisitorContext& context) {
  if (!mayOwnIn(*segment, context)) return ref.reset();
  if (segment != context.segment() &&
      (!segment->isBulkLoaded() || isWithOtherThread(*segment) || XSegEntityRef::isOnlyStored(*segment, id))) {
    ref.setTarget(segment, id);
    SegmentDataLoader* const loader = context.segment()->impl()->segmentDataLoader();
    if (loader && context.currentEntity()) loader->addOwnerOfPendingRef(context.currentEntity());
    return ref.acceptsTarget(targetTest(context));
  }
  Entity* target = segment->impl()->_entity(id);
  if (!target && context.isUndoRedoOrAbort()) target = EntityTxnStream::findLostEntity(segment, id);
  if (!target && segment->asset() != context.segment()->asset()) {
    ref.setTarget(segment, id);  // the reference waits for its target, which an undo may bring back
    return ref.acceptsTarget(targetTest(context));
  }
  ref.setTarget(context.isUndoRedoOrAbort() ? target : ofDeclaredClass(target, context));
}

// During an undo the target may still be missing, and come back later.
void setTarget(PassiveRefBase& ref, Segment* segment, uint64 id, const VisitorContext& context) {
  if (context.isUndoRedoOrAbort()) return ref.setTarget(segment, id);
  if (segment == context.segment()) return ref.setTarget(ofDeclaredClass(segment->impl()->_entity(id), context));
  ref.setTarget(segment, id);
  const TargetTest test = targetTest(context);
  if (!test) return;
  if (!segment->isBulkLoaded())
    segment->impl()->addUncheckedRef({context.currentEntity(), id, test});
  else if (!isOfDeclaredClass(*segment, id, test, context))
    ref.setNull();
}

void clear(StrongRefBase& ref) { ref.reset(); }
void clear(PassiveRefBase& ref) { ref.setNull(); }

// If only a later version of the target's file has the entity, the reference waits for it, as it waits for a missing
// file.
bool isAwaited(const Segment& target, uint64 id, const VisitorContext& context) {
  const bool isFromFile = !context.isUndoRedoOrAbort() && !context.isCloning();
  if (isFromFile && target.document() != context.segment()->document()) target.impl()->await(id);
  return target.impl()->isAwaited(id);
}

// Whether the reference would close a cycle, because the target's document now references this document. Then the
// reference stays pending as long as that is so.
bool closesCycle(const Segment& target, const VisitorContext& context) {
  const AssetImpl& source = *context.segment()->asset()->impl();
  return context.isUndoRedoOrAbort() && !source.xAssetRef(target.asset()) && source.isRefdBy(target.asset());
}

template <class Ref>
void setTarget(Ref& ref, const RefPlace& place, uint64 id, const VisitorContext& context) {
  const bool isRefused = isStrong<Ref> && place.segment && place.link && closesCycle(*place.segment, context);
  if (place.segment && !isRefused && !isAwaited(*place.segment, id, context))
    return setTarget(ref, place.segment, id, context);
  if (place.isNull()) return clear(ref);
  if (place.link)
    ref.setTarget(context.segment(), place.link, place.assetGuid, place.segmentId, id, place.metaTypeName);
  else
    ref.setTarget(context.segment(), place.documentGuid, place.documentUrn, place.assetGuid, place.segmentId, id,
                  place.metaTypeName);
  ref.acceptsTarget(targetTest(context));
}

template <class Ref>
void readTarget(Ref& ref, const IBinaryReadStream* stream, const VisitorContext& context) {
  bool hasTarget = false, isCrossAsset = false, isOtherSegment = false;
  uint64 id = 0;
  stream->read(hasTarget);
  if (!hasTarget) return clear(ref);
  stream->read(id);
  std::string metaTypeName;
  if (!context.isUndoRedoOrAbort() && context.segment()->impl()->persistedVersion() == 3) read(stream, metaTypeName);
  stream->read(isCrossAsset);
  if (!isCrossAsset) stream->read(isOtherSegment);
  if (!isCrossAsset && !isOtherSegment) return setTarget(ref, context.segment(), id, context);
  RefPlace place = RefMetaPersister::of(context).readPlace(isCrossAsset, stream, context);
  if (!metaTypeName.empty()) place.metaTypeName = std::move(metaTypeName);
  if (!RefMetaPersister::validateMetaType(place, id, isStrong<Ref>, context)) return clear(ref);
  setTarget(ref, place, id, context);
}

template <class Ref>
void readTarget(Ref& ref, const XmlBulkStream* stream, const VisitorContext& context) {
  const std::optional<RefXml> stored = RefXml::read(stream, context);
  if (!stored) return clear(ref);
  if (stored->isOwnSegment) return setTarget(ref, context.segment(), stored->id, context);
  if (!RefMetaPersister::otherClassOfTarget(stored->place, stored->id, context))
    return setTarget(ref, stored->place, stored->id, context);
  clear(ref);
  QV_ALERT("isTargetEntityNull");
  if (!isStrong<Ref>) return;
  const std::wstring text = StringTable::getLocalizedString(
      "QvDataModel", "ReferenceError",
      "Couldn't match referenced entity from source document %1% to target document %2%!");
  throw Exception(
      formatText(text, context.segment()->document()->displayName(), stored->place.segment->document()->displayName()),
      "ReferenceError");
}

// The target may be a clone as a base class, or a replacement. So its class may not fit the member.
template <class Ref>
void readPastedTarget(Ref& ref, const IBinaryReadStream* stream, const VisitorContext& context) {
  const auto [place, id] = CloneRefMetaPersister::of(context).read(isStrong<Ref>, stream, context);
  if (!place.segment || !place.segment->isBulkLoaded() || isWithOtherThread(*place.segment))
    return setTarget(ref, place, id, context);
  Entity* const target = place.segment->impl()->_entity(id);
  if constexpr (!isStrong<Ref>)
    if (!target) return ref.setTarget(place.segment, id);  // an undo may bring the target back
  ref.setTarget(ofDeclaredClass(target, context));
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

// The typed references have no data of their own, so they can be used for their base classes.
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
void RefMetaType<Ref>::doLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context) {
  Ref& ref = *static_cast<Ref*>(p);
  if (const XmlBulkStream* const xmlStream = xml(stream)) return readTarget(ref, xmlStream, context);
  const IBinaryReadStream* const binaryStream = binary(stream);
  if (!binaryStream) return;
  const uint64 start = binaryStream->position();
  if (context.isCloning())
    readPastedTarget(ref, binaryStream, context);
  else
    readTarget(ref, binaryStream, context);
  context.countRef(isStrong<Ref>, binaryStream->position() - start);
}

template <class Ref>
void RefMetaType<Ref>::doSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context) {
  const Target target = targetOf(*static_cast<const Ref*>(p), context);
  bool isWritten = true;
  if (context.isCloning())
    writeCopiedTarget(target, isStrong<Ref>, binary(stream), context);
  else if (IBinaryWriteStream* const binaryStream = binary(stream))
    isWritten = writeTarget(target, isStrong<Ref>, binaryStream, context);
  else if (XmlBulkStream* const xmlStream = xml(stream))
    isWritten = writeTarget(target, isStrong<Ref>, xmlStream, context);
  if ((isStrong<Ref> && target.segment != context.segment()) || !isWritten)
    noteForeignRef(target, isStrong<Ref>, isWritten, context);
}

template <class Ref>
void RefMetaType<Ref>::doVisitChildren(void* p, Visitor* visitor, const VisitorContext& context) {
  if (!(isStrong<Ref> ? context.followStrongRefs() : context.followPassiveRefs())) return;
  auto* const target = static_cast<Entity*>(static_cast<Ref*>(p)->getTarget());
  if (target && (!context.segment() || target->segment() == context.segment()))
    visitor->visit(Entity::extractIVisitable(target));
}

template <class Ref>
std::wstring RefMetaType<Ref>::doToString(const void* p, const VisitorContext&) {
  const std::wstring kind = isStrong<Ref> ? L"Strong" : L"Weak";
  const auto* const target = static_cast<Entity*>(static_cast<const Ref*>(p)->getTarget());
  if (!target) return isStrong<Ref> ? L"strong ref: (null)" : L"weak ref: (null)";
  return kind + formatText(L" Ref to entity id: %1%", target->id());
}

template <class Ref>
bool RefMetaType<Ref>::doIncludeJSON(void* p, JSONGetStream*, const VisitorContext&) {
  return !static_cast<Ref*>(p)->isNull();
}

// Writes nothing when the walk follows the reference, since the walk then writes the target in this place.
template <class Ref>
void RefMetaType<Ref>::doGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) {
  const auto* const target = static_cast<Entity*>(static_cast<Ref*>(p)->getTarget());
  const bool isFollowed = isStrong<Ref> ? context.followStrongRefs() : context.followPassiveRefs();
  if (isFollowed && target && target->segment() == context.segment()) return;
  std::string json;
  EntityRefConvertor::appendJSON(target, json);
  stream->addText(json);
}

// A reference whose target is not in memory is written as {}. So {} doesn't change it, and only null clears it.
template <class Ref>
void RefMetaType<Ref>::doSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) {
  auto& ref = *static_cast<EntityRef<Ref>*>(p);
  Entity* const former = ref.target();
  bool namesAbsentTarget = !former && ref.isXSeg();
  if constexpr (!isStrong<Ref>) namesAbsentTarget |= ref.wasTargetDeleted();
  if (former && isStrong<Ref>) stream->hold(former);
  if (namesAbsentTarget && stream->isComparing()) stream->keep(ref);

  const JSONRef json = stream->currentJSONRef();
  if (json.isNull() || (json.isObject() && json.size() == 0)) {
    if (former || (namesAbsentTarget && json.isNull()))
      stream->change([&] { clear(ref); });
    else if (!json.isNull() && !stream->isComparing())
      stream->restore(ref);
    return;
  }
  const StrongRef<Entity> target = EntityRefConvertor::JSONToEntityRef(json);
  const TargetTest test = targetTest(context);
  if (target && target != former && (!test || test(target.target())))
    stream->change([&] { ref.setTarget(target.target()); });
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
