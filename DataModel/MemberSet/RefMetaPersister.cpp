// The place of a target in binary streams:
//   place = [isCrossAsset: ([file, V>=5: key u64] | segmentId u32, assetGuid wstr),
//                          sameDocument bool,
//                          [not sameDocument: [V>3: metaName str], [undo or V<5: linkName wstr], docInfo]]
//           [not isCrossAsset: otherSegment bool, [otherSegment: segmentId u32]]
//   docInfo = [A>9: bool, [true: guid wstr, urn wstr]], [A==9 and no link: guid wstr, urn wstr]
// V is the version of the segment's meta stream, A that of the asset's manifest. Undo streams have the current
// versions. In new files docInfo is always false. There the key leads to the table of cross-segment references, which
// knows the document.
#include "DataModel/MemberSet/RefMetaPersister.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/DocumentReferences.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/AppLog.h"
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

std::string metaTypeName(const Segment& segment, uint64 entityId) {
  const MetaType* const type = segment.impl()->metaTypeOf(entityId);
  return type ? type->identifier()->name() : std::string();
}

std::wstring linkName(const RefPlace& place) { return place.link ? place.link->name() : std::wstring(); }

LinkMgrImpl& linksOf(const VisitorContext& context) { return *LinkMgr::get(context.segment()->document())->impl(); }

class UndoRedoRefMetaPersister final : public RefMetaPersister {
public:
  bool validateEntity(const Segment&, uint64, const VisitorContext&) const override { return true; }
  void validateCrossAsset(const Segment&, const VisitorContext&) const override {}

protected:
  std::wstring assetGuidForSave(const Asset& asset) const override { return fromUuid(asset.guid()); }
  void writeXSegRefInfo(RefPlaces::Outgoing& to, IBinaryWriteStream* stream, const VisitorContext&) const override {
    stream->write(to.place.segmentId);
    Qv::write(stream, to.place.assetGuid);
  }
  void writeTargetDocInfo(const RefPlace& place, IBinaryWriteStream* stream,
                          const VisitorContext& context) const override {
    Qv::write(stream, place.link ? linksOf(context).nameInHistory(place.link) : std::wstring());
    stream->write(true);
    Qv::write(stream, fromUuid(place.documentGuid));
    Qv::write(stream, place.documentUrn);
  }
};

class CopyAssetRefMetaPersister final : public RefMetaPersister {
public:
  bool validateEntity(const Segment& target, uint64, const VisitorContext& context) const override {
    const Asset *const source = context.segment()->asset(), *const asset = target.asset();
    const SaveContext* const saveContext = source->impl()->saveContext();
    // An undo can't bring the target back for the copy.
    const bool isGone = asset && (asset->undone() || asset->isMarkedForDelete());
    return !saveContext || !(isGone || saveContext->dropXAssetRefsOutsideSave()) ||
           saveContext->bothAssetsSaved(source, asset);
  }
  // The asset may be copied into the document that had the target. But that document may have lost the target since.
  bool validateEntity(const XSegEntityRef& pending, const VisitorContext& context) const override {
    const SaveContext* const saveContext = context.segment()->asset()->impl()->saveContext();
    if (!saveContext || !pending.isInterDocument()) return true;
    const std::shared_ptr<LinkInfo> link = pending.linkInfo();
    return !saveContext->dropXAssetRefsOutsideSave() &&
           !(link && saveContext->isCopyingAssetToDocument() &&
             LinkUtility::isSameFile(LinkMgrImpl::originalOf(*link), saveContext->path()));
  }
};

// Whether the references of the asset, or of its document, lead to the other asset or its document.
bool isBelow(const Asset* asset, const Asset* other) {
  const AssetDependencyMgr& dependencies = AssetDependencyMgr::get();
  return dependencies.isAssetReferenced(asset, other) ||
         dependencies.isDocReferenced(asset->document(), other->document());
}

// Several documents may have the same identity: an original and its copies, even copies made by hand. This returns the
// document to which the references of the source's asset lead. If there is none, the references of the source's
// document decide. Null when they lead to none of these documents.
const Document* findReferenced(const std::vector<Document*>& namesakes, const RefPlace& place, const Segment& own) {
  std::vector<const Document*> referenced;
  for (Document* const document : namesakes)
    if (AssetDependencyMgr::get().isInConeOfReference(own.document(), document)) referenced.push_back(document);
  if (referenced.size() > 1)
    for (const Document* const document : referenced)
      if (const Asset* const target = findAssetByGuid(document, fromString(place.assetGuid));
          target && AssetDependencyMgr::get().isAssetReferenced(own.asset(), target))
        return document;
  return referenced.empty() ? nullptr : referenced.front();
}

// The document to which a stored place belongs. If the target of a link is missing, only a document with the version in
// the link is accepted, and no other document with the same identity.
const Document* findDocument(const RefPlace& place, const VisitorContext& context) {
  if (const Document* const linked = place.link ? place.link->toDocument() : nullptr) return linked;
  const bool isOfSession = context.isUndoRedoOrAbort() || context.isCloning();
  if (place.link && !isOfSession && place.link->linkType() != LinkMgmtType::ELinkType::eAuxiliary) {
    const Document* const version = Utility::findChildDoc(context.segment()->document(), place.link->versionUrn());
    if (version) place.link->pointAt(version);
    return version;
  }
  std::vector<Document*> namesakes = DocumentMgr::get()->documents(place.documentGuid);
  std::erase_if(namesakes, [&](const Document* document) { return document->url() != place.documentUrn; });
  if (const Document* const referenced = findReferenced(namesakes, place, *context.segment())) return referenced;
  if (isOfSession) return place.link || namesakes.empty() ? nullptr : namesakes.front();
  const boost::uuids::uuid asset = fromString(place.assetGuid);
  if (place.documentGuid.is_nil() || asset.is_nil()) return nullptr;
  return Utility::findChildDoc(context.segment()->asset(), place.documentGuid, place.documentUrn, asset);
}

// In older files, links are named after their documents, and may not know their targets.
std::shared_ptr<LinkInfo> findLinkByOldName(const LinkMgr& links, const Segment& own, const Segment& target) {
  for (const std::wstring& name : {LinkMgrImpl::getOldLinkName(target.document(), /*useVersion*/ false),
                                   LinkMgrImpl::getOldLinkName(&own, &target, /*useVersion*/ true)})
    if (const std::shared_ptr<LinkInfo> link = links.linkInfo(name); link && !link->toDocument()) {
      link->pointAt(target.document());
      return link;
    }
  return nullptr;
}

// The link of the asset's own reference to the target. That link counts even when it was led to another file since,
// although other links may lead to the target by now.
std::shared_ptr<LinkInfo> linkOfReference(const LinkMgr& links, const Segment& own, const Asset* target) {
  const XAssetRef* const ref = own.asset()->xAssetRef(target);
  const std::shared_ptr<LinkInfo> link = ref ? ref->link() : nullptr;
  if (!link || !links.saveContext()) return link;
  const std::shared_ptr<LinkInfo> copy = links.linkInfo(links.impl()->nameOfCopy(*link));
  return copy && copy->resolvedToPath() == link->resolvedToPath() ? copy : nullptr;
}

// The link to the target's document. If no link leads there yet, one is made: an indirect link for a file, a transient
// one for an undo stream.
std::shared_ptr<LinkInfo> linkToTarget(const Segment& target, const VisitorContext& context) {
  const Segment& own = *context.segment();
  Document* const source = own.document();
  const Document* const document = target.document();
  if (context.isUndoRedoOrAbort() || context.isCloning()) {
    if (source == document) return nullptr;
    LinkMgrImpl* const links = LinkMgr::get(source)->impl();
    if (context.isCloning() || source->isClosing() || document->isClosing()) return links->linkInfo(document);
    return links->findOrCreateAuxiliaryLink(source, document, /*persistent*/ false);
  }
  if (isSameDocumentForSave(&own, &target)) return nullptr;
  const LinkMgr* const links = LinkMgrImpl::get(&own);
  if (std::shared_ptr<LinkInfo> link = linkOfReference(*links, own, target.asset())) return link;
  if (std::shared_ptr<LinkInfo> link = links->linkInfo(document)) return link;
  if (const SaveContext* const saveContext = links->saveContext()) {
    if (saveContext->dropXAssetRefsOutsideSave()) return nullptr;
    if (const std::shared_ptr<LinkInfo> link = LinkMgr::get(source)->linkInfo(document))
      return links->impl()->copyLink(*link, /*addUse*/ false);
  }
  if (std::shared_ptr<LinkInfo> link = findLinkByOldName(*links, own, target)) return link;
  if (source == document || source->isClosing() || document->isClosing()) return nullptr;
  if (!isBelow(own.asset(), target.asset()) && !LinkMgr::get(source)->impl()->lacksParts()) return nullptr;
  return links->impl()->findOrCreateAuxiliaryLink(source, document, /*persistent*/ true);
}

// The first entity id that a reference must not name, since the target's file won't have the entity. If the target's
// asset is being written, too, its file will have all present entities. Otherwise it only has the entities of the last
// save.
uint64 firstLostId(const Asset* source, const Segment& target) {
  Asset* const targetAsset = target.asset();
  const SaveContext* const saveContext = source->impl()->saveContext();
  const bool isWrittenToo =
      (saveContext && saveContext->bothAssetsSaved(source, targetAsset)) ||
      (targetAsset->document()->documentSaving() &&
       (targetAsset->isDirty(/*askAdapter*/ false) || targetAsset->isSmudge() || !targetAsset->isOnDisk()));
  if (isWrittenToo) return target.getHighestId();
  // The backups of referenced documents are recovered together with this one.
  const bool isBackup = saveContext && saveContext->isAutoSaving();
  return std::max(target.impl()->persistedHighestId(), isBackup ? target.impl()->backedUpHighestId() : 0);
}
}

const RefMetaPersister& RefMetaPersister::of(const VisitorContext& context) {
  static const RefMetaPersister file;
  static const UndoRedoRefMetaPersister undoRedo;
  static const CopyAssetRefMetaPersister copyAsset;
  if (context.isUndoRedoOrAbort()) return undoRedo;
  return context.isCopyingAsset() ? static_cast<const RefMetaPersister&>(copyAsset) : file;
}

// Also finds an asset that is deleted or undone, since it may come back.
Asset* findAssetByGuid(const Document* document, const boost::uuids::uuid& guid) {
  if (Asset* const asset = document->findInAllAsset(guid)) return asset;
  const std::set<Asset*>& detached = document->impl()->detachedAssets();
  const auto found = std::ranges::find(detached, guid, &Asset::guid);
  return found == detached.end() ? nullptr : *found;
}

bool isSameDocumentForSave(const Segment* source, const Segment* target) {
  const SaveContext* const saveContext = source->asset()->impl()->saveContext();
  return saveContext ? saveContext->bothAssetsSaved(source->asset(), target->asset())
                     : source->document() == target->document();
}

// ---- writing ----

// Whether the target's document is held open only for a possible undo. That undo will also bring back the reference to
// the document.
static bool isHeldForUndo(const Document* document, const Document* target) {
  return std::ranges::any_of(document->impl()->use().heldDocuments(), [&](const Document* held) {
    return held == target || AssetDependencyMgr::get().isDocReferenced(held, target);
  });
}

// What is known about references to the target's segment. For undo streams this is found out anew each time, since
// assets and documents may come and go during the life of their visitors.
RefPlaces::Outgoing& RefMetaPersister::outgoing(const Segment& target, const VisitorContext& context) const {
  auto& known = context.refPlaces().outgoing;
  if (context.isUndoRedoOrAbort()) known.clear();
  const auto [found, isNew] = known.try_emplace(&target);
  RefPlaces::Outgoing& to = found->second;
  if (!isNew) return to;
  const Segment& own = *context.segment();
  to.place = placeOf(target, ~0ull, context);
  to.isSameDocument = isSameDocumentForSave(&own, &target);
  if (context.isUndoRedoOrAbort()) return to;
  to.firstLostId = firstLostId(own.asset(), target);
  if (to.isSameDocument || own.document() == target.document() || to.place.link ||
      AssetDependencyMgr::get().isInConeOfReference(own.document(), target.document()))
    return to;
  if (!isHeldForUndo(own.document(), target.document()))  // a later open couldn't find the target's document
    QV_CHECK(Test::TestMgr::testing(), "Qv::Test::TestMgr::testing()");
  to.firstLostId = 0;
  return to;
}

bool RefMetaPersister::validateEntity(const Segment& target, uint64 id, const VisitorContext& context) const {
  if (!target.asset() || target.asset() == context.segment()->asset()) return true;
  if (id < outgoing(target, context).firstLostId) return true;
  QV_CHECK(id < target.getHighestId());
  return false;
}

bool RefMetaPersister::validateEntity(const XSegEntityRef&, const VisitorContext&) const { return true; }

void RefMetaPersister::validateCrossAsset(const Segment& target, const VisitorContext& context) const {
  const Asset* const source = context.segment()->asset();
  const Asset* const targetAsset = target.asset();
  bool& isDeclared = outgoing(target, context).isDeclared;
  isDeclared = isDeclared || source->isAssetRefd(targetAsset, /*directOnly*/ true);
  if (isDeclared) return;
  QV_CHECK(context.isAutoSaving(), "m_visitorContext .isAutoSaving()");
  report(undeclaredText(*source, *targetAsset), ErrorCodeDefMgr::CROSS_ASSET_REFERENCE_ERROR);
}

std::wstring RefMetaPersister::undeclaredText(const Asset& source, const Asset& target) {
  return formatText(StringTable::getLocalizedString("QvDataModel", "CrossAssetPersistenceError",
                                                    "The source asset %1% in document %2% has not referenced the "
                                                    "target asset %3% in document %4%!"),
                    source.name(), source.document()->displayName(), target.name(), target.document()->displayName());
}

std::wstring RefMetaPersister::assetGuidForSave(const Asset& asset) const {
  return fromUuid(SaveContext::guidForSave(&asset));
}

void RefMetaPersister::writePlace(const Segment& target, uint64 id, IBinaryWriteStream* stream,
                                  const VisitorContext& context) const {
  if (target.asset() == context.segment()->asset()) {
    stream->write(false);
    stream->write(true);
    stream->write(target.id());
    return;
  }
  RefPlaces::Outgoing& to = outgoing(target, context);
  write(to, to.isSameDocument ? std::string() : metaTypeName(target, id), stream, context);
}

void RefMetaPersister::writePlace(const XSegEntityRef& pending, IBinaryWriteStream* stream,
                                  const VisitorContext& context) const {
  const Document& own = *context.segment()->document();
  RefPlaces::Outgoing to{.place = placeOf(pending), .key = {}};
  if (to.place.link && context.segment()->asset()->impl()->saveContext()) {
    LinkMgrImpl& links = *LinkMgrImpl::get(context.segment())->impl();
    if (std::shared_ptr<LinkInfo> copy = links.linkInfo(links.nameOfCopy(*to.place.link))) to.place.link = copy;
  }
  to.isSameDocument = !to.place.link && to.place.documentGuid == own.identifier() && to.place.documentUrn == own.url();
  write(to, to.place.metaTypeName, stream, context);
}

RefPlace RefMetaPersister::placeOf(const Segment& target, uint64 id, const VisitorContext& context) const {
  return {.segment = nullptr,
          .link = linkToTarget(target, context),
          .documentGuid = target.document()->identifier(),
          .documentUrn = target.document()->url(),
          .assetGuid = assetGuidForSave(*target.asset()),
          .segmentId = target.id(),
          .metaTypeName = Qv::metaTypeName(target, id)};
}

RefPlace RefMetaPersister::placeOf(const XSegEntityRef& pending) {
  return {.segment = nullptr,
          .link = pending.linkInfo(),
          .documentGuid = pending.targetDocUuid(),
          .documentUrn = pending.targetDocUrn(),
          .assetGuid = pending.targetAssetGuid(),
          .segmentId = pending.targetSegmentId(),
          .metaTypeName = pending.metaTypeId()};
}

void RefMetaPersister::write(RefPlaces::Outgoing& to, const std::string& metaTypeName, IBinaryWriteStream* stream,
                             const VisitorContext& context) const {
  stream->write(true);
  writeXSegRefInfo(to, stream, context);
  stream->write(to.isSameDocument);
  if (to.isSameDocument) return;
  Qv::write(stream, metaTypeName);
  writeTargetDocInfo(to.place, stream, context);
}

void RefMetaPersister::writeXSegRefInfo(RefPlaces::Outgoing& to, IBinaryWriteStream* stream,
                                        const VisitorContext& context) const {
  const RefPlace& place = to.place;
  if (!to.key)
    to.key = context.segment()->impl()->xSegRefTable().findOrAdd(linkName(place), fromUuid(place.documentGuid),
                                                                 place.documentUrn, place.assetGuid, place.segmentId);
  stream->write(*to.key);
}

void RefMetaPersister::writeTargetDocInfo(const RefPlace&, IBinaryWriteStream* stream, const VisitorContext&) const {
  stream->write(false);
}

// ---- reading ----

namespace {
RefPlace readOtherSegment(const IBinaryReadStream* stream, const Segment& own) {
  RefPlace place;
  stream->read(place.segmentId);
  place.segment = own.asset() ? own.asset()->segmentWithId(place.segmentId) : nullptr;
  if (place.segment) return place;
  const std::wstring message =
      StringTable::getLocalizedString("QvDataModel", "ReferenceError1", "Failed to load, Target segment is NULL! ");
  QV_ALERT(message);
  report(message, ErrorCodeDefMgr::NULL_TARGET_SEGMENT);
}

// The place that belongs to a key. Each key is looked up only once in a walk.
const RefPlace& findPlace(uint64 key, bool isSameDocument, const VisitorContext& context) {
  const auto [found, isNew] = context.refPlaces().incoming.try_emplace({key, isSameDocument});
  RefPlace& place = found->second;
  if (!isNew) return place;
  std::wstring linkName, documentGuid;
  const Segment& own = *context.segment();
  const XSegRefTable& table = own.impl()->xSegRefTable();
  const bool isKnown = table.item(key, linkName, documentGuid, place.documentUrn, place.assetGuid, place.segmentId);
  if (!QV_CHECK(isKnown)) return place;
  place.link = table.findLink(linkName);
  place.documentGuid = fromString(documentGuid);
  RefMetaPersister::findSegment(place, isSameDocument, context);
  return place;
}

void readDocument(RefPlace& place, const IBinaryReadStream* stream, const VisitorContext& context) {
  const bool isUndo = context.isUndoRedoOrAbort();
  const unsigned int assetVersion = context.segment()->asset()->impl()->persistedVersion();
  std::wstring linkName = Qv::linkName(place), documentGuid;
  if (isUndo || context.segment()->impl()->persistedVersion() < 5) {
    read(stream, linkName);
    place.link = isUndo ? linksOf(context).linkInHistory(linkName)
                        : context.segment()->impl()->xSegRefTable().findLink(linkName);
  }
  bool hasIdentity = assetVersion == 9 && linkName.empty();
  if (isUndo || assetVersion > 9) stream->read(hasIdentity);
  if (!hasIdentity) return;
  read(stream, documentGuid);
  read(stream, place.documentUrn);
  place.documentGuid = fromString(documentGuid);
}
}

RefPlace RefMetaPersister::readPlace(bool isCrossAsset, const IBinaryReadStream* stream,
                                     const VisitorContext& context) const {
  const Segment& own = *context.segment();
  if (!isCrossAsset) return readOtherSegment(stream, own);
  const bool isUndo = context.isUndoRedoOrAbort();
  const unsigned int version = own.impl()->persistedVersion();
  RefPlace place;
  uint64 key = 0;
  bool isSameDocument = false;
  const bool hasKey = !isUndo && version >= 5;
  if (hasKey) {
    stream->read(key);
  } else {
    stream->read(place.segmentId);
    read(stream, place.assetGuid);
  }
  stream->read(isSameDocument);
  std::string metaTypeName;
  if (!isSameDocument && (isUndo || version > 3)) read(stream, metaTypeName);
  if (hasKey) place = findPlace(key, isSameDocument, context);
  if (!isSameDocument) readDocument(place, stream, context);
  if (!hasKey) findSegment(place, isSameDocument, context);
  place.metaTypeName = metaTypeName;
  return place;
}

// The target's file may have been replaced by one in which another entity has this id. If the stored class is unknown
// here, it can't be compared. An entity of an unknown class is loaded as one of its base classes, so base classes are
// accepted.
const MetaType* RefMetaPersister::otherClassOfTarget(const RefPlace& place, uint64 id, const VisitorContext& context) {
  if (place.metaTypeName.empty() || context.isUndoRedoOrAbort() || !place.segment || !place.segment->isBulkLoaded())
    return nullptr;
  const MetaType* const present = place.segment->impl()->metaTypeOf(id);
  const MetaType* const stored = MetaTypeMgr::get()->metaType(UniqueString::find(place.metaTypeName, false));
  const bool fits =
      !present || !stored || MetaType::isBaseOrSame(stored, present) || MetaType::isBaseOrSame(present, stored);
  return fits ? nullptr : present;
}

bool RefMetaPersister::validateMetaType(const RefPlace& place, uint64 id, bool strong, const VisitorContext& context) {
  const MetaType* const present = otherClassOfTarget(place, id, context);
  if (!present) return true;
  QV_ALERT("bTargetEntityNull");
  if (!strong) return false;
  const Segment& own = *context.segment();
  const std::string found = present->identifier()->name();
  AppLogMgr::appLog(
      AppLogMgr::eState,
      place.segment->asset() == own.asset()
          ? formatText(L"Couldn't match referenced entity from source segment %1% to target segment %2%, in document "
                       L"%3%. Expected Meta Type: %4%, found: %5%",
                       own.userName(), place.segment->userName(), own.document()->displayName(), place.metaTypeName,
                       found)
          : formatText(L"Couldn't match referenced entity from source [%1%, %2%] to target [%3%, %4%]. Expected "
                       L"Meta Type: %5%, found: %6%",
                       own.userName(), own.document()->displayName(), place.segment->userName(),
                       place.segment->document()->displayName(), place.metaTypeName, found));
  Utility::trackErrorCodes(L"RefMetaType", L"ErrorCode", {}, ErrorCodeDefMgr::ENTITY_REF_MISMATCH);
  return false;
}

// Whether the asset was deleted or undone in its own document. For assets that reference it already, it still exists.
static bool isGone(const Asset& asset, const VisitorContext& context) {
  if (asset.impl()->belongsToDocument() || context.isUndoRedoOrAbort() || context.isCloning()) return false;
  const Asset* const own = context.segment()->asset();
  return own->document() != asset.document() && !own->xAssetRef(&asset);
}

void RefMetaPersister::findSegment(RefPlace& place, bool isOwnDocument, const VisitorContext& context) {
  const Document* const document = isOwnDocument ? context.segment()->document() : findDocument(place, context);
  const boost::uuids::uuid guid = fromString(place.assetGuid);
  Asset* asset = document ? findAssetByGuid(document, guid) : nullptr;
  const bool hasOwnLink = place.link && place.link->isPersistent();
  const XAssetRef* const ref = hasOwnLink ? context.segment()->asset()->xAssetRef(guid, place.link->name()) : nullptr;
  // The link may have been led to another file since. The asset's own reference knows the right target.
  if (ref && ref->target()) asset = ref->target();
  if (!asset || isGone(*asset, context)) {
    // The asset was deleted. A copy of the file may still have it, but must not be used.
    if (isOwnDocument) place = {};
    return;
  }
  // The asset's own reference may be missing, or have no target yet: an undo restores the entity first and that
  // reference later. So the entity's reference stays pending. Its first use finds both, unless that would close a
  // cycle.
  if (hasOwnLink && !(ref && ref->target()) && (ref || context.isUndoRedoOrAbort())) return;
  place.segment = asset->segmentWithId(place.segmentId);
  if (!QV_CHECK(place.segment)) place = {};
}
}
