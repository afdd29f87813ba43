//   place = [isCrossAsset: ([file, V>=5: key u64] | segmentId u32, assetGuid wstr),
//                          sameDocument bool,
//                          [not sameDocument: [V>3: metaName str], [undo or V<5: linkName wstr], docInfo]]
//           [not isCrossAsset: otherSegment bool, [otherSegment: segmentId u32]]
//   docInfo = [A>9: bool, [true: guid wstr, urn wstr]], [A==9 and no link: guid wstr, urn wstr]
// V is the version of the segment's meta stream, A that of the asset's manifest; undo streams have the current ones. Files
// are written with false: the table of cross-segment references, which the key belongs to, knows the document.
#include "DataModel/MemberSet/RefMetaPersister.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/SaveContext.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Commands/UnitTest.h"
#include <algorithm>

namespace Qv {
namespace {
[[noreturn]] void report(const std::wstring& message, const char* errorCode) {
  Utility::trackErrorCodes(L"RefMetaType", L"ErrorCode", {}, errorCode);
  throw Exception(message, errorCode);
}

class UndoRedoRefMetaPersister final : public RefMetaPersister {
public:
  bool validateEntity(const Segment&, uint64, const VisitorContext&) const override { return true; }
  void validateCrossAsset(const Segment&, const VisitorContext&) const override {}

protected:
  std::wstring assetGuidForSave(const Asset& asset) const override { return fromUuid(asset.guid()); }
  void writeXSegRefInfo(const RefPlace& place, IBinaryWriteStream* pStream, const VisitorContext&) const override {
    pStream->write(place.segmentId);
    Qv::write(pStream, place.assetGuid);
  }
  void readXSegRefInfo(RefPlace& place, const IBinaryReadStream* pStream, const VisitorContext&) const override {
    pStream->read(place.segmentId);
    read(pStream, place.assetGuid);
  }
  void writeTargetDocInfo(const RefPlace& place, IBinaryWriteStream* pStream) const override {
    Qv::write(pStream, std::wstring());  // no link
    pStream->write(true);
    Qv::write(pStream, fromUuid(place.documentGuid));
    Qv::write(pStream, place.documentUrn);
  }
  void readTargetDocInfo(RefPlace& place, const IBinaryReadStream* pStream, const VisitorContext&) const override {
    std::wstring linkName, documentGuid;
    bool hasDocument = false;
    read(pStream, linkName);
    pStream->read(hasDocument);
    read(pStream, documentGuid);
    place.documentGuid = fromString(documentGuid);
    read(pStream, place.documentUrn);
  }
};

class CopyAssetRefMetaPersister final : public RefMetaPersister {
public:
  bool validateEntity(const Segment& target, uint64, const VisitorContext& context) const override {
    const Asset* const pSource = context.segment()->asset();
    const SaveContext* const pSaveContext = pSource->impl()->saveContext();
    return !pSaveContext || !pSaveContext->dropXAssetRefsOutsideSave() ||
           pSaveContext->bothAssetsSaved(pSource, target.asset());
  }
};

// The open document of that identity; the version is told by the urn.
Document* findDocument(const RefPlace& place) {
  const std::vector<Document*> documents = DocumentMgr::get()->documents(place.documentGuid);
  const auto found = std::find_if(documents.begin(), documents.end(),
                                  [&](const Document* pDocument) { return pDocument->url() == place.documentUrn; });
  return found == documents.end() ? nullptr : *found;
}
}

const RefMetaPersister& RefMetaPersister::of(const VisitorContext& context) {
  static const RefMetaPersister file;
  static const UndoRedoRefMetaPersister undoRedo;
  static const CopyAssetRefMetaPersister copyAsset;
  if (context.isUndoRedoOrAbort()) return undoRedo;
  return context.isCopyingAsset() ? static_cast<const RefMetaPersister&>(copyAsset) : file;
}

Asset* findAssetByGuid(const Document* pDocument, const boost::uuids::uuid& guid) {
  if (Asset* const pAsset = pDocument->findInAllAsset(guid)) return pAsset;
  std::vector<Asset*> assets;
  DocumentMgr::get()->getAssetsInMemory(assets, /*onlyLive*/ true);
  const auto found = std::find_if(assets.begin(), assets.end(), [&](const Asset* pAsset) {
    return pAsset->document() == pDocument && (pAsset->isMarkedForDelete() || pAsset->undone()) && pAsset->guid() == guid;
  });
  return found == assets.end() ? nullptr : *found;
}

// ---- writing ----

// What is written together with the target's asset may refer to all that the asset has now, else to what its file has.
bool RefMetaPersister::validateEntity(const Segment& target, uint64 id, const VisitorContext& context) const {
  const Asset* const pSource = context.segment()->asset();
  Asset* const pTarget = target.asset();
  if (!pTarget || pTarget == pSource) return true;
  const SaveContext* const pSaveContext = pSource->impl()->saveContext();
  const bool isSavedToo = pTarget->document()->documentSaving() &&
                          (pTarget->isDirty(/*askAdapter*/ false) || pTarget->isSmudge() || !pTarget->isOnDisk());
  if (isSavedToo || (pSaveContext && pSaveContext->bothAssetsSaved(pSource, pTarget))) {
    if (!QV_CHECK(id < target.getHighestId())) return false;
  } else if (id >= target.impl()->persistedHighestId()) {
    return false;
  }
  // There are no links into other documents yet, and a reference without one can't be found again.
  return pTarget->document() == pSource->document() || !QV_CHECK(Test::TestMgr::testing());
}

void RefMetaPersister::validateCrossAsset(const Segment& target, const VisitorContext& context) const {
  const Asset* const pSource = context.segment()->asset();
  const Asset* const pTarget = target.asset();
  if (pSource->isAssetRefd(pTarget, /*directOnly*/ true)) return;
  QV_CHECK(context.isAutoSaving());
  report(formatText(StringTable::getLocalizedString("QvDataModel", "CrossAssetPersistenceError",
                                                    "The source asset %1% in document %2% has not referenced the "
                                                    "target asset %3% in document %4%!"),
                    pSource->name(), pSource->document()->displayName(), pTarget->name(),
                    pTarget->document()->displayName()),
         ErrorCodeDefMgr::CROSS_ASSET_REFERENCE_ERROR);
}

std::wstring RefMetaPersister::assetGuidForSave(const Asset& asset) const {
  return fromUuid(SaveContext::guidForSave(&asset));
}

void RefMetaPersister::writePlace(const Segment& target, uint64 id, IBinaryWriteStream* pStream,
                                  const VisitorContext& context) const {
  const Segment& own = *context.segment();
  if (target.asset() == own.asset()) {
    pStream->write(false);
    pStream->write(true);
    pStream->write(target.id());
    return;
  }
  write(placeOf(target, id), target.document() == own.document(), pStream, context);
}

void RefMetaPersister::writePlace(const XSegEntityRef& pending, IBinaryWriteStream* pStream,
                                  const VisitorContext& context) const {
  write(placeOf(pending), /*isSameDocument*/ false, pStream, context);
}

RefPlace RefMetaPersister::placeOf(const Segment& target, uint64 id) const {
  const Entity* const pTarget = target.impl()->_entity(id);
  return {.documentGuid = target.document()->identifier(),
          .documentUrn = target.document()->url(),
          .assetGuid = assetGuidForSave(*target.asset()),
          .segmentId = target.id(),
          .metaTypeName = pTarget ? pTarget->metaType()->identifier()->name() : std::string()};
}

RefPlace RefMetaPersister::placeOf(const XSegEntityRef& pending) {
  return {.documentGuid = pending.targetDocUuid(),
          .documentUrn = pending.targetDocUrn(),
          .assetGuid = pending.targetAssetGuid(),
          .segmentId = pending.targetSegmentId(),
          .metaTypeName = pending.metaTypeId()};
}

void RefMetaPersister::write(const RefPlace& place, bool isSameDocument, IBinaryWriteStream* pStream,
                             const VisitorContext& context) const {
  pStream->write(true);
  writeXSegRefInfo(place, pStream, context);
  pStream->write(isSameDocument);
  if (isSameDocument) return;
  Qv::write(pStream, place.metaTypeName);
  writeTargetDocInfo(place, pStream);
}

void RefMetaPersister::writeXSegRefInfo(const RefPlace& place, IBinaryWriteStream* pStream,
                                        const VisitorContext& context) const {
  pStream->write(context.segment()->impl()->xSegRefTable().findOrAdd(
      {}, fromUuid(place.documentGuid), place.documentUrn, place.assetGuid, place.segmentId));
}

void RefMetaPersister::writeTargetDocInfo(const RefPlace&, IBinaryWriteStream* pStream) const { pStream->write(false); }

// ---- reading ----

RefPlace RefMetaPersister::readPlace(bool isCrossAsset, const IBinaryReadStream* pStream,
                                     const VisitorContext& context) const {
  const Segment& own = *context.segment();
  RefPlace place;
  if (!isCrossAsset) {
    pStream->read(place.segmentId);
    place.pSegment = own.asset() ? own.asset()->segmentWithId(place.segmentId) : nullptr;
    if (place.pSegment) return place;
    const std::wstring message = StringTable::getLocalizedString("QvDataModel", "ReferenceError1",
                                                                 "Failed to load, Target segment is NULL! ");
    bugAlertInternal(message, __PRETTY_FUNCTION__, __FILE__, __LINE__);
    report(message, ErrorCodeDefMgr::NULL_TARGET_SEGMENT);
  }
  bool isSameDocument = false;
  readXSegRefInfo(place, pStream, context);
  pStream->read(isSameDocument);
  if (!isSameDocument) {
    if (context.isUndoRedoOrAbort() || own.impl()->persistedVersion() > 3) read(pStream, place.metaTypeName);
    readTargetDocInfo(place, pStream, context);
  }
  findSegment(place, isSameDocument ? own.document() : nullptr);
  return place;
}

void RefMetaPersister::findSegment(RefPlace& place, const Document* pOwnDocument) {
  const Document* const pDocument = pOwnDocument ? pOwnDocument : findDocument(place);
  const Asset* const pAsset = pDocument ? findAssetByGuid(pDocument, fromString(place.assetGuid)) : nullptr;
  if (!pAsset) return;
  place.pSegment = pAsset->segmentWithId(place.segmentId);
  if (!QV_CHECK(place.pSegment)) place.documentGuid = {};
}

void RefMetaPersister::readXSegRefInfo(RefPlace& place, const IBinaryReadStream* pStream,
                                       const VisitorContext& context) const {
  SegmentImpl& segment = *context.segment()->impl();
  if (segment.persistedVersion() < 5) {
    pStream->read(place.segmentId);
    read(pStream, place.assetGuid);
    return;
  }
  uint64 key = 0;
  std::wstring linkName, documentGuid;
  pStream->read(key);
  const bool isKnown = segment.xSegRefTable().item(key, linkName, documentGuid, place.documentUrn, place.assetGuid,
                                                   place.segmentId);
  QV_CHECK(isKnown);
  place.documentGuid = fromString(documentGuid);
}

void RefMetaPersister::readTargetDocInfo(RefPlace& place, const IBinaryReadStream* pStream,
                                         const VisitorContext& context) const {
  const unsigned int assetVersion = context.segment()->asset()->impl()->persistedVersion();
  std::wstring linkName, documentGuid;
  if (context.segment()->impl()->persistedVersion() < 5) read(pStream, linkName);
  bool hasDocument = assetVersion == 9 && linkName.empty();
  if (assetVersion > 9) pStream->read(hasDocument);
  if (!hasDocument) return;
  read(pStream, documentGuid);
  read(pStream, place.documentUrn);
  place.documentGuid = fromString(documentGuid);
}
}
