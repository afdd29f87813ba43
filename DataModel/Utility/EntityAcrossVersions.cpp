/*
 * Finds entities again by identity instead of by address. EntityAcrossVersions compares a stored
 * tuple, while the free functions start from a reference and take one of two ways: a loaded target
 * is judged by its live segment and asset, a pending one by the record that the reference holds.
 * Both ways end in a lookup by segment id and entity id, and matching then also compares the
 * class. passivatePassiveRef goes the other way and turns a loaded target into such a record.
 */
#include "DataModel/Utility/EntityAcrossVersions.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Uuid.h"

namespace Qv::Utility {
namespace {
// The segment in which the reference's loaded target lives. Null for a null reference, and when the segment has been
// closed.
Segment* liveSegmentOf(const PassiveRef<Entity>& ref) {
  ref.getTarget();  // reading a pending reference may turn it into a plain one
  return SegmentImpl::isLiveSegment(ref.getSegment()) ? ref.getSegment() : nullptr;
}

// Two documents without a lineage count as different.
bool isSameLineage(const std::wstring& a, const std::wstring& b) { return !a.empty() && a == b; }

// Members of one configured design have different identifiers but share the factory's lineage, so
// for two members an equal, non-empty lineage is enough.
bool isSameDesign(const Document& a, const Document& b) {
  return a.identifier() == b.identifier() ||
         (a.isConfigMember() && b.isConfigMember() && isSameLineage(a.factoryLineageUrl(), b.factoryLineageUrl()));
}

// Whether the record can mean this document. A link to a local file has neither an identifier nor a lineage, so it fits
// every document without a lineage. Then only the guid of the asset decides.
bool recordNamesDocument(const XSegEntityRef& record, const Document& document) {
  const std::shared_ptr<LinkInfo> link = record.linkInfo();
  return record.targetDocUuid() == document.identifier() || (link && link->lineageUrn() == document.lineageUrl());
}

bool recordNamesAsset(const XSegEntityRef& record, const Asset& asset) {
  return record.targetAssetGuid() == fromUuid(asset.guid());
}

StrongRef<Entity> entityInAsset(const Asset& asset, unsigned int segmentId, uint64 entityId) {
  const Segment* const segment = asset.segmentWithId(segmentId);
  return segment ? segment->entity(entityId) : nullptr;
}

// The result tells whether the asset can be a version of the target's asset, not whether an entity
// was found. So it is true with `match` untouched when the target's segment is closed, or when the
// entity is gone from the asset or has another class there.
bool matchLoadedTarget(const PassiveRef<Entity>& ref, const Asset& asset, StrongRef<Entity>& match, bool& sameAsset) {
  const Segment* const segment = liveSegmentOf(ref);
  if (!segment) return true;
  const Entity* const target = ref.getTarget();
  const Asset* const own = segment->asset();
  if (own == &asset) {
    match = target;
    sameAsset = true;
    return true;
  }
  // An equal asset guid alone is not enough: the documents must be the same design too.
  if (!own || own->guid() != asset.guid() || !isSameDesign(*own->document(), *asset.document())) return false;
  const StrongRef<Entity> found = entityInAsset(asset, segment->id(), ref.getEntityId());
  if (!found) return true;
  // A null target has no class to compare, so after the alert the entity with the right ids is
  // accepted as it is.
  if (!QV_CHECK(target, L"Utility::matchEntityInAsset : Ref has null target.") ||
      target->metaType() == found->metaType())
    match = found;
  return true;
}
}

EntityAcrossVersions::EntityAcrossVersions(const Entity* entity) : m_pEntity(entity) {
  if (!entity) return;
  const Asset* const asset = entity->asset();
  const boost::uuids::uuid none{};
  // An entity without an asset or a segment gets nil guids and the segment id 0 in their place.
  // The meta type counts by its address, so an identity has a meaning only within the running
  // process.
  m_identity = {asset ? asset->document()->identifier() : none, asset ? asset->guid() : none,
                entity->segment() ? entity->segment()->id() : 0, entity->id(),
                reinterpret_cast<std::uintptr_t>(entity->metaType())};
}

bool EntityAcrossVersions::refresh(Segment* segment) const {
  const StrongRef<Entity> found = m_pEntity && segment ? segment->entity(std::get<3>(m_identity)) : nullptr;
  // The id alone could hit an entity of another document, asset or class, so the whole identity is
  // compared. Since only the pointer changes afterwards, the value keeps its place in a sorted
  // container.
  if (!found || EntityAcrossVersions(found.target()) != *this) return false;
  m_pEntity = found.target();
  return true;
}

bool matchEntityInAsset(const PassiveRef<Entity>& ref, const Asset* asset, StrongRef<Entity>& match, bool& sameAsset) {
  sameAsset = false;
  if (!asset) return false;
  if (ref.isTargetLoaded()) return matchLoadedTarget(ref, *asset, match, sameAsset);
  const XSegEntityRef* const record = ref.xSegRef();
  if (!record || !recordNamesAsset(*record, *asset)) return false;
  // A record without a document identifier skips this test, and the asset's guid alone decides.
  // findNewSegment is stricter and tests the document in every case.
  if (!record->targetDocUuid().is_nil() && !recordNamesDocument(*record, *asset->document())) return false;
  // From here the asset counts as a version of the target's asset, so the result is true even if
  // the entity is missing or its class name differs.
  const StrongRef<Entity> found = entityInAsset(*asset, record->targetSegmentId(), ref.getEntityId());
  if (found && found->metaType()->identifier()->name() == record->metaTypeId()) match = found;
  return true;
}

Segment* findNewSegment(const PassiveRef<Entity>& ref, const Asset* asset) {
  // For a loaded target `asset` plays no part, and may be null.
  if (ref.isTargetLoaded()) return liveSegmentOf(ref);
  const XSegEntityRef* const record = ref.xSegRef();
  if (!record || !asset || !recordNamesDocument(*record, *asset->document()) || !recordNamesAsset(*record, *asset))
    return nullptr;
  return asset->segmentWithId(record->targetSegmentId());
}

void passivatePassiveRef(PassiveRef<Entity>& ref, Segment* source) {
  const Entity* const target = ref.getTarget();
  const Asset* const asset = target ? target->asset() : nullptr;
  if (!QV_CHECK(asset && source && source->document())) return;
  // All that describes the target is gathered while the reference still leads to it, because
  // setTarget replaces that target.
  const Document* const document = asset->document();
  const std::wstring assetGuid = fromUuid(asset->guid());
  const unsigned int segmentId = target->segment()->id();
  const std::string& typeId = target->metaType()->identifier()->name();
  // A target in another document is described by the source document's link to it. Within the same
  // document, or when there is no such link, the document's identifier and url are stored instead.
  if (const auto link = document == source->document() ? nullptr : LinkMgr::get(source->document())->linkInfo(document))
    ref.setTarget(source, link, assetGuid, segmentId, target->id(), typeId);
  else
    ref.setTarget(source, document->identifier(), document->url(), assetGuid, segmentId, target->id(), typeId);
}

bool isEntityLoaded(PassiveRef<Entity> ref) {
  return ref.hasTarget() && ref.getEntityId() != 0 && ref.getEntityId() != PassiveRefBase::nullId;
}

std::optional<boost::uuids::uuid> getAssetGuid(const PassiveRef<Entity>& ref) {
  const boost::uuids::uuid guid = ref.getTargetAssetGuid();
  return guid.is_nil() ? std::nullopt : std::optional(guid);
}
}
