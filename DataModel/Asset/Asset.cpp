/*
 * Creates and loads assets, and hands nearly every other call on to the AssetImpl that each asset
 * owns. What is added on the way is the part to watch: the checks before a creation, the
 * registration with the document and the document manager, the document's migration before an
 * asset is initialized, and the note of a lasting change when a setter really changes something. A
 * new asset passes the checks, is constructed and registered, and only then gets postCreate(); a
 * loaded one skips the checks and ends in loaded().
 */
#include "DataModel/Asset/Asset.h"

#include "DataModel/Asset/AssetSubType.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/AssetMigrators.h"
#include "DataModel/Asset/Impl/ClosedAssets.h"
#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "DataModel/Utility/DataModelUuidGenerator.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"

#include <algorithm>

namespace Qv {
namespace {
// A thread that owns the document may read its list of assets. While `owned` lives, no other thread takes the document.
bool canFill(const Document* document, OwnedDocuments& owned) {
  // Ownership is taken before the permission is asked for, and only if the document has a
  // transaction manager. `owned` belongs to the caller, so the hold lasts beyond this function,
  // until the new asset is complete.
  if (const TransactionMgr* const history = document->transactionMgr()) owned.add(history);
  return Occupation::permits(Occupation::eFill, document);
}

// Any answer but eCancel counts as consent. The handlers may run code that changes documents, so
// callers ask this after their other checks on the document and look again at whatever a handler
// could have closed.
bool mayEdit(Document* document) {
  return IDocMgmtHandler::notifyEditingReadOnlyDocuments({document}, L"") != IDocMgmtHandler::eCancel;
}

// The generator is asked again here, after isNewHere() has asked it. It has to give the same
// identifier each time, or the one that was checked isn't the one that is used.
boost::uuids::uuid newGuid(const DataModelUuidGenerator* generator) {
  return generator ? generator->identifier() : UuidGenerator::generateRandomUuid();
}

// A document file can't hold two assets with the same identifier.
bool isNewHere(const Document* document, const DataModelUuidGenerator* generator) {
  // Open and closed assets are kept apart, so both are searched. Without a generator the
  // identifier will be random, and there is nothing to look up.
  const Asset* const namesake = generator ? document->findInAllAsset(generator->identifier()) : nullptr;
  return QV_CHECK(!namesake, L"The document has an asset with this identifier: " + namesake->name()) &&
         QV_CHECK(!generator || !document->impl()->closedAssets().contains(generator->identifier()),
                  "The document has a closed asset with this identifier");
}

// The package folders are named after the assets, visible and hidden ones alike. So no two of them may share a name.
std::wstring newName(const Document* document, const std::wstring& name, bool hidden) {
  // A clash with an asset of the other kind changes the name quietly; a clash with one of the same
  // kind also trips the check. Say a hidden asset is called "Part" and a visible "Part" is to be
  // made: document->asset() finds nothing, the check passes, and the new asset gets the unique
  // name. Creation goes on in either case, so callers must read the final name from the asset.
  const std::wstring unique = document->uniqueAssetName(name);
  QV_CHECK(unique == name || !(hidden ? document->hiddenAsset(name) : document->asset(name)),
           "(m_bHidden ? pDoc->hiddenAsset(name) : pDoc->asset(name)) == nullptr");
  return unique;
}
}

std::atomic<std::int32_t> Asset::s_nObjectCount = 0;
int Asset::getObjectCount() { return s_nObjectCount; }

// ---- Creation ----

bool Asset::isValidName(const std::wstring& name) {
  // Refuses surrogates, 0xd800 to 0xdfff, and values above 0x10ffff, as neither are characters of
  // their own.
  const auto isCharacter = [](char32_t c) { return c < 0xd800 || (c > 0xdfff && c <= 0x10ffff); };
  if (!std::ranges::all_of(name, isCharacter)) return false;
  // The suffix has 8 characters. "Part" is shorter, so it only has to be non-empty; "Part[active]"
  // is refused, because its last 8 characters match the suffix when case is ignored.
  const std::size_t suffix = activeSuffix().size();
  if (name.size() < suffix) return !name.empty();
  return !equalIgnoreCase(std::wstring_view(name).substr(name.size() - suffix), activeSuffix());
}

// Returns null if any check fails. The checks run from left to right: first the arguments, then
// the right to fill the document, then the identifier, and the question to the handlers last, so
// nobody is asked about a creation that would fail anyway. `owned` is declared outside the
// condition to keep the document held until postCreate() has returned.
Asset* Asset::create(Document* document, const std::wstring& name, const AssetType* type,
                     DataModelUuidGenerator* generator, std::shared_ptr<const AssetSubType> subType) {
  OwnedDocuments owned;
  if (!QV_CHECK(type) || !QV_CHECK(isValidName(name)) || !canFill(document, owned) || !isNewHere(document, generator) ||
      !mayEdit(document))
    return nullptr;
  if (!subType) subType = AssetSubTypeMgr::get().defaultSubType();
  Asset* const asset = new Asset(document, newName(document, name, /*hidden*/ false), type, newGuid(generator),
                                 /*hidden*/ false, generator, std::move(subType));
  // Runs when the constructor has already entered the asset in the document and the manager, so
  // both can find it by then.
  asset->impl()->postCreate();
  return asset;
}

// Works like create(), but the asset needs a parent and gets the default sub type. The parent is
// validated last, after the handlers have run.
Asset* Asset::createHidden(Document* document, Asset* parent, const std::wstring& name, AssetType* type,
                           DataModelUuidGenerator* generator) {
  OwnedDocuments owned;
  if (!QV_CHECK(parent && type) || !QV_CHECK(isValidName(name)) || !canFill(document, owned) ||
      !isNewHere(document, generator) || !mayEdit(document) || !AssetUtil::isValidAsset(parent, /*inUseOnly*/ false))
    return nullptr;  // the handlers that mayEdit() asks may have closed the parent
  Asset* const asset = new Asset(document, newName(document, name, /*hidden*/ true), type, newGuid(generator),
                                 /*hidden*/ true, generator, AssetSubTypeMgr::get().defaultSubType());
  // The link to the parent comes before postCreate(), so that the asset already has its place
  // below the parent when that runs.
  parent->impl()->_addHiddenChild(asset);
  asset->impl()->postCreate();
  return asset;
}

// Takes the name, identifier and hidden flag as they are given, without the checks of create().
// The caller has to make sure that they are valid and unique in the document.
Asset* Asset::load(Document* document, const std::wstring& name, const AssetType* type,
                   std::shared_ptr<const AssetSubType> subType, const boost::uuids::uuid& guid, bool hidden) {
  Asset* const asset = new Asset(document, name, type, guid, hidden, nullptr, std::move(subType));
  asset->impl()->loaded();
  return asset;
}

// The AssetImpl receives `this` while m_pImpl isn't set yet, so its constructor mustn't call back
// into the asset's forwarding methods. The two registrations follow in the body, when m_pImpl can
// answer. The document is used without a test and can't be null.
Asset::Asset(Document* document, const std::wstring& name, const AssetType* type, const boost::uuids::uuid& guid,
             bool hidden, DataModelUuidGenerator* generator, std::shared_ptr<const AssetSubType> subType)
    : m_pImpl(new AssetImpl(this, document, name, type, guid, hidden, generator, std::move(subType))) {
  document->impl()->addAsset(this, hidden);
  DocumentMgr::get()->impl()->addAsset(this);
}

// The manager forgets the asset while m_pImpl still exists, so it can still ask for the name or
// identifier. removeLeakedAsset() is called for every asset, leaked or not. The entry that the
// constructor made in the document isn't removed here.
Asset::~Asset() {
  DocumentMgr::get()->impl()->removeAsset(this);
  DocumentMgr::get()->impl()->removeLeakedAsset(this);
  delete m_pImpl;
}

// ---- Identity and type ----

Document* Asset::document() const { return m_pImpl->document(); }
const std::wstring& Asset::name() const { return m_pImpl->name(); }
const boost::uuids::uuid& Asset::guid() const { return m_pImpl->guid(); }
const boost::uuids::uuid& Asset::revisionGuid() const { return m_pImpl->revisionGuid(); }
void Asset::revisionGuid(const boost::uuids::uuid& guid) { m_pImpl->revisionGuid(guid); }
unsigned Asset::sessionWideID() const { return m_pImpl->sessionWideID(); }
const AssetType* Asset::assetType() const { return m_pImpl->assetType(); }
// Needs an asset type. matchesAssetType() tests for null before it calls this.
const std::string& Asset::assetTypeIdentifier() const { return assetType()->identifier(); }
const std::wstring& Asset::assetTypeName() const { return assetType()->name(); }
std::shared_ptr<const AssetSubType> Asset::assetSubType() const { return m_pImpl->assetSubType(); }
// Compares pointers: setting the same object again leaves the asset unchanged, while an equal sub
// type in another object counts as a change.
void Asset::assetSubType(std::shared_ptr<const AssetSubType> subType) {
  if (subType == assetSubType()) return;
  m_pImpl->assetSubType(std::move(subType));
  m_pImpl->noteLastingChange();
}
bool Asset::ignoreSubType() const { return m_pImpl->ignoreSubType(); }
void Asset::ignoreSubType(bool ignore) { m_pImpl->ignoreSubType(ignore); }
// An empty `subType` stands for the default one. So "" fails for an asset with a sub type of its
// own, and an asset with the default sub type fails for any non-empty text. After that the types'
// identifiers must match, and then the sub types' identifiers, unless the asset has no sub type.
bool Asset::matchesAssetType(const std::string& type, const std::string& subType) const {
  const auto own = assetSubType();
  if (subType.empty() != (own == AssetSubTypeMgr::get().defaultSubType())) return false;
  if (!assetType() || assetTypeIdentifier() != type) return false;
  return !own || own->identifier() == subType;
}
// Compares the objects themselves, not their identifiers as the overload above does.
bool Asset::matchesAssetType(const AssetType* type, std::shared_ptr<const AssetSubType> subType) const {
  return assetType() == type && assetSubType() == subType;
}
std::wstring Asset::toString() { return m_pImpl->toString(); }
// Built on the first call, so it is also there for code that runs before main(), and the reference
// stays valid. isValidName() takes its length from here, so a new suffix needs no change there.
const std::wstring& Asset::activeSuffix() {
  static const std::wstring suffix = L"[Active]";
  return suffix;
}
const std::wstring& Asset::folderExtension() {
  static const std::wstring extension;
  return extension;
}
AssetAdapter* Asset::adapter() const { return m_pImpl->adapter(); }
void Asset::adapter(AssetAdapter* adapter) { m_pImpl->adapter(adapter); }

// ---- Hidden assets ----

bool Asset::isVisible() const { return !m_pImpl->isHidden(); }
void Asset::makeVisible() { m_pImpl->makeVisible(); }
Asset* Asset::parentAsset() const { return m_pImpl->parentAsset(); }
void Asset::parentAsset(Asset* parent) { m_pImpl->parentAsset(parent); }
const std::vector<Asset*>& Asset::hiddenChildAssets() const { return m_pImpl->hiddenChildAssets(); }

// ---- Life cycle ----

void Asset::notifyOfHalfOpen() { m_pImpl->notifyOfHalfOpen(); }
bool Asset::isOnDisk() const { return m_pImpl->isOnDisk(); }
// A pending migration of the document goes first, and it is forced. It may close or remove this
// very asset, so m_pImpl is touched only after the asset has been found valid again.
void Asset::fullyInitializeIfNeeded(Status& status) {
  if (document()->impl()->migrators().isPending()) {
    // A status of its own lets isError() tell of the migration alone, and not of an error that the
    // caller's status already held. It is merged into `status` at the end of the block, on the
    // early return too.
    ScopedStatusMerger migrating(status);
    document()->impl()->migrators().runIfNeeded(migrating, /*force*/ true);
    if (migrating.isError() || !AssetUtil::isValidAsset(this, /*inUseOnly*/ false)) return;
  }
  m_pImpl->fullyInitializeIfNeeded(status);
}
bool Asset::fullyInitialized() const { return m_pImpl->fullyInitialized(); }
void Asset::finalizeInitialization() { m_pImpl->finalizeInitialization(); }
void Asset::addEntityToInitializeLater(const PassiveRef<Entity>& entity) {
  m_pImpl->addEntityToInitializeLater(entity);
}
bool Asset::isAddInMissing() const { return m_pImpl->isAddInMissing(); }
bool Asset::close() { return m_pImpl->close(); }
void Asset::erase(Status& status) { m_pImpl->erase(status); }
void Asset::markForDelete(Status& status) { m_pImpl->markForDelete(status); }
bool Asset::isMarkedForDelete() const { return m_pImpl->isMarkedForDelete(); }
bool Asset::undone() const { return m_pImpl->undone(); }
bool Asset::isClosing() const { return m_pImpl->isClosing(); }
bool Asset::isLeaked() const { return m_pImpl->isLeaked(); }

// ---- Change state and saving ----

EChangeType Asset::changeType() { return m_pImpl->changeType(); }
void Asset::clearChange() { m_pImpl->clearChange(); }
void Asset::markChange(EChangeType type, bool newRevision) { m_pImpl->markChange(type, newRevision); }
// This and markSmudge() are shorthands for markChange(). A smudge never asks for a new revision,
// while here the caller decides.
void Asset::markDirty(bool newRevision) { m_pImpl->markChange(EChangeType::eDirty, newRevision); }
void Asset::markSmudge() { m_pImpl->markChange(EChangeType::eSmudge, /*newRevision*/ false); }
void Asset::markHardSmudge() { m_pImpl->markHardSmudge(); }
// True for eSmudge alone, so an asset whose change type is eDirty is not a smudge.
bool Asset::isSmudge() const { return m_pImpl->changeType() == EChangeType::eSmudge; }
bool Asset::isDirty(bool askAdapter) const { return m_pImpl->isDirty(askAdapter); }
bool Asset::canMarkDirty() { return m_pImpl->canMarkDirty(); }
bool Asset::needsAutoSave() const { return m_pImpl->needsAutoSave(); }
bool Asset::needAudit() const { return m_pImpl->needAudit(); }
void Asset::markXAssetRefAsResolved(const Asset* target) { m_pImpl->markXAssetRefAsResolved(target); }
bool Asset::isAutoSaving() const { return m_pImpl->isAutoSaving(); }
// Without a save context there is no save to ask about, and the answer is false.
bool Asset::isCopyingToDocument() const {
  return m_pImpl->saveContext() && m_pImpl->saveContext()->isCopyingAssetToDocument();
}

// ---- State of the document ----

bool Asset::isReadOnly() const { return document()->isReadOnlyOnDisk(); }
// Without a document this raises an alert and returns null, so callers have to be ready for null.
// The methods around it use document() without such a test.
TransactionMgr* Asset::transactionMgr() const {
  if (document()) return document()->transactionMgr();
  QV_ALERT(L"Transaction Mgr queried on a null or invalid document. Please check the workflow.");
  return nullptr;
}
// Acts on the whole document, and so on its other assets as well.
void Asset::startTransacting() { document()->startTransacting(); }
void Asset::stopTransacting() { document()->stopTransacting(); }
// Stricter than the document's own answer. Of two assets in a transacting document, one that isn't
// fully initialized yet gets false while the other gets true. False is also the answer while the
// asset closes, or while a migration of the asset or the document is unrecorded. So false doesn't
// mean that startTransacting() was never called.
bool Asset::isTransacting() const {
  const DocumentImpl* const document = m_pImpl->document()->impl();
  return !isClosing() && fullyInitialized() && !m_pImpl->migrators().isUnrecorded() &&
         !document->migrators().isUnrecorded() && document->isTransacting();
}

// ---- Segments ----

Segment* Asset::segment(const std::string& name) const { return m_pImpl->segment(name); }
Segment* Asset::segment(unsigned index) const { return m_pImpl->segment(index); }
Segment* Asset::segment(SegmentType* type) const { return m_pImpl->segment(type); }
Segment* Asset::segment(SegmentType::EVelkornType type) const { return m_pImpl->segment(type); }
Segment* Asset::segmentWithId(unsigned id) const { return m_pImpl->segmentWithId(id); }
unsigned Asset::segments() const { return m_pImpl->segments(); }
std::vector<Segment*> Asset::segmentsInOrder() { return m_pImpl->segmentsInOrder(); }
// The order comes from the asset type, so it is the same for all assets of that type, whichever
// segments they hold. It needs a type that isn't null.
const std::vector<SegmentType::EVelkornType>& Asset::segmentTypesInOrder() const {
  return assetType()->segmentTypesInOrder();
}
bool Asset::contains(Segment* segment) const { return m_pImpl->contains(segment); }
bool Asset::segmentsLoaded() const { return m_pImpl->segmentsLoaded(); }
void Asset::initDefaultSegments() { m_pImpl->initDefaultSegments(); }
bool Asset::isLoadingCopiedAsset() const { return m_pImpl->isLoadingCopiedAsset(); }

// ---- Migration ----

AssetMigrator* Asset::assetMigrator(const std::string& name) { return m_pImpl->migrators().find(name); }
AssetMigrator* Asset::delayedAssetMigrator(const std::string& name) { return m_pImpl->migrators().findDelayed(name); }
MigrationStateValidator* Asset::getMigrationStateValidator() const { return m_pImpl->migrators().stateValidator(); }
bool Asset::isMigrating() const { return m_pImpl->isMigrating(); }
void Asset::markMigrating() { m_pImpl->markMigrating(); }

// ---- Blobs ----

IBlobFolder* Asset::blobFolder(const std::wstring& name, bool isBlobFolder, bool create) const {
  return m_pImpl->blobFolder(name, isBlobFolder, create);
}
ZipFolder* Asset::blobZipFolder(const std::wstring& name, bool addSuffix, bool isBlobFolder, bool create) {
  return m_pImpl->blobZipFolder(name, addSuffix, isBlobFolder, create);
}

// ---- References to other assets ----

XAssetRef* Asset::addAssetRef(Asset* target, std::wstring& linkName, LinkMgmtType::ELinkType linkType,
                              LinkMgmtType::EPathType pathType) {
  return m_pImpl->addAssetRef(target, linkName, linkType, pathType);
}
// The link name ends with this call. Callers that need it use the overload above, which takes the
// string by reference.
XAssetRef* Asset::addAssetRef(Asset* target, LinkMgmtType::ELinkType linkType, LinkMgmtType::EPathType pathType) {
  std::wstring linkName;
  return m_pImpl->addAssetRef(target, linkName, linkType, pathType);
}
bool Asset::removeAssetRef(const std::wstring& linkName) { return m_pImpl->removeAssetRef(linkName); }
bool Asset::removeAssetRef(const Asset* target) { return m_pImpl->removeAssetRef(target); }
bool Asset::removeAssetRef(const XAssetRef* ref, bool force) { return m_pImpl->removeAssetRef(ref, force); }
void Asset::clearAssetRefs() {
  // Looked up before the clearing, since afterwards the count couldn't tell whether there had been
  // any references. An asset without references isn't noted as changed.
  if (refdAssets() != 0) m_pImpl->noteLastingChange();
  m_pImpl->clearAssetRefs();
}
XAssetRef* Asset::xAssetRef(const boost::uuids::uuid& targetAsset, const std::wstring& linkName) const {
  return m_pImpl->xAssetRef(targetAsset, linkName);
}
XAssetRef* Asset::xAssetRef(const XSegEntityRef* ref, const boost::uuids::uuid& targetAsset) const {
  return m_pImpl->xAssetRef(ref, targetAsset);
}
XAssetRef* Asset::xAssetRef(unsigned index) const { return m_pImpl->xAssetRef(index); }
XAssetRef* Asset::xAssetRef(const Asset* target) const { return m_pImpl->xAssetRef(target); }
Asset* Asset::refdAsset(unsigned index) const { return m_pImpl->refdAsset(index); }
unsigned Asset::refdAssets() const { return m_pImpl->refdAssets(); }
void Asset::refdAssets(std::vector<Asset*>& assets, bool direct, bool includeSelf, bool skipAuxiliary) const {
  m_pImpl->refdAssets(assets, direct, includeSelf, skipAuxiliary);
}
// Always asks with byDocument set to true; callers of Asset can't choose otherwise.
bool Asset::isAssetRefd(const Asset* asset, bool directOnly) const {
  return m_pImpl->isAssetRefd(asset, directOnly, /*byDocument*/ true);
}
bool Asset::isAssetRefdOnly(const Asset* asset, bool directOnly) const {
  return m_pImpl->isAssetRefdOnly(asset, directOnly);
}

// ---- Locks, name and properties ----

void Asset::addLock(const std::wstring&) { m_pImpl->addLock(); }
void Asset::releaseLock(const std::wstring&) { m_pImpl->releaseLock(); }
int Asset::lockCount() const { return m_pImpl->lockCount(); }
bool Asset::rename(Status& status, const std::wstring& name) { return m_pImpl->rename(status, name); }
std::unordered_map<std::string, std::wstring> Asset::properties() const { return m_pImpl->properties(); }
// Compares the whole map first, regardless of the order of its entries. Writing back what
// properties() returned leaves the asset without a noted change.
void Asset::properties(const std::unordered_map<std::string, std::wstring>& properties) {
  if (properties == m_pImpl->properties()) return;
  m_pImpl->properties(properties);
  m_pImpl->noteLastingChange();
}
std::optional<std::wstring> Asset::property(const std::string& key) const { return m_pImpl->property(key); }
// The implementation reports whether the call changed anything, and only then is a lasting change
// noted.
void Asset::property(const std::string& key, const std::wstring& value) {
  if (m_pImpl->property(key, value)) m_pImpl->noteLastingChange();
}
// Looks for the key alone, so a property with an empty value counts as present.
bool Asset::hasProperty(const std::string& key) const { return m_pImpl->properties().count(key) != 0; }
}
