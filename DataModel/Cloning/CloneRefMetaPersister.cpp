/*
 * Turns each reference of a copied entity into a number and an id at the copy, and turns these
 * back into a target at each paste. The numbers count rows of a table in one stream's persister,
 * so the object that wrote the records must also read them. Reading tries the clone first, then
 * looks for the original, and then decides whether the clone may refer to it. Replacements are
 * settled while writing, so a later change to them doesn't alter an existing copy.
 */
#include "DataModel/Cloning/CloneRefMetaPersister.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Cloning/CloningStream.h"
#include "DataModel/Document/Document.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"

namespace Qv {
namespace {
CloningStream& streamOf(const VisitorContext& context) { return *static_cast<CloningStream*>(context.tempStream()); }

// Null means that the source segment has been closed since the copy, so callers must test the
// result.
const Segment* sourceOf(const VisitorContext& context) {
  const Segment* const source = streamOf(context).sourceSegment();
  return SegmentImpl::isLiveSegment(source) ? source : nullptr;
}

RefPlace describe(const Segment& segment) {
  RefPlace place;
  if (!segment.document()) return place;
  place.documentGuid = segment.document()->identifier();
  place.documentUrn = segment.document()->url();
  place.assetGuid = fromUuid(segment.asset()->guid());
  place.segmentId = segment.id();
  return place;
}
}

CloneRefMetaPersister& CloneRefMetaPersister::of(const VisitorContext& context) {
  return streamOf(context).refPersister();
}

// ---- Writing ----

std::uint32_t CloneRefMetaPersister::placeOf(Segment* segment, bool isReplacement, const VisitorContext& context) {
  // The number comes from the size of m_places, not of m_numbers, because pending references add
  // rows without a key. After one segment and one pending reference, the next new segment gets 3.
  const auto [number, isNew] = m_numbers.try_emplace({segment, isReplacement}, m_places.size() + 1);
  if (isNew)
    m_places.push_back({segment, describe(*segment),
                        isReplacement ? nullptr : streamOf(context).manager().cloningStreamForSourceSegment(segment),
                        isReplacement});
  return number->second;
}

void CloneRefMetaPersister::write(Segment* segment, uint64 id, IBinaryWriteStream* stream,
                                  const VisitorContext& context) {
  StrongRef<Entity> replacement;
  const bool isReplaced = segment && streamOf(context).manager().replacingEntity({segment, id}, replacement);
  // A null replacement writes just the 0, and read() then expects no id after it.
  if (isReplaced) segment = replacement ? replacement->segment() : nullptr;
  stream->write(segment ? placeOf(segment, isReplaced, context) : 0u);
  if (segment) stream->write(isReplaced ? replacement->id() : id);
}

// Each pending reference gets its own row without a segment or stream, so read() can find its
// target only by the description.
void CloneRefMetaPersister::write(const XSegEntityRef& pending, IBinaryWriteStream* stream, const VisitorContext&) {
  m_places.push_back({nullptr, RefMetaPersister::placeOf(pending), nullptr, false});
  stream->write(static_cast<std::uint32_t>(m_places.size()));
  stream->write(pending.targetEntityId());
}

// ---- Reading ----

CloneRefMetaPersister::Target CloneRefMetaPersister::read(bool strong, const IBinaryReadStream* stream,
                                                          const VisitorContext& context) {
  Target target;
  std::uint32_t number = 0;
  stream->read(number);
  if (number == 0) return target;
  stream->read(target.id);
  const Place& place = m_places.at(number - 1);
  if (const Entity* const clone = place.stream ? place.stream->cloneOf(target.id) : nullptr) {
    target.place.segment = clone->segment();
    target.id = clone->id();
    return target;
  }
  target.place = findOriginal(place, target.id, context);
  const Segment* const segment = target.place.segment;
  // Without a segment, the place is either null or a description that can wait. A target in the
  // segment being read needs no further check.
  if (!segment || segment == context.segment()) return target;
  if (!keepsOriginal(place, segment->asset(), strong, context)) return {};
  if (strong) refuseCircle(segment->asset(), context);
  return target;
}

// The place of an original that has no clone. Its document may be closed, or may be open in an older version that lacks
// the original. Then a reference can wait for it, but only in the document from which it was copied, whose links know
// the other document.
RefPlace CloneRefMetaPersister::findOriginal(const Place& place, uint64 id, const VisitorContext& context) {
  RefPlace found;
  if (SegmentImpl::isLiveSegment(place.segment)) {
    found.segment = place.segment;
    return found;
  }
  found = place.description;
  if (!found.isNull()) RefMetaPersister::findSegment(found, /*isOwnDocument*/ false, context);
  if (found.segment && found.segment->impl()->isAwaited(id)) found.segment = nullptr;
  const Segment* const source = sourceOf(context);
  // If the segment was open at the copy but can't be found now, the reference becomes null instead
  // of waiting.
  const bool canWait = !place.segment && source && source->document() == context.segment()->document();
  return found.segment || canWait ? found : RefPlace();
}

bool CloneRefMetaPersister::keepsOriginal(const Place& place, const Asset* asset, bool strong,
                                          const VisitorContext& context) {
  const Asset* const pastedInto = context.segment()->asset();
  if (place.isReplacement || (asset && asset == pastedInto)) return true;
  const Segment* const source = sourceOf(context);
  const bool isInCopiedAsset = source && source->asset() == asset;
  // For a copy from asset A into B, a strong reference to an entity of A without a clone stays
  // only if B itself references A.
  if (strong) return !isInCopiedAsset || (asset && pastedInto && pastedInto->isAssetRefd(asset, /*directOnly*/ true));
  if (!isInCopiedAsset && !place.stream) return true;
  const Member* const member = context.currentMember();
  return context.followPassiveRefs() || (member && member->isSet(Member::eNoFollowOnClone));
}

void CloneRefMetaPersister::refuseCircle(const Asset* asset, const VisitorContext& context) {
  const Asset* const pastedInto = context.segment()->asset();
  // The insert comes before the test below, so an asset that fails stays in the set too. Without
  // startPaste() before the next paste, the same circle would pass.
  if (!asset || !pastedInto || asset == pastedInto || !m_withoutCircle.insert(asset).second) return;
  // If B already references A, a strong reference from A to B would close a circle.
  if (!pastedInto->impl()->isRefdBy(asset)) return;
  const std::wstring text = StringTable::getLocalizedString(
      "QvDataModel", "CloningError",
      "Cloning will introduce circular links between source Asset %1% and target asset %2%!");
  throw Exception(formatText(text, pastedInto->name(), asset->name()), "CloningError");
}
}
