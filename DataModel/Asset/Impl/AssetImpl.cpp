#include "DataModel/Asset/Impl/AssetImpl.h"

#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Asset/AssetSubType.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetMigrators.h"
#include "DataModel/Asset/SilentAssetScope.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Blob/Impl/BlobHistory.h"
#include "DataModel/Blob/Impl/BlobLists.h"
#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Segment/TextCommandsContext.h"
#include "DataModel/Utility/DataModelUuidGenerator.h"
#include "DataModel/Utility/EIPMgr.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/AddIn.h"
#include "Platform/Streams/ZipPackage.h"

namespace Qv {
struct AssetImpl::DeferredEntities {
  std::set<PassiveRef<Entity>> entities;
};

AssetImpl::AssetImpl(Asset* asset, Document* document, const std::wstring& name, const AssetType* type,
                     const boost::uuids::uuid& guid, bool hidden, DataModelUuidGenerator* generator,
                     std::shared_ptr<const AssetSubType> subType)
    : m_pAsset(asset),
      m_pAssetType(type),
      m_pAssetSubType(std::move(subType)),
      m_pDocument(document),
      m_pBlobLists(std::make_unique<BlobLists>()),
      m_pBlobHistory(std::make_unique<BlobHistory>(asset)),
      m_guid(guid),
      m_name(name),
      m_bSilent(SilentAssetScope::isActive()),
      m_bHidden(hidden),
      m_persistedVersion(Document::latestPersistedVersion()),
      m_pMigrators(std::make_unique<AssetMigrators>(asset)),
      m_pUuidGenerator(generator) {
  AutoSaveGate::pass(nullptr);
  QV_CHECK(m_pAssetType);
  if (document->impl()->hasAssetNamed(name))
    QV_CHECK((m_bHidden ? document->hiddenAsset(name) : document->asset(name)) == nullptr);
  m_revisionGuid = newRevision();
  m_bAddInMissing = type && (type == AssetType::defaultCommonDataServerAssetType() ||
                             type == AssetType::defaultComponentServerAssetType());
  m_sessionWideID = TextCommandsContext::get()->registerPointer(UniqueString::find("asset", true), asset);
}

AssetImpl::~AssetImpl() {
  EIPMgr::get().forgetAsset(m_pAsset);
  DocumentImpl* const document = m_pDocument->impl();
  while (!m_hiddenChildAssets.empty()) {  // makeVisible() calls receivers, which may close other children
    Asset* const child = m_hiddenChildAssets.front();
    child->makeVisible();
    _removeHiddenChild(child);  // makeVisible() leaves a child in the list that was visible before
    if (!document->isClosing()) child->markDirty(/*newRevision*/ false);  // the file still lists the child as hidden
  }
  document->removeAsset(m_pAsset);
  document->forgetDetachedAsset(m_pAsset);
  if (m_bBeingCopied) document->countCopied(-1);
  if (m_pParentAsset) m_pParentAsset->impl()->_removeHiddenChild(m_pAsset);
  // Children that were deleted or undone still point to this parent, in case they come back.
  for (Asset* const child : m_formerChildAssets) {
    if (!document->detachedAssets().contains(child) || child->parentAsset() != m_pAsset) continue;
    child->impl()->m_pParentAsset = nullptr;
    child->makeVisible();  // the child will be visible when it comes back
  }
  if (m_pAdapter) m_pAdapter->destroy();
  delete m_pUuidGenerator;
  if (m_pDetachedFolder && !document->isClosing() && !document->hasAssetNamed(m_name)) deleteExternalFilesAfterSave();
  m_pBlobHistory->clear();
  m_pBlobLists->clear();
  delete m_pDetachedFolder;
}

AssetImpl::Busy::Busy(AssetImpl* asset) : m_pAsset(asset) {
  ++asset->m_nBusy;
  asset->m_pDocument->impl()->enterBusy();
}

AssetImpl::Busy::~Busy() {
  m_pAsset->m_pDocument->impl()->leaveBusy();
  --m_pAsset->m_nBusy;
}

boost::uuids::uuid AssetImpl::newRevision() {
  return m_pUuidGenerator ? m_pUuidGenerator->newRevisionIdentifier() : UuidGenerator::generateRandomUuid();
}

AddIn* AssetImpl::addIn() const {
  const std::string ofSubType = m_pAssetSubType ? m_pAssetSubType->addIn() : std::string();
  return AddInMgr::get()->addIn(ofSubType.empty() ? m_pAssetType->addIn() : ofSubType);
}

namespace {
// Calls the application's add-in. If the add-in reports an error or throws, the asset is created nevertheless.
template <class Step>
void callAddIn(AddIn* addIn, Object* (AddIn::*loaded)() const, Step step) {
  if (!addIn) return;
  Status status;
  if (!(addIn->*loaded)()) addIn->loadInterface(status, /*server*/ true);
  Object* const object = addIn->addInInterface();
  if (void* const answer = object ? object->isSameOrDerivedFrom(IAddInInitializeAsset::interfaceId()) : nullptr)
    catchAndAlert([&] { step(static_cast<IAddInInitializeAsset*>(answer), status); });
}
}

void AssetImpl::postCreate() {
  const Busy busy(this);
  if (!m_bSilent) {
    callAddIn(addIn(), &AddIn::addInInterface,
              [&](IAddInInitializeAsset* hook, Status& status) { hook->postCreateAsset(m_pAsset, status); });
    if (m_pAdapter) catchAndAlert([this] { m_pAdapter->createSpecialSerializers(); });
    m_bInitialized = true;
    m_pDocument->startTransacting();
    if (m_pAdapter) catchAndAlert([this] { m_pAdapter->postStartTransacting(m_pDocument->transactionMgr()); });
    const Irrevocable irrevocable;
    AssetEvent event(m_pAsset, Event::eAfter);
    AssetEventSource::get()->fireAssetCreated(&event);
  }
  for (const auto& [module, number] : m_pAssetType->maxMigratorNumbers()) m_pMigrators->maxNumbers()[module] = number;
  m_bFullyInitialized = true;
  m_bSegmentsLoaded = true;
  // Gives the document its transactor entity, if it has none.
  if (m_pAsset->isTransacting()) m_pDocument->startTransacting();
}

void AssetImpl::loaded() {
  clearChange();
  m_bOnDisk = true;
}

void AssetImpl::notifyOfHalfOpen() {
  if (m_bSilent) return;
  const Busy busy(this);
  if (m_bHidden && !m_pParentAsset)
    if (Asset* const parent = m_pDocument->findInAllAsset(fromString(m_parentAssetGuid)))
      parent->impl()->_addHiddenChild(m_pAsset);
  // The parent was deleted, so nothing else would ever make the asset visible.
  if (m_bHidden && !m_pParentAsset) makeVisible();
  callAddIn(addIn(), &AddIn::serverAddInInterface,
            [&](IAddInInitializeAsset* hook, Status& status) { hook->postLoadAsset(m_pAsset, status); });
  m_bInitialized = true;
  AssetEvent event(m_pAsset, Event::eAfter);
  AssetEventSource::get()->fireAssetHalfOpened(&event);
}

void AssetImpl::adapter(AssetAdapter* adapter) {
  if (m_pAdapter && m_pAdapter != adapter) m_pAdapter->destroy();
  m_pAdapter = adapter;
}

std::wstring AssetImpl::toString() const {
  return formatText(
      L"Asset name: %1%, type: %2%, sub-type: %3%, segments: %4%, blobs: %5%, locks: %6%, fully initialized: %7%, "
      L"hidden: %8%, migrating: %9%(",
      m_name, m_pAssetType->identifier(), m_pAssetSubType ? m_pAssetSubType->identifier() : "None", m_segments.size(),
      blobs(), m_nLockCount.load(), m_bFullyInitialized, m_bHidden, m_bMigrating.load());
}

// ---- Change state ----

void AssetImpl::markChange(EChangeType type, bool newRevision) {
  AutoSaveGate::pass(m_pDocument);
  if (type == EChangeType::eClean) return clearChange();
  const Busy busy(this);
  if (type == EChangeType::eSmudge) {
    markNeedsAutoSave();
    if (m_changeType == EChangeType::eDirty) return;
    newRevision = false;
  } else {
    if (m_pSaveContext) return m_pSaveContext->noteMark(m_pAsset, newRevision);
    // The change has already been made. So the asset gets its mark even when the application throws.
    bool onlySmudges = false;
    catchAndAlert([&] { onlySmudges = canMarkDirty() && m_pAdapter && !m_pAdapter->canDirtyAsset(); });
    if (onlySmudges) {
      type = EChangeType::eSmudge;
      newRevision = false;
    }
  }
  m_changeType = type;
  markNeedsAutoSave();
  if (newRevision) revisionGuid(this->newRevision());
  if (m_pAdapter) catchAndAlert([&] { m_pAdapter->markChange(type, newRevision); });
  m_pDocument->markChange(type, newRevision);
}

bool AssetImpl::needsAutoSave() const { return m_pDocument->impl()->backupMarks().isMarked(m_backupMark); }

void AssetImpl::markNeedsAutoSave() {
  BackupMarks& marks = m_pDocument->impl()->backupMarks();
  marks.mark(m_backupMark);
  marks.mark();
}

void AssetImpl::noteUnmarkedChange() {
  if (!m_bFullyInitialized) return;  // loading doesn't count as a change
  if (m_changeType == EChangeType::eClean) m_pDocument->impl()->noteUnmarkedChange(m_unmarkedIn);
  if (m_changeType != EChangeType::eClean || m_bPendingSave || m_pDocument->impl()->backupMarks().hasBackupBegun())
    markNeedsAutoSave();
}

void AssetImpl::noteLastingChange() {
  pendingSave(true);
  m_pDocument->impl()->noteLastingChange();
}

void AssetImpl::markHardSmudge() {
  markChange(EChangeType::eSmudge, /*newRevision*/ false);
  revisionGuid(UuidGenerator::generateRandomUuid());
}

void AssetImpl::revisionGuid(const boost::uuids::uuid& guid) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  m_revisionGuid = guid;
}

boost::uuids::uuid AssetImpl::currentRevision() const {
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  return m_revisionGuid;
}

void AssetImpl::properties(std::unordered_map<std::string, std::wstring> properties) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  m_properties = std::move(properties);
}

std::optional<std::wstring> AssetImpl::property(const std::string& key) const {
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  const auto found = m_properties.find(key);
  return found == m_properties.end() ? std::nullopt : std::optional(found->second);
}

bool AssetImpl::property(const std::string& key, const std::wstring& value) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  const auto [at, isNew] = m_properties.try_emplace(key, value);
  if (!isNew && at->second == value) return false;
  at->second = value;
  return true;
}

void AssetImpl::markMigrating() {
  markChange(EChangeType::eSmudge, /*newRevision*/ false);
  m_bMigrating = true;
}

bool AssetImpl::isDirty(bool askAdapter) const {
  return m_changeType == EChangeType::eDirty || (askAdapter && m_pAdapter && m_pAdapter->isAssetDirty());
}

bool AssetImpl::canMarkDirty() {
  return m_changeType == EChangeType::eDirty ||
         IDocMgmtHandler::notifyAssetDirtyFirstTime(m_pAsset) != IDocMgmtHandler::eCancel;
}

// ---- Hidden assets ----

bool AssetImpl::_addHiddenChild(Asset* child) {
  if (std::find(m_hiddenChildAssets.begin(), m_hiddenChildAssets.end(), child) != m_hiddenChildAssets.end()) {
    QV_CHECK(child->impl()->isHidden());
    return false;
  }
  if (!QV_CHECK(!isBelow(child))) return false;
  child->impl()->m_pParentAsset = m_pAsset;
  m_hiddenChildAssets.push_back(child);
  return true;
}

bool AssetImpl::isBelow(const Asset* other) const {
  const Asset* asset = m_pAsset;
  while (asset && asset != other) asset = asset->parentAsset();
  return asset;
}

bool AssetImpl::_removeHiddenChild(Asset* child) {
  if (std::erase(m_hiddenChildAssets, child) == 0) return false;
  child->impl()->hidden(false);
  return true;
}

void AssetImpl::hidden(bool hidden) {
  m_bHidden = hidden;
  if (!hidden) m_pParentAsset = nullptr;
}

void AssetImpl::parentAsset(Asset* parent) {
  AutoSaveGate::pass(m_pDocument);
  if (!parent || parent == m_pParentAsset || !QV_CHECK(!parent->impl()->isBelow(m_pAsset))) return;
  if (!QV_CHECK(parent->document() == m_pDocument)) return;
  if (m_pParentAsset) std::erase(m_pParentAsset->impl()->m_hiddenChildAssets, m_pAsset);
  parent->impl()->_addHiddenChild(m_pAsset);
  noteLastingChange();
}

void AssetImpl::makeVisible() {
  AutoSaveGate::pass(m_pDocument);
  if (!m_bHidden) return;
  if (!isListed()) return hidden(false);  // the asset will be visible when it comes back
  const bool isActive = m_pDocument->activeAsset() == m_pAsset;
  m_pDocument->impl()->removeAsset(m_pAsset);
  if (m_pParentAsset) m_pParentAsset->impl()->_removeHiddenChild(m_pAsset);
  hidden(false);
  m_pDocument->impl()->addAsset(m_pAsset, /*hidden*/ false);
  if (isActive) m_pDocument->activeAsset(m_pAsset);
  noteLastingChange();
}

void AssetImpl::hiddenAssets(std::vector<Asset*>& assets, bool directOnly) const {
  QV_CHECK(assets.empty());
  std::vector<const AssetImpl*> parents{this};
  for (std::size_t i = 0; i < parents.size(); ++i)
    for (Asset* const child : parents[i]->m_hiddenChildAssets) {
      assets.push_back(child);
      if (!directOnly) parents.push_back(child->impl());
    }
}

// ---- Entities whose initialization was delayed ----

void AssetImpl::addEntityToInitializeLater(const PassiveRef<Entity>& entity) {
  ScopedLock lock(lockWord(), ScopedLock::eWriter);
  if (!m_pEntitiesToInitializeLater) m_pEntitiesToInitializeLater = std::make_unique<DeferredEntities>();
  m_pEntitiesToInitializeLater->entities.insert(entity);
}

// When an entity's hook throws, the incomplete entities wait until the asset is initialized again.
void AssetImpl::finalizeInitialization() {
  if (!m_pEntitiesToInitializeLater) return;
  const std::unique_ptr<DeferredEntities> deferred = std::move(m_pEntitiesToInitializeLater);
  const auto isComplete = [](const PassiveRef<Entity>& entity) { return !entity || entity->finalizeInitialization(); };
  try {
    for (int round = 0; round < 2; ++round) std::erase_if(deferred->entities, isComplete);
  } catch (...) {
    for (const PassiveRef<Entity>& entity : deferred->entities) addEntityToInitializeLater(entity);
    throw;
  }
  for (std::size_t left = deferred->entities.size(); left > 0; --left)
    QV_ALERT("Failed to finalize initialization of entity second time");
}
}
