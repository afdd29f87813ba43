/*
 * Describes a reference to an entity in another segment, and replaces the description by a pointer
 * once the target is in memory. The description is a segment for the same document, and a link or
 * a uuid with a urn for another one. findSegment() searches open documents, while loadTarget()
 * also opens files and then calls resolve(). Resolving clears the description through reset(), so
 * whatever needs the link must run before it. Comparisons use the pointers of loaded targets and
 * the descriptions of others, so both sides should be in the same state.
 */
#include "DataModel/Refs/XSegEntityRef.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/TentativeOpen.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkResolverMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Offline/OfflineFileCache.h"
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Utility/DocumentReferences.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/Json.h"

namespace Qv {
namespace {
constexpr const char* stringTable = "QvDataModel";
constexpr uint64 nullId = PassiveRefBase::nullId;

// Adds one error that names the file and the document that refers to it.
void showErrorToUser(const std::wstring& path, const Document* referencing, const std::wstring& message,
                     Status& status) {
  const std::wstring file = LinkUtility::fileName(path);
  const std::wstring document = referencing ? Strings::sanitizeName(referencing->displayName()) : std::wstring();
  const std::wstring pattern =
      StringTable::getLocalizedString(stringTable, "DelayLoadResolutionError",
                                      "Could not resolve the referenced document: %1%. Referencing document: %2%.");
  // The message is appended after the formatting, so a percent sign in it is not taken for a
  // placeholder.
  std::wstring text = formatText(pattern, file, document) + L"\n" + message;
  const IOfflineFileStatus* const offline = IOfflineFileStatus::instance();
  if (offline && offline->offlineStatus() != IOfflineFileStatus::eOnline)
    text += StringTable::getLocalizedString(stringTable, "DelayLoadResolutionError2",
                                            " \nPlease switch to online mode before running this command.");
  status.addError(text);
}

// Whether the link can lead to the document. A link to a local file has no lineage, and may lead to any.
bool mayLeadTo(LinkInfo& link, const Document* document) {
  const std::wstring lineage = link.lineageId();
  // With a lineage, documents of the same lineage match, whichever version they are.
  return lineage.empty() ? LinkMgrImpl::leadsTo(link, document) : lineage == document->lineageId();
}
}

// For a target in the same document. It sets neither link nor uuid, and that is how
// isInterDocument() tells it from the others.
XSegEntityRef::XSegEntityRef(Segment* targetSegment, uint64 entityId)
    : m_targetSegmentId(targetSegment->id()), m_pTargetSegment(targetSegment), m_targetEntityId(entityId) {}

// For a target in another document that is reached by a link. The segment stays unknown until
// findSegment() or loadTarget() finds it.
XSegEntityRef::XSegEntityRef(Segment* source, std::shared_ptr<LinkInfo> link, const std::wstring& assetGuid,
                             unsigned int segmentId, uint64 entityId, const std::string& metaTypeId)
    : m_pSourceSegment(source),
      m_pLinkInfo(std::move(link)),
      m_targetAssetGuid(assetGuid),
      m_targetSegmentId(segmentId),
      m_targetEntityId(entityId),
      m_metaTypeId(metaTypeId) {}

// For a target in another document without a link. The document is found by its uuid, and the urn
// tells which version is meant.
XSegEntityRef::XSegEntityRef(Segment* source, const boost::uuids::uuid& documentUuid, const std::wstring& documentUrn,
                             const std::wstring& assetGuid, unsigned int segmentId, uint64 entityId,
                             const std::string& metaTypeId)
    : m_pSourceSegment(source),
      m_targetDocUuid(documentUuid),
      m_targetDocUrn(documentUrn),
      m_targetAssetGuid(assetGuid),
      m_targetSegmentId(segmentId),
      m_targetEntityId(entityId),
      m_metaTypeId(metaTypeId) {}

// The guid of a target in the same document is made only when it is asked for: that is rare, and the guid is long.
std::wstring XSegEntityRef::targetAssetGuid() const {
  // After resolving, the result is empty, because reset() has cleared the guid and the segment.
  if (!m_targetAssetGuid.empty() || m_bResolved || !SegmentImpl::isLiveSegment(m_pTargetSegment))
    return m_targetAssetGuid;
  const Asset* const asset = m_pTargetSegment->asset();
  return asset ? fromUuid(asset->guid()) : std::wstring();
}

bool XSegEntityRef::isInterDocument() const { return m_pLinkInfo || !m_targetDocUuid.is_nil(); }

// True for an entity that a loaded segment could not create because the asset's add-in is missing.
// Such a target is neither loaded nor null.
bool XSegEntityRef::isOnlyStored(const Segment& segment, uint64 entityId) {
  return segment.asset() && segment.asset()->isAddInMissing() && segment.isBulkLoaded() && entityId != nullId &&
         !segment.impl()->_entity(entityId);
}

// Tells whether there is nothing left to load, not whether the target exists. A segment of the
// same document that has closed gives true, and resolve() then gives null.
bool XSegEntityRef::isTargetLoaded() const {
  if (m_bResolved) return true;
  if (!m_pTargetSegment) return false;
  // A segment that has closed stays closed. But another document may be opened again, and then has a new segment.
  if (!SegmentImpl::isLiveSegment(m_pTargetSegment)) return !isInterDocument();
  if (isOnlyStored(*m_pTargetSegment, m_targetEntityId)) return false;
  // A segment that has no data on disk has nothing to load, so it counts as loaded.
  return m_pTargetSegment->isBulkLoaded() || !m_pTargetSegment->existsOnDisk();
}

// Answers without loading anything. Until the segment is loaded, just the id can tell: a reference
// with a real id counts as not null, though the entity may turn out to be missing later.
bool XSegEntityRef::isNull() const {
  if (m_bResolved) return false;
  if (SegmentImpl::isLiveSegment(m_pTargetSegment)) {
    if (!m_pTargetSegment->isBulkLoaded()) return m_targetEntityId == nullId;
    return !m_pTargetSegment->impl()->_entity(m_targetEntityId) && !isOnlyStored(*m_pTargetSegment, m_targetEntityId);
  }
  // With the segment gone, a target in the same document is lost and counts as null whatever its
  // id. One in another document can still be loaded.
  return !isInterDocument() || m_targetEntityId == nullId;
}

uint64 XSegEntityRef::targetEntityId() const {
  if (m_pTarget) return m_pTarget->id();
  return isNull() ? 0 : m_targetEntityId;
}

// Gives 0 for a resolved reference, since reset() has cleared both the segment and the stored id.
unsigned int XSegEntityRef::targetSegmentId() const {
  return SegmentImpl::isLiveSegment(m_pTargetSegment) ? m_pTargetSegment->id() : m_targetSegmentId;
}

// Null while another thread loads the segment: its entities exist already, but are not complete.
Entity* XSegEntityRef::resolve() {
  if (m_bResolved) return m_pTarget;
  Segment* const segment = findSegment();
  // A segment that is not loaded is accepted when it has no data on disk, since its entities are
  // then in memory.
  if (!SegmentImpl::isLiveSegment(segment) || (!segment->isBulkLoaded() && segment->existsOnDisk())) return nullptr;
  if (wouldCloseCycle(*segment)) return nullptr;
  Entity* const entity = segment->impl()->_entity(m_targetEntityId);
  if (!entity) return nullptr;
  // Without a test, an entity of whatever class is accepted.
  const bool isTargetFitting = !m_acceptsTarget || m_acceptsTarget(entity);
  // While something is lent, the entity is handed out but the reference stays as it was. It is
  // resolved again at the next call.
  if (AutoSaveGate::isAnythingLent()) return isTargetFitting ? entity : nullptr;
  // An entity of the wrong class raises an alert and turns the reference into null for good, so
  // later calls don't meet it again.
  if (QV_CHECK(isTargetFitting))
    setResolvedTarget(entity);
  else
    reset(nullptr, nullId);
  return m_pTarget;
}

// The asset reference by which the source's asset holds the linked asset; null when there is none.
static XAssetRef* referenceOf(const XSegEntityRef& ref, const Asset* linked) {
  const Asset* const source =
      ref.linkInfo() && SegmentImpl::isLiveSegment(ref.sourceSegment()) ? ref.sourceSegment()->asset() : nullptr;
  return source ? source->xAssetRef(&ref, linked->guid()) : nullptr;
}

// Makes the source's reference keep the target's document open, since somebody else may have opened that. False when
// this would close a cycle.
static bool keepOpen(const XSegEntityRef& ref, const Segment& target) {
  // On the backup thread no reference is bound.
  if (AutoSaveGate::isBackupThread()) return true;
  XAssetRef* const reference = referenceOf(ref, target.asset());
  // A reference that already has a target needs no more. Otherwise it is bound now, and the
  // binding fails when it would close a cycle.
  if (reference) return reference->target() || reference->source()->impl()->bindAssetRef(reference, target.asset());
  const Segment* const source = ref.linkInfo() ? ref.sourceSegment() : nullptr;
  // No asset reference exists that could be bound, so what remains is the question whether the
  // target already refers to the source. Without a live source the answer is yes, keep it.
  return !SegmentImpl::isLiveSegment(source) || !source->asset()->impl()->isRefdBy(target.asset());
}

// Like resolve(), but first makes sure that the target's document stays open. It gives null while
// another thread occupies the document, or when keeping it open would close a cycle.
Entity* XSegEntityRef::resolveToOwn() {
  const Segment* const segment = findSegment();
  const Document* const document = SegmentImpl::isLiveSegment(segment) ? segment->document() : nullptr;
  if (document && Occupation::isWithOtherThread(document)) return nullptr;
  // keepOpen() must run before resolve(), because it needs the link that resolving drops.
  return document && segment->isBulkLoaded() && !keepOpen(*this, *segment) ? nullptr : resolve();
}

// The description is cleared first, as reset() would also wipe the pointer and the flag set here.
// A null target would count as resolved too.
void XSegEntityRef::setResolvedTarget(Entity* target) {
  reset(nullptr, 0);
  m_pTarget = target;
  m_bResolved = true;
}

// Clears the description but keeps the source segment and the test for the target's class, which
// belong to the place of the reference and not to its target.
void XSegEntityRef::reset(Segment* targetSegment, uint64 entityId) {
  m_pTarget = nullptr;
  m_pTargetSegment = targetSegment;
  m_targetEntityId = entityId;
  m_pLinkInfo.reset();
  m_targetDocUuid = {};
  m_targetDocUrn.clear();
  m_targetAssetGuid.clear();
  m_metaTypeId.clear();
  m_targetSegmentId = 0;
  m_bResolved = false;
}

// ---- comparisons: targets in memory by their address, others by their description ----

bool XSegEntityRef::operator==(const XSegEntityRef& rhs) const {
  QV_CHECK(isTargetLoaded() == rhs.isTargetLoaded());
  // Comparing may resolve both references, which changes how they are stored but not what they
  // refer to. Hence the casts.
  if (isTargetLoaded()) return const_cast<XSegEntityRef*>(this)->resolve() == const_cast<XSegEntityRef&>(rhs).resolve();
  // Two links must be the same object. When one side or both have none, uuid and urn decide
  // instead.
  if (m_pLinkInfo && rhs.m_pLinkInfo ? m_pLinkInfo != rhs.m_pLinkInfo
                                     : m_targetDocUuid != rhs.m_targetDocUuid || m_targetDocUrn != rhs.m_targetDocUrn)
    return false;
  return m_targetEntityId == rhs.m_targetEntityId && m_targetSegmentId == rhs.m_targetSegmentId &&
         targetAssetGuid() == rhs.targetAssetGuid() && m_metaTypeId == rhs.m_metaTypeId;
}

// Compares without loading the target. For a target that is not loaded, a null entity or one
// without an asset gives false, since then there is no asset to compare.
bool XSegEntityRef::operator==(const Entity* entity) const {
  if (isTargetLoaded()) return const_cast<XSegEntityRef*>(this)->resolve() == entity;
  const Segment* const segment = entity ? entity->segment() : nullptr;
  const Asset* const asset = segment ? segment->asset() : nullptr;
  // The costly part, turning the guid into text, comes last and is skipped when the link, an id or
  // the class already differs.
  return asset && (!m_pLinkInfo || mayLeadTo(*m_pLinkInfo, asset->document())) && entity->id() == m_targetEntityId &&
         segment->id() == m_targetSegmentId && entity->metaType()->identifier()->name() == m_metaTypeId &&
         fromUuid(asset->guid()) == targetAssetGuid();
}

// Uses the same fields as operator==, so unloaded references that are equal give 0. The first
// difference decides: with the same link, the entity ids 5 and 9 settle the order before the
// segments are looked at.
int XSegEntityRef::_order(const XSegEntityRef& lhs, const XSegEntityRef& rhs) {
  QV_CHECK(lhs.isTargetLoaded() == rhs.isTargetLoaded());
  if (lhs.isTargetLoaded()) {
    const Entity* const left = const_cast<XSegEntityRef&>(lhs).resolve();
    const Entity* const right = const_cast<XSegEntityRef&>(rhs).resolve();
    return compareForOrder(left, right);
  }
  if (lhs.m_pLinkInfo && rhs.m_pLinkInfo) {
    // The links are ordered by address, so this order holds within one run of the program and must
    // not be stored.
    if (const int order = compareForOrder(lhs.m_pLinkInfo.get(), rhs.m_pLinkInfo.get())) return order;
  } else {
    if (const int order = compareForOrder(lhs.m_targetDocUuid, rhs.m_targetDocUuid)) return order;
    if (const int order = compareForOrder(lhs.m_targetDocUrn, rhs.m_targetDocUrn)) return order;
  }
  if (const int order = compareForOrder(lhs.m_targetEntityId, rhs.m_targetEntityId)) return order;
  if (const int order = compareForOrder(lhs.m_targetSegmentId, rhs.m_targetSegmentId)) return order;
  if (const int order = compareForOrder(lhs.targetAssetGuid(), rhs.targetAssetGuid())) return order;
  QV_CHECK(lhs.m_metaTypeId == rhs.m_metaTypeId);
  return compareForOrder(lhs.m_metaTypeId, rhs.m_metaTypeId);
}

// ---- finding and loading the target ----

namespace {
// The key of a message in the string table, with the English text that is passed along with it.
struct LoadFailure {
  const char* key;
  const char* text;
};
constexpr LoadFailure noFileOnDisk{"DelayLoadTargetError_NoFileOnDisk", "Could not find the referenced document"};
constexpr LoadFailure couldNotOpen{"DelayLoadTargetError_CouldNotOpen", "Could not open the referenced document"};
constexpr LoadFailure noDocument{"DelayLoadTargetError_CouldNotOpen2", "Could not open the referenced document"};
constexpr LoadFailure noAsset{"DelayLoadTargetError_NoRefdAsset",
                              "Could not find the necessary asset in the referenced document"};
constexpr LoadFailure couldNotLoadAsset{"DelayLoadTargetError_CouldNotLoadAsset",
                                        "Could not load the asset in the referenced document"};
constexpr LoadFailure noSegment{"DelayLoadTargetError_NoRefdSeg",
                                "Could not find the necessary segment in the referenced document"};
constexpr LoadFailure noEntity{"DelayLoadTargetError_OlderVersion",
                               "An older version of the referenced document is open, without the necessary entity"};

void reportLoadFailure(const LoadFailure& failure, const std::wstring& path, const Document* referencing,
                       Status& status) {
  showErrorToUser(path, referencing,
                  StringTable::getLocalizedString(stringTable, std::string(failure.key), std::string(failure.text)),
                  status);
}

// Looks again for a local file that was missing, and updates the copy of a file that is not open.
std::wstring findFileOfLink(const std::shared_ptr<LinkInfo>& link) {
  // A file in the cloud may be downloaded here, which can take time. For other links, an empty
  // path means that the file can't be found.
  if (link->pathType() == LinkMgmtType::EPathType::eCloudFileItem) return link->resolvedToPath_downloadIfNeeded();
  std::wstring path;
  return LinkResolverMgr::get()->canBeResolved(link, path) ? path : std::wstring();
}

// Gives the link's document if it is open already, and otherwise opens the file. Null means that
// the error has been added to the status, so callers must not report it again.
Document* openTargetOfLink(const std::shared_ptr<LinkInfo>& link, const Document* referencing, Status& status) {
  if (Document* const document = link->toDocument()) return document;
  const std::wstring path = findFileOfLink(link);
  if (!LinkUtility::fileExists(path)) {
    // Reports the path written in the link, since the search may have given an empty one.
    reportLoadFailure(noFileOnDisk, link->toPath(), referencing, status);
    return nullptr;
  }
  // The path may be that of a local copy of a referenced file. The original's path is passed
  // along, and errors name it, as the user knows that one.
  const std::wstring original =
      LinkUtility::isReferencedFilePath(path) ? LinkUtility::originalFilePath(LinkMgrImpl::originalOf(*link)) : path;
  bool alreadyOpen = false;
  Document* const document = DocumentMgr::get()->impl()->openForReference({path, original}, status, alreadyOpen);
  if (!document) reportLoadFailure(couldNotOpen, original, referencing, status);
  // Runs only for a document that this call has opened, since one that was open before is past
  // this step.
  if (document && !alreadyOpen) document->impl()->postOpen();
  return document;
}

// Opens the asset and makes it the target of the source asset's reference, which keeps it open. When there is no such
// reference, the source's document keeps it open.
Asset* openLinkedAsset(XSegEntityRef& ref, Status& status) {
  const std::shared_ptr<LinkInfo> link = ref.linkInfo();
  Asset* const source = SegmentImpl::isLiveSegment(ref.sourceSegment()) ? ref.sourceSegment()->asset() : nullptr;
  // When the source's reference is bound already, its target is the answer, and no file is
  // touched.
  if (const XAssetRef* const known =
          source ? source->impl()->xAssetRef(&ref, fromString(ref.targetAssetGuid())) : nullptr;
      known && known->target())
    return known->target();
  Document* const referencing = source ? source->document() : nullptr;
  // Counted before the opening, to tell afterwards whether a document was added: 12 before and 13
  // after means new, 12 both times means that it was open.
  const std::uint64_t registrations = DocumentMgr::get()->impl()->registrations();
  // Must be read before the opening, which may change the link's status.
  const bool wasUnresolved = link->status() == LinkMgmtType::ELinkStatus::eUnresolved;
  // The failures below return before keep() is reached. Only an asset that was found and closes no
  // cycle gets there.
  TentativeOpen opened;
  Document* const document = openTargetOfLink(link, referencing, status);
  if (!document) return nullptr;
  const bool isNew = registrations != DocumentMgr::get()->impl()->registrations();
  Asset* const asset = document->findInAllAsset(fromString(ref.targetAssetGuid()));
  if (!asset) {
    reportLoadFailure(noAsset, document->path(), referencing, status);
    return nullptr;
  }
  XAssetRef* const reference = source ? source->impl()->xAssetRef(&ref, asset->guid()) : nullptr;
  // A reference is checked by binding it. Without one, the question is asked only when the
  // document is new or the link was unresolved, since otherwise the link was accepted before.
  const bool closesCycle = reference ? !reference->target() && !source->impl()->bindAssetRef(reference, asset)
                                     : source && (isNew || wasUnresolved) && source->impl()->isRefdBy(asset);
  if (closesCycle) {
    reportLoadFailure(couldNotOpen, document->path(), referencing, status);
    // The mark makes the next try ask about the cycle again, even if the document is open by then
    // and no longer counts as new.
    LinkMgrImpl::setUnresolved(*link);
    return nullptr;
  }
  // No reference can hold the new document, so the source's document does.
  if (!reference && isNew && referencing) referencing->impl()->use().holdOpen(document);
  link->pointAt(document);
  opened.keep();
  return asset;
}

// Whether the document had that version. The application sets the first member. When the file is loaded, that member
// becomes the list.
bool hadVersion(const JSONNode& properties, const std::wstring& urn) {
  if (properties.exists("OldVersionUri") && properties["OldVersionUri"].asIString() == urn) return true;
  if (!properties.exists("OldVersionUris")) return false;
  const JSONRef urns = properties["OldVersionUris"];
  for (unsigned i = 0; i < urns.size(); ++i)
    if (urns[i].asIString() == urn) return true;
  return false;
}

// Finds a document that was opened for reference, has the uuid, and is of this version or made from it.
Document* findReferenced(const Segment& source, const boost::uuids::uuid& uuid, const std::wstring& urn) {
  for (Document* const document : DocumentMgr::get()->documents(uuid)) {
    if (!document || !document->openedForReference()) continue;
    // With the same url, the document must also be one that the source refers to, directly or not;
    // if it isn't, the search goes on. Otherwise the urn must be among its former versions: a
    // document made from version 3 and now at version 5 serves a reference to version 3.
    if (document->url() == urn) {
      if (AssetDependencyMgr::get().isInConeOfReference(source.document(), document)) return document;
    } else if (hadVersion(document->getPropertiesData(), urn)) {
      return document;
    }
  }
  return nullptr;
}
}

// Whether the target is missing only because the segment is of an older version. Then the reference goes on waiting. A
// document that has just been opened learns here which id is awaited.
bool XSegEntityRef::isAwaitedIn(const Segment& segment) const {
  // Within one document nothing newer can arrive, so a missing entity is simply missing.
  if (!isInterDocument()) return false;
  // The id must be registered before the next line asks for it.
  segment.impl()->await(m_targetEntityId);
  return segment.impl()->isAwaited(m_targetEntityId);
}

// Whether the reference to this target would close a cycle of documents. This walks over the documents above the
// source, so it is asked only once the target's segment is loaded.
bool XSegEntityRef::wouldCloseCycle(const Segment& target) const {
  if (&target == m_pTargetSegment) return false;  // the segment is kept open already
  const XAssetRef* const reference = referenceOf(*this, target.asset());
  // A bound reference passed this check when it was bound, so only an unbound one is asked about.
  return reference && !reference->target() && reference->source()->impl()->isRefdBy(target.asset());
}

// Without find, this gives the remembered pointer as it is, which may be null or belong to a
// closed segment. With find, a segment that would close a cycle is given as null.
Segment* XSegEntityRef::targetSegment(bool find) const {
  if (!find) return m_pTargetSegment;
  Segment* const segment = findSegment();
  return SegmentImpl::isLiveSegment(segment) && wouldCloseCycle(*segment) ? nullptr : segment;
}

// Looks for the segment in open documents and opens none. It goes from the document to the asset
// to the segment, and null at one of these steps means not found yet, not that the target doesn't
// exist.
Segment* XSegEntityRef::findSegment() const {
  const bool mayBeOpenedAgain = isInterDocument() && !SegmentImpl::isLiveSegment(m_pTargetSegment);
  // A remembered segment is given back even when it has closed, unless it is in another document,
  // where a new one may have taken its place. For a resolved reference the pointer is null.
  if ((m_pTargetSegment && !mayBeOpenedAgain) || m_bResolved) return m_pTargetSegment;
  const Document* document = nullptr;
  if (m_pLinkInfo)
    document = m_pLinkInfo->toDocument();
  else if (QV_CHECK(!m_targetDocUuid.is_nil()) && SegmentImpl::isLiveSegment(m_pSourceSegment))
    document = findReferenced(*m_pSourceSegment, m_targetDocUuid, m_targetDocUrn);
  if (!document) return nullptr;
  QV_CHECK(!m_targetAssetGuid.empty());
  const Asset* asset = document->findInAllAsset(fromString(m_targetAssetGuid));
  const XAssetRef* const reference = asset ? referenceOf(*this, asset) : nullptr;
  if (reference && reference->target()) asset = reference->target();  // the link may lead to another file by now
  Segment* const segment = asset ? asset->segmentWithId(m_targetSegmentId) : nullptr;
  // An awaited entity hides the segment, so the reference isn't taken for null just because an
  // older version is open.
  if (!segment || isAwaitedIn(*segment)) return nullptr;
  // The segment is remembered only when the target is kept open. Until then the link may still be led to another file.
  const bool isKeptOpen = reference ? reference->target() != nullptr : !m_pLinkInfo;
  if (isKeptOpen && !AutoSaveGate::isAnythingLent()) m_pTargetSegment = segment;
  return segment;
}

// In another document the link decides, and without a link the answer is false. In the same
// document, the revision saved in the asset reference must equal the present one; when no such
// reference exists, there is nothing to be out of date.
bool XSegEntityRef::isUptoDate() {
  if (isInterDocument()) return m_pLinkInfo && m_pLinkInfo->isLatestVersion();
  const Segment* const target = m_pSourceSegment ? targetSegment(true) : nullptr;
  const XAssetRef* const assetRef = target ? m_pSourceSegment->asset()->xAssetRef(target->asset()) : nullptr;
  return !assetRef || assetRef->toBeSavedTargetRevisionGuid() == target->asset()->revisionGuid();
}

// Brings the target into memory: finds or opens the asset, loads it, settles the segment and
// resolves. A step that fails adds its error to the status and ends the method, so the reference
// stays as it was and can be tried again.
void XSegEntityRef::loadTarget(Status& status) {
  if (isTargetLoaded()) return;
  const Document* const referencing =
      m_pLinkInfo && SegmentImpl::isLiveSegment(m_pSourceSegment) ? m_pSourceSegment->document() : nullptr;
  Asset* asset = nullptr;
  if (m_pLinkInfo) {
    asset = openLinkedAsset(*this, status);
    // openLinkedAsset() has reported the failure already.
    if (!asset) return;
  } else if (const Segment* const segment = targetSegment(/*find*/ true)) {
    asset = segment->asset();
  } else if (SegmentImpl::isLiveSegment(m_pSourceSegment) && !m_targetAssetGuid.empty()) {
    // The document is not among those found by findSegment(), so the search goes on among the
    // children of the source's asset.
    const boost::uuids::uuid guid = fromString(m_targetAssetGuid);
    if (const Document* const child =
            Utility::findChildDoc(m_pSourceSegment->asset(), m_targetDocUuid, m_targetDocUrn, guid))
      asset = child->findInAllAsset(guid);
  }
  if (!asset) return reportLoadFailure(noDocument, L"", referencing, status);
  // Read here because the reports below need it.
  const std::wstring path = asset->document()->path();
  asset->fullyInitializeIfNeeded(status);
  if (status.isError()) return reportLoadFailure(couldNotLoadAsset, path, referencing, status);
  // Skipped when the reference has been resolved by now, because the segment id has then been
  // cleared to 0 and would find the wrong segment or none.
  if (!SegmentImpl::isLiveSegment(m_pTargetSegment) && !m_bResolved) {
    Segment* const segment = asset->segmentWithId(m_targetSegmentId);
    if (!segment) return reportLoadFailure(noSegment, path, referencing, status);
    if (isAwaitedIn(*segment)) return reportLoadFailure(noEntity, path, referencing, status);
    // Remembered even where findSegment() would hold back, so that resolve() goes straight to this
    // segment and wouldCloseCycle() lets it pass.
    m_pTargetSegment = segment;
  }
  // Copied first, since resolve() clears the member.
  const std::string metaTypeId = m_metaTypeId;
  const Entity* const target = resolve();
  // The stored name may be the class's own or that of its identifier, so either will do. A
  // mismatch raises an alert but leaves the target in place.
  QV_CHECK(!target || metaTypeId.empty() || target->metaType()->name() == metaTypeId ||
           target->metaType()->identifier()->name() == metaTypeId);
}
}
