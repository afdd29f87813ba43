/*
 * Keeps a stack of edits for each context document, with the innermost edit at the back, and
 * beside it the context assets, document locks, unsaved contexts and import paths. An edit begins
 * with a push and ends with a pop, and events are fired around both. The mutex guards this state
 * but is free while events are fired, since receivers may call back or even end the edit; the code
 * therefore checks the state again afterwards. The document events remove whatever belongs to a
 * closed document, because the stacks and lists hold plain pointers.
 */
#include "DataModel/Utility/EIPMgr.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/AutoSave/EIPAssociativeOption.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Utility/EIPSessionEventSource.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Objects/InterfaceOf.h"

#include <algorithm>
#include <mutex>

namespace Qv {
namespace {
// With several matching assets the first one counts. Null stands for no document as well as for no
// such asset.
const Asset* designAsset(const Document* document) {
  if (!document) return nullptr;
  const std::vector<Asset*> assets = document->findAssets("OrvidaAssetType", /*includeSubTypes*/ true);
  return assets.empty() ? nullptr : assets.front();
}

// Gives one slot for each object of the path, empty for an object that isn't an entity. The
// indices thus match those of the path, which activeEIPComponentObjectPath relies on.
std::vector<std::optional<PassiveRef<Entity>>> entitiesOf(const ObjectPath& path) {
  std::vector<std::optional<PassiveRef<Entity>>> entities;
  for (const Object* const object : path.stack()) {
    const Entity* const entity = interfaceOf<Entity>(object);
    entities.push_back(entity ? std::optional(PassiveRef<Entity>(entity)) : std::nullopt);
  }
  return entities;
}

// Here a document that is still opening counts as open, too.
bool isOpen(const Document* document) { return DocumentMgr::get()->isValid(document, /*acceptOpening*/ true); }
}

EIPMgr& EIPMgr::get() {
  // Created at the first call, and subscribed to the document events from then on.
  static EIPMgr manager;
  return manager;
}

EIPMgr::EIPMgr() { DocumentEventSource::get()->subscribe(this); }

// The remaining locks are abandoned, not released: that could close a document, and at unload the application's types
// are gone.
EIPMgr::~EIPMgr() {
  DocumentEventSource::get()->unsubscribe(this);
  for (auto& [context, locks] : m_locks)
    for (Lock<Document>& lock : locks) lock.setTarget(nullptr);
}

// ---- Edits ----

void EIPMgr::activateEditingAsset(const Document* context, const Asset* asset, const std::vector<Asset*>& contextAssets,
                                  const std::wstring& environmentKey, const ObjectPath& componentPath) {
  if (!QV_CHECK(context && asset)) return;
  EditingAssetEvent before(context, asset);
  before.objectPath(componentPath);
  // Copied once the path is set, so both events carry it, and before the first is fired, so
  // nothing that a receiver does to that one shows up in the second.
  EditingAssetEvent after = before;
  const EIPEditingEntry entry{asset, environmentKey, componentPath, entitiesOf(componentPath),
                              EIPAssociativeOption::associativeEIP()};
  // The push comes before the first event, so receivers already find the new edit when they ask.
  // If the asset is already the innermost one, this raises an alert and the events are fired all
  // the same.
  QV_CHECK(pushEditingAsset(context, entry, contextAssets), "false");
  AssetEventSource::get()->firePreEditingAssetActivated(&before);
  if (isEditingAsset(asset) && isOpen(context))
    AssetEventSource::get()->fireEditingAssetActivated(&after);  // isn't fired when a receiver has ended the edit
}

void EIPMgr::deactivateEditingAsset(const Document* context) {
  const Asset* const asset = editingAsset(context);
  EditingAssetEvent before(context, asset);
  EditingAssetEvent after = before;
  // The state is compared with this one later, rather than required to be open, so an edit can
  // also be ended when its context wasn't open to begin with.
  const bool wasOpen = isOpen(context);
  AssetEventSource::get()->firePreEditingAssetDeactivated(&before);
  // A receiver may have ended the edit, or closed one of its documents.
  if (editingAsset(context) != asset || isOpen(context) != wasOpen) return;
  // Popped between the two events: receivers of the first still see the edit, those of the second
  // no longer do.
  popEditingAssetFor(context);
  AssetEventSource::get()->fireEditingAssetDeactivated(&after);
}

// False when the innermost edit is of the same asset. Its context assets are replaced even then.
bool EIPMgr::pushEditingAsset(const Document* context, EIPEditingEntry entry,
                              const std::vector<Asset*>& contextAssets) {
  const std::lock_guard lock(m_mutex);
  m_contextAssets[entry.asset] = contextAssets;
  // This may create an empty stack, but then the push below fills it. No empty stack may stay in
  // the map, since innermost takes the last entry without a test.
  std::list<EIPEditingEntry>& stack = m_editingStacks[context];
  if (!stack.empty() && stack.back().asset == entry.asset) return false;
  stack.push_back(std::move(entry));
  m_bAnyEdit = true;
  return true;
}

void EIPMgr::popEditingAssetFor(const Document* context) {
  const std::lock_guard lock(m_mutex);
  const auto stack = m_editingStacks.find(context);
  if (stack == m_editingStacks.end()) return;
  // Copied first, because pop_back destroys the entry that holds it.
  const Asset* const asset = stack->second.back().asset;
  stack->second.pop_back();
  if (stack->second.empty()) m_editingStacks.erase(stack);
  // The same asset may be edited in several contexts. If P is edited in A and in B, ending the
  // edit in A keeps its context assets, and ending the one in B drops them.
  const auto editsAsset = [asset](const auto& other) {
    return std::ranges::find(other.second, asset, &EIPEditingEntry::asset) != other.second.end();
  };
  if (std::ranges::none_of(m_editingStacks, editsAsset)) m_contextAssets.erase(asset);
  m_bAnyEdit = !m_editingStacks.empty();
}

void EIPMgr::clearEditingAssetFor(const Document* context) {
  while (isEditInPlaceSessionActive(context)) popEditingAssetFor(context);
  // Locked only now, since popEditingAssetFor takes the same mutex, which can't be locked twice by
  // one thread.
  const std::lock_guard lock(m_mutex);
  if (m_requirementSnapshot) m_requirementSnapshot->erase(context);
}

// The caller must hold the mutex, and may use the pointer only as long as it does.
const EIPMgr::EIPEditingEntry* EIPMgr::innermost(const Document* context) const {
  const auto stack = m_editingStacks.find(context);
  return stack == m_editingStacks.end() ? nullptr : &stack->second.back();
}

const Asset* EIPMgr::editingAsset(const Document* context) const {
  // While nothing is edited, this answers without waiting for the mutex.
  if (!m_bAnyEdit) return nullptr;
  const std::shared_lock lock(m_mutex);
  const EIPEditingEntry* const entry = innermost(context);
  return entry ? entry->asset : nullptr;
}

std::wstring EIPMgr::environmentKey(const Document* context) const {
  const std::shared_lock lock(m_mutex);
  const EIPEditingEntry* const entry = innermost(context);
  return entry ? entry->environmentKey : std::wstring();
}

ObjectPath EIPMgr::activeEIPComponentObjectPath(const Document* context) const {
  const std::lock_guard lock(m_mutex);  // exclusive, since a reference may change when it is read
  const EIPEditingEntry* const entry = innermost(context);
  if (!entry) return {};
  ObjectPath path;
  // Objects that aren't entities are taken from the stored path as they are. Entities go through
  // their references, so that a deleted one is noticed instead of being used through an old
  // pointer.
  for (std::size_t i = 0; i < entry->componentPath.size(); ++i) {
    Object* object = entry->componentPath.stack()[i];
    if (const auto& reference = entry->componentEntities[i]) {
      Entity* const entity = reference->target();
      // One missing entity makes the whole path empty; a shortened path would point to a different
      // component.
      if (!entity || entity->isScheduledForDeletion()) return {};
      object = entity;
    }
    path.push(object);
  }
  path.leafQualifier(entry->componentPath.leafQualifier());
  path.leafClientType(entry->componentPath.leafClientType());
  return path;
}

// The keys of m_contextAssets serve as the set of edited assets: a push adds the asset, and the
// pop of its last edit removes it. Outer edits count, too.
bool EIPMgr::isEditingAsset(const Asset* asset) const {
  const std::shared_lock lock(m_mutex);
  return m_contextAssets.contains(asset);
}

const Asset* EIPMgr::contextAsset(const Asset* asset) const {
  if (!m_bAnyEdit) return nullptr;
  std::shared_lock lock(m_mutex);
  // Only the innermost edit of each context is compared, so an asset whose edit is covered by
  // another one gives null.
  for (const auto& [key, stack] : m_editingStacks)
    if (stack.back().asset == asset) {
      // The key is copied so that the mutex can be released before designAsset calls the document.
      // The iteration must not go on after that.
      const Document* const context = key;
      lock.unlock();
      return designAsset(context);
    }
  return nullptr;
}

const std::vector<Asset*>& EIPMgr::orderedContextAssets(const Asset* asset) const {
  const std::shared_lock lock(m_mutex);
  // Throws std::out_of_range for an asset that isn't edited, so isEditingAsset has to hold. The
  // reference outlasts the lock: the caller must be done with it before the edit ends or is
  // activated again.
  return m_contextAssets.at(asset);
}

// ---- Associativity ----

bool EIPMgr::associativeEIPEdit(const Document* context) const {
  const Asset* asset = nullptr;
  bool ownFlag = false;
  std::optional<int> requirement;
  // What is needed is copied under the lock, since the entry may be gone once it is released.
  if (const std::shared_lock lock(m_mutex); const EIPEditingEntry* const entry = innermost(context)) {
    asset = entry->asset;
    ownFlag = entry->associative;
    if (m_requirementSnapshot && m_requirementSnapshot->contains(context))
      requirement = m_requirementSnapshot->at(context);
  }
  // Without an edit the general option applies.
  if (!asset) return EIPAssociativeOption::associativeEIP();
  if (!requirement) {
    // Computed with the mutex free, because this calls into other code.
    requirement = static_cast<int>(EIPAssociativeOption::hasAssociativeModeRequirement(designAsset(context), asset));
    const std::lock_guard lock(m_mutex);
    // Meanwhile the edit may have ended or the snapshot may have been switched off, so both are
    // checked again. If another thread has stored a value by now, emplace keeps that one.
    if (m_requirementSnapshot && innermost(context)) m_requirementSnapshot->emplace(context, *requirement);
  }
  // 0 leaves the choice to the edit's own flag, 1 demands associative, and any other value forbids
  // it: with the flag set and a requirement of 2 the result is false.
  return *requirement == 0 ? ownFlag : *requirement == 1;
}

void EIPMgr::associativeEIPEdit(const Document* context, bool associative) {
  {
    const std::lock_guard lock(m_mutex);
    const auto stack = m_editingStacks.find(context);
    // Without an edit, or when the flag already has this value, nothing changes and no event is
    // fired.
    if (stack == m_editingStacks.end() || stack->second.back().associative == associative) return;
    stack->second.back().associative = associative;
  }
  EIPSessionEvent event(context);
  EIPSessionEventSource::get()->fireEIPSessionAssociativityChange(&event);
}

void EIPMgr::enableAssociativeRequirementSnapshot(bool enable) {
  const std::lock_guard lock(m_mutex);
  // Old values are dropped in both cases, so switching the snapshot on again starts with an empty
  // one. While it is off, the requirement is computed at each question.
  m_requirementSnapshot.reset();
  if (enable) m_requirementSnapshot.emplace();
}

// ---- What the application keeps here ----

void EIPMgr::addEIPLock(Document* context, Document* locked) {
  if (!QV_CHECK(context && context != locked)) return;  // such a lock would never be released
  const std::lock_guard lock(m_mutex);
  // Another call for the same document adds another lock, and all of them last until the context
  // closes.
  m_locks[context].emplace_back(locked);
}

unsigned EIPMgr::eipLocksOn(const Document* document) const {
  const std::shared_lock lock(m_mutex);
  unsigned count = 0;
  // Locks are counted, not contexts: two held for A and one held for B make 3.
  for (const auto& [context, locks] : m_locks) count += std::ranges::count(locks, document, &Lock<Document>::target);
  return count;
}

// The locks are released only when the mutex is free: a release may close a document, and the close calls this manager.
void EIPMgr::releaseLocksOf(Document* context) {
  std::unique_lock lock(m_mutex);
  // Takes the whole entry out of the map without destroying its locks. They go with `handles` at
  // the end of the method, when the mutex has been unlocked.
  const auto handles = m_locks.extract(context);
  lock.unlock();
}

void EIPMgr::docsHasUnsavedCtxChanges(Document* document) {
  const std::lock_guard lock(m_mutex);
  // The mark lasts until the document is saved or closed, or until it is removed by a direct call.
  m_unsavedContexts.insert(document);
}

bool EIPMgr::hasUnsavedCtxChanges(Document* document) const {
  const std::shared_lock lock(m_mutex);
  return m_unsavedContexts.contains(document);
}

void EIPMgr::removeDocFromUnsavedCtxList(Document* document) {
  const std::lock_guard lock(m_mutex);
  m_unsavedContexts.erase(document);
}

void EIPMgr::addO3zImportFilePath(const std::wstring& path) {
  const std::lock_guard lock(m_mutex);
  // An equal path is entered again, so it stays known until it has been removed as often as it was
  // added.
  m_importedArchives.insert(path);
}

bool EIPMgr::isO3zImportFilePath(const std::wstring& path) const {
  const std::shared_lock lock(m_mutex);
  return m_importedArchives.contains(path);
}

void EIPMgr::removeO3zImportFilePath(const std::wstring& path) {
  const std::lock_guard lock(m_mutex);
  m_importedArchives.extract(path);  // removes one of several equal paths
}

Asset* EIPMgr::designAssetInActiveDocument() const {
  const std::shared_lock lock(m_mutex);
  return m_pActiveDesignAsset;
}

void EIPMgr::updateActiveDocumentDesignAsset(Document* document) {
  // The first asset of the document is taken. No document, or one without assets, clears the
  // pointer.
  Asset* const asset = document && document->assets() != 0 ? document->asset(0u) : nullptr;
  const std::lock_guard lock(m_mutex);
  m_pActiveDesignAsset = asset;
}

// ---- The end of documents and assets ----

template <class IsGone>
void EIPMgr::forgetAssets(IsGone isGone) {
  const std::lock_guard lock(m_mutex);
  for (auto& [context, stack] : m_editingStacks) {
    // Removes matching edits at any depth of the stack, not just the innermost.
    const auto ended = stack.remove_if([&](const EIPEditingEntry& entry) { return isGone(entry.asset); });
    // The remembered requirement belonged to an edit that may be gone, so it has to be computed
    // anew.
    if (ended != 0 && m_requirementSnapshot) m_requirementSnapshot->erase(context);
  }
  // Restores the rule that no stack in the map is empty; innermost would otherwise read the end of
  // an empty list.
  std::erase_if(m_editingStacks, [](const auto& stack) { return stack.second.empty(); });
  m_bAnyEdit = !m_editingStacks.empty();
  std::erase_if(m_contextAssets, [&](const auto& list) { return isGone(list.first); });
  // The asset may also be listed as a context asset for edits that go on, so it is taken out of
  // their lists.
  for (auto& [edited, contextAssets] : m_contextAssets) std::erase_if(contextAssets, isGone);
  if (isGone(m_pActiveDesignAsset)) m_pActiveDesignAsset = nullptr;
}

void EIPMgr::forgetAsset(const Asset* gone) {
  // Compares addresses without looking into the asset.
  forgetAssets([gone](const Asset* asset) { return asset == gone; });
}

// Releases the locks here, too: the event before a close is fired only by the application.
void EIPMgr::documentClosed(DocumentEvent* event) {
  Document* const document = event->document();
  // First the edits made in this document's context end, whichever document their assets belong
  // to. The next step then ends edits of its own assets in other contexts.
  clearEditingAssetFor(document);
  // The null test is needed because forgetAssets also asks about the active design asset, which
  // may be null.
  forgetAssets([document](const Asset* asset) { return asset && asset->document() == document; });
  removeDocFromUnsavedCtxList(document);
  releaseLocksOf(document);
}

// Releases the locks while the document is still there. documentClosed then finds none left, which
// does no harm.
void EIPMgr::documentPreClose(DocumentEvent* event) { releaseLocksOf(event->document()); }
void EIPMgr::documentSaved(DocumentEvent* event) { removeDocFromUnsavedCtxList(event->document()); }
void EIPMgr::documentPostActivate(DocumentEvent* event) { updateActiveDocumentDesignAsset(event->document()); }
}
