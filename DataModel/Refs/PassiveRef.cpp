/*
 * Looks up an entity by name at each read, without keeping it alive. The fields hold either a
 * segment pointer with an id, or an owned description of an entity in another document; the
 * setters clear one when they set the other. Reads that need the target first call
 * settleResolvedDescription(), which swaps a description for segment and id once the target's
 * segment is loaded, so const functions may rewrite the fields. A stored segment pointer can
 * outlive its segment, so lookups ask SegmentImpl::isLiveSegment() before following it. Changes
 * made during a read also respect AutoSaveGate, since a backup may be under way.
 */
#include "DataModel/Refs/PassiveRef.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Utility/ValidateDereference.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Commands/UnitTest.h"

namespace Qv {
// Needs a pending source and an own description that is still null, as in the copy constructor; an
// older description would leak here.
void PassiveRefBase::copyXSegRef(const PassiveRefBase& other) { m_pXSegRef = new XSegEntityRef(*other.m_pXSegRef); }
void PassiveRefBase::deleteXSegRef() { delete std::exchange(m_pXSegRef, nullptr); }

void PassiveRefBase::setNull() {
  if (m_pXSegRef) deleteXSegRef();
  m_pSegment = nullptr;
  m_entityId = nullId;
}

// Clearing first means that a null target simply leaves a null reference. An entity must already
// belong to a segment, since segment and id are all that is kept of it.
void PassiveRefBase::setTarget(const Entity* target) {
  setNull();
  if (!target) return;
  QV_CHECK(target->segment(), "pTarget->segment()");
  m_pSegment = target->segment();
  m_entityId = target->id();
}

void PassiveRefBase::setTarget(Segment* segment, uint64 entityId) {
  if (m_pXSegRef) deleteXSegRef();
  m_pSegment = segment;
  m_entityId = entityId;
  // The highest id is itself not yet given away: if it is 10, id 9 is kept and id 10 becomes
  // nullId. The segment pointer stays in both cases.
  if (!segment || entityId < segment->getHighestId()) return;
  // nullId also gets this far, being the largest uint64, but it is a legal way to name nothing and
  // so raises no alert.
  const Document* const document = entityId == nullId ? nullptr : segment->document();
  if (document && document->documentSaving() && !Test::TestMgr::get()->testing())
    QV_ALERT("Ref pointing at Entity ID outside the max range. Resetting it to null");
  m_entityId = nullId;
}

// Takes ownership of ref, which may be null. Callers build the new description before this call
// deletes the old one, so their arguments may still refer to data in the old one.
void PassiveRefBase::setXSegRef(XSegEntityRef* ref, uint64 entityId) {
  delete std::exchange(m_pXSegRef, ref);
  m_pSegment = nullptr;
  m_entityId = entityId;
}

void PassiveRefBase::setTarget(Segment* source, const boost::uuids::uuid& documentUuid, const std::wstring& documentUrn,
                               const std::wstring& assetGuid, unsigned int segmentId, uint64 entityId,
                               const std::string& metaTypeId) {
  // A nil document id leaves neither segment nor description, so the reference reads as null,
  // although getEntityId() still returns the id passed in.
  setXSegRef(documentUuid.is_nil()
                 ? nullptr
                 : new XSegEntityRef(source, documentUuid, documentUrn, assetGuid, segmentId, entityId, metaTypeId),
             entityId);
}

void PassiveRefBase::setTarget(Segment* source, std::shared_ptr<LinkInfo> link, const std::wstring& assetGuid,
                               unsigned int segmentId, uint64 entityId, const std::string& metaTypeId) {
  setXSegRef(link ? new XSegEntityRef(source, std::move(link), assetGuid, segmentId, entityId, metaTypeId) : nullptr,
             entityId);
}

// Unlike the copy constructor, which copies the fields as they are, assignment settles the source
// first and gives null if the source's segment is loaded but its entity can't be found. So a copy
// assigned while the entity is deleted doesn't find it again after an undo.
PassiveRefBase& PassiveRefBase::operator=(const PassiveRefBase& other) {
  if (&other == this) return *this;
  other.settleResolvedDescription();
  if (other.m_pXSegRef)
    setXSegRef(new XSegEntityRef(*other.m_pXSegRef), other.m_entityId);
  else if (other.isTargetLoaded() && !other.getTarget())
    setNull();
  else
    setTarget(other.m_pSegment, other.m_entityId);
  return *this;
}

PassiveRefBase& PassiveRefBase::operator=(PassiveRefBase&& other) noexcept {
  if (&other == this) return *this;
  // The old content goes before the swap, so the source ends up null. Without the self check
  // above, this would wipe the reference.
  setNull();
  swap(other);
  return *this;
}

PassiveRefBase& PassiveRefBase::swap(PassiveRefBase& other) noexcept {
  std::swap(m_pSegment, other.m_pSegment);
  std::swap(m_entityId, other.m_entityId);
  std::swap(m_pXSegRef, other.m_pXSegRef);
  return other;
}

// ---- looks ----

// Once the target's segment is in memory, the reference needs no description any more and becomes a plain one, even
// while the entity is deleted. This may stop a backup, but happens only once for a reference into another document.
void PassiveRefBase::settleResolvedDescription() const {
  if (!m_pXSegRef || !m_pXSegRef->isTargetLoaded()) return;
  AutoSaveGate::pass(nullptr);
  // The backup thread only reads, so it leaves the description in place and goes on using it.
  if (AutoSaveGate::isBackupThread()) return;
  // Target and segment are fetched before setTarget() below, because that deletes the description
  // they come from.
  const Entity* const target = m_pXSegRef->resolve();
  Segment* const segment = m_pXSegRef->targetSegment(/*find*/ false);
  // The segment is there but the entity is not, for example because it is deleted. Keeping segment
  // and id lets a later undo bring the target back, while setTarget(nullptr) would forget it for
  // good.
  if (!target && SegmentImpl::isLiveSegment(segment))
    changeable()->setTarget(segment, m_pXSegRef->missingEntityId());
  else
    changeable()->setTarget(target);
}

Entity* PassiveRefBase::findTarget() const {
  settleResolvedDescription();
  // A description that is still here was either not loaded or is being read on the backup thread.
  // Only a loaded one is resolved, so a look never opens a document.
  if (!m_pSegment) return m_pXSegRef && m_pXSegRef->isTargetLoaded() ? m_pXSegRef->resolve() : nullptr;
  if (SegmentImpl::isLiveSegment(m_pSegment)) return m_pSegment->impl()->_entity(m_entityId);
  // The segment has closed, so the reference is reset and later reads are quick. While anything is
  // lent to a backup the fields stay untouched, and the read just returns null.
  if (!AutoSaveGate::isAnythingLent()) changeable()->setNull();
  return nullptr;
}

Entity* PassiveRefBase::getTargetAndValidateDereference() const {
  Entity* const target = getTarget();
  Utility::DereferenceGuard::validateDereferenceImpl(target, /*checkMigration*/ false);
  return target;
}

bool PassiveRefBase::isSegmentValid() const {
  if (SegmentImpl::isLiveSegment(m_pSegment)) return true;
  QV_ALERT("Corrupted Passive Ref with invalid segment");
  return false;
}

// Says whether loading could still help, not whether a target exists. A null reference, a null id
// and a closed segment all count as loaded, since there is nothing left to load.
bool PassiveRefBase::isTargetLoaded() const {
  if (m_pXSegRef) return m_pXSegRef->isTargetLoaded();
  return !m_pSegment || m_entityId == nullId || !SegmentImpl::isLiveSegment(m_pSegment) || m_pSegment->isBulkLoaded();
}

void PassiveRefBase::acceptsTarget(bool (*test)(Entity*)) {
  if (m_pXSegRef) m_pXSegRef->acceptsTarget(test);
}

bool PassiveRefBase::isUptoDate() const { return !m_pXSegRef || m_pXSegRef->isUptoDate(); }

// A pending reference is resolved through its description and settles only on success. A plain one
// may need its own asset initialized. Null references and closed segments are left alone, and
// status isn't touched.
void PassiveRefBase::loadTarget(Status& status) {
  if (m_pXSegRef) {
    AutoSaveGate::pass(nullptr);
    m_pXSegRef->loadTarget(status);
    if (status.isOk()) settleResolvedDescription();
  } else if (SegmentImpl::isLiveSegment(m_pSegment) && !m_pSegment->isBulkLoaded()) {
    m_pSegment->asset()->fullyInitializeIfNeeded(status);
  }
}

// ---- descriptions ----

namespace {
const Asset* assetOf(const Segment* segment) {
  return SegmentImpl::isLiveSegment(segment) ? segment->asset() : nullptr;
}
const Document* documentOf(const Segment* segment) {
  const Asset* const asset = assetOf(segment);
  return asset ? asset->document() : nullptr;
}
}

boost::uuids::uuid PassiveRefBase::getTargetAssetGuid() const {
  settleResolvedDescription();
  if (const Asset* const asset = assetOf(m_pSegment)) return asset->guid();
  return m_pXSegRef ? fromString(m_pXSegRef->targetAssetGuid()) : boost::uuids::uuid{};
}

std::wstring PassiveRefBase::getTargetAssetGuidStr() const {
  settleResolvedDescription();
  if (const Asset* const asset = assetOf(m_pSegment)) return fromUuid(asset->guid());
  return m_pXSegRef ? m_pXSegRef->targetAssetGuid() : std::wstring();
}

boost::uuids::uuid PassiveRefBase::getTargetDocUuid() const {
  settleResolvedDescription();
  if (const Document* const document = documentOf(m_pSegment)) return document->identifier();
  return m_pXSegRef ? m_pXSegRef->targetDocUuid() : boost::uuids::uuid{};
}

std::wstring PassiveRefBase::getTargetDocUrn() const {
  settleResolvedDescription();
  if (const Document* const document = documentOf(m_pSegment)) return document->url();
  return m_pXSegRef ? m_pXSegRef->targetDocUrn() : std::wstring();
}

// Only a description knows its link, so a plain reference gives an empty name, also one that was
// pending before it settled.
std::wstring PassiveRefBase::getTargetDocLinkName() const {
  const std::shared_ptr<LinkInfo> link = m_pXSegRef ? m_pXSegRef->linkInfo() : nullptr;
  return link ? link->name() : std::wstring();
}

unsigned int PassiveRefBase::getTargetSegmentId() const {
  settleResolvedDescription();
  if (SegmentImpl::isLiveSegment(m_pSegment)) return m_pSegment->id();
  return m_pXSegRef ? m_pXSegRef->targetSegmentId() : 0;
}

std::string PassiveRefBase::getMetaIdStr() const {
  if (const Entity* const target = getTarget()) return target->metaType()->identifier()->name();
  return m_pXSegRef ? m_pXSegRef->metaTypeId() : std::string();
}

// ---- comparisons ----

bool PassiveRefBase::operator==(const PassiveRefBase& other) const {
  settleResolvedDescription();
  other.settleResolvedDescription();
  // Within one segment the ids decide without a lookup, so two references to the same deleted
  // entity are still equal.
  if (m_pSegment && m_pSegment == other.m_pSegment) return m_entityId == other.m_entityId;
  if (m_pXSegRef) return other.m_pXSegRef && *m_pXSegRef == *other.m_pXSegRef;
  // Reached when this side is not pending. Two null references are equal whatever ids they hold; a
  // plain one never equals a pending one.
  return !other.m_pXSegRef && m_pSegment == other.m_pSegment;
}

bool PassiveRefBase::operator==(const Entity* entity) const {
  // isNull() looks the target up, so a plain reference whose entity is deleted equals a null
  // pointer.
  if (!entity) return isNull();
  settleResolvedDescription();
  if (!m_pSegment) return m_pXSegRef && *m_pXSegRef == entity;
  return entity->segment() == m_pSegment && entity->id() == m_entityId;
}

bool PassiveRefBase::isSimilar(const PassiveRefBase& other) const {
  if (*this == other) return true;
  if (m_entityId != other.m_entityId || getTargetSegmentId() != other.getTargetSegmentId() ||
      getTargetAssetGuid() != other.getTargetAssetGuid())
    return false;
  // The documents are compared by URN, or by UUID if this side has no URN. The cheaper ids were
  // compared above.
  const std::wstring urn = getTargetDocUrn();
  return urn.empty() ? getTargetDocUuid() == other.getTargetDocUuid() : urn == other.getTargetDocUrn();
}

// Needs a segment or a description, as does assetForOrder(); _order() sorts out null references
// before it calls them. The segment may have closed, so its id comes from SegmentImpl rather than
// from the segment itself.
unsigned int PassiveRefBase::segmentIdForOrder() const {
  return m_pSegment ? SegmentImpl::idForOrder(m_pSegment) : m_pXSegRef->targetSegmentId();
}

boost::uuids::uuid PassiveRefBase::assetForOrder() const {
  return m_pSegment ? SegmentImpl::assetForOrder(m_pSegment) : fromString(m_pXSegRef->targetAssetGuid());
}

// Orders references by the data that is known before their targets are loaded. So a set of references keeps its order
// when their targets are loaded.
int PassiveRefBase::_order(const PassiveRefBase& lhs, const PassiveRefBase& rhs) {
  lhs.settleResolvedDescription();
  rhs.settleResolvedDescription();
  if (lhs.m_pSegment && lhs.m_pSegment == rhs.m_pSegment) return compareForOrder(lhs.m_entityId, rhs.m_entityId);
  const bool isLeftNamed = lhs.m_pSegment || lhs.m_pXSegRef, isRightNamed = rhs.m_pSegment || rhs.m_pXSegRef;
  if (!isLeftNamed || !isRightNamed) return compareForOrder(isLeftNamed, isRightNamed);
  // Segment id goes first, then entity id, then asset. So segment 3 with entity 9 comes before
  // segment 4 with entity 1. A plain and a pending reference both know these three values, which
  // keeps the place stable when one settles.
  if (const int order = compareForOrder(lhs.segmentIdForOrder(), rhs.segmentIdForOrder())) return order;
  if (const int order = compareForOrder(lhs.m_entityId, rhs.m_entityId)) return order;
  if (const int order = compareForOrder(lhs.assetForOrder(), rhs.assetForOrder())) return order;
  if (lhs.m_pXSegRef && rhs.m_pXSegRef) return XSegEntityRef::_order(*lhs.m_pXSegRef, *rhs.m_pXSegRef);
  return compareForOrder(lhs.m_pSegment, rhs.m_pSegment);  // two versions of a document can hold the same entity
}
}
