//   place = [isCrossAsset: ([file, V>=5: key u64] | segmentId u32, assetGuid wstr),
//                          sameDocument bool,
//                          [not sameDocument: [V>3: metaName str], [undo or V<5: linkName wstr], docInfo]]
//           [not isCrossAsset: otherSegment bool, [otherSegment: segmentId u32]]
//   docInfo = [A>9: bool, [true: guid wstr, urn wstr]], [A==9 and no link: guid wstr, urn wstr]
// V is the version of the segment's meta stream, A that of the asset's manifest; undo streams have the current ones. In
// files that are written now docInfo is false: the table of cross-segment references, which the key belongs to, knows
// the document.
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
    const bool isGone = asset && (asset->undone() || asset->isMarkedForDelete());  // no undo reaches the copy
    return !saveContext || !(isGone || saveContext->dropXAssetRefsOutsideSave()) ||
           saveContext->bothAssetsSaved(source, asset);
  }
  // A document into which the asset is copied may have lost the target itself.
  bool validateEntity(const XSegEntityRef& pending, const VisitorContext& context) const override {
    const SaveContext* const saveContext = context.segment()->asset()->impl()->saveContext();
    if (!saveContext || !pending.isInterDocument()) return true;
    const std::shared_ptr<LinkInfo> link = pending.linkInfo();
    return !saveContext->dropXAssetRefsOutsideSave() &&
           !(link && saveContext->isCopyingAssetToDocument() &&
             LinkUtility::isSameFile(LinkMgrImpl::originalOf(*link), saveContext->path()));
  }
};

// Whether the references of the asset's document lead to that of the other one.
bool isBelow(const Asset* asset, const Asset* other) {
  const AssetDependencyMgr& dependencies = AssetDependencyMgr::get();
  return dependencies.isAssetReferenced(asset, other) ||
         dependencies.isDocReferenced(asset->document(), other->document());
}

// An original and its copies share their identity, also those that a user has made by hand. The references of the own
// asset tell which one is meant, then those of its document. Null when neither leads to one.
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

// A link whose document is missing finds only the version that it names, and never another document of the same
// identity.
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

// Older files named their links after the documents, and may not know their targets.
std::shared_ptr<LinkInfo> findLinkByOldName(const LinkMgr& links, const Segment& own, const Segment& target) {
  for (const std::wstring& name : {LinkMgrImpl::getOldLinkName(target.document(), /*useVersion*/ false),
                                   LinkMgrImpl::getOldLinkName(&own, &target, /*useVersion*/ true)})
    if (const std::shared_ptr<LinkInfo> link = links.linkInfo(name); link && !link->toDocument()) {
      link->pointAt(target.document());
      return link;
    }
  return nullptr;
}

// The link is that of the asset's own reference to the target, even when it was led to another file: other links may
// lead to the target by now.
std::shared_ptr<LinkInfo> linkOfReference(const LinkMgr& links, const Segment& own, const Asset* target) {
  const XAssetRef* const ref = own.asset()->xAssetRef(target);
  const std::shared_ptr<LinkInfo> link = ref ? ref->link() : nullptr;
  if (!link || !links.saveContext()) return link;
  const std::shared_ptr<LinkInfo> copy = links.linkInfo(links.impl()->nameOfCopy(*link));
  return copy && copy->resolvedToPath() == link->resolvedToPath() ? copy : nullptr;
}

// Files reach a document further down through an indirect link, undo streams any document through a transient one.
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

// When the target's asset is written too, references may name all entities that it has now, else only those that its
// file has.
uint64 firstLostId(const Asset* source, const Segment& target) {
  Asset* const targetAsset = target.asset();
  const SaveContext* const saveContext = source->impl()->saveContext();
  const bool isWrittenToo =
      (saveContext && saveContext->bothAssetsSaved(source, targetAsset)) ||
      (targetAsset->document()->documentSaving() &&
       (targetAsset->isDirty(/*askAdapter*/ false) || targetAsset->isSmudge() || !targetAsset->isOnDisk()));
  if (isWrittenToo) return target.getHighestId();
  // A backup is recovered together with the last backups of the documents that it references.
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

// What is deleted or undone may come back, and the references to it with it.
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

// Whether only an undo needs the target's document. The undo then also brings back the reference by which that document
// is found.
static bool isHeldForUndo(const Document* document, const Document* target) {
  return std::ranges::any_of(document->impl()->use().heldDocuments(), [&](const Document* held) {
    return held == target || AssetDependencyMgr::get().isDocReferenced(held, target);
  });
}

// The visitors of undo streams live on while assets and documents come and go, so they remember nothing here.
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
  if (!isHeldForUndo(own.document(), target.document()))
    QV_CHECK(Test::TestMgr::testing());  // nobody would find the target's document again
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

// The place of a key is looked for once in a walk.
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

// The other file may have been replaced by one that gives the id to something else. A class that is unknown here tells
// nothing, and an entity whose own class is unknown stands in as one of its bases.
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

// What another document has deleted or undone stays only for those who reference it already.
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
  if (ref && ref->target()) asset = ref->target();  // The link may have been led to another file since.
  if (!asset || isGone(*asset, context)) {
    if (isOwnDocument) place = {};  // it was deleted, and a copy of the file may still have it
    return;
  }
  // An undo brings back the asset's own reference to the target only after the entity, and that reference may lack its
  // target. So this one stays pending: the first look at it finds both, unless that would close a cycle.
  if (hasOwnLink && !(ref && ref->target()) && (ref || context.isUndoRedoOrAbort())) return;
  place.segment = asset->segmentWithId(place.segmentId);
  if (!QV_CHECK(place.segment)) place = {};
}
}
