/*
 * Copies the entities of one segment into a temporary stream and makes clones of them in a target
 * segment, as often as they are pasted. write() saves the entities and then their blobs, and
 * addRecord() collects their original ids. A paste goes through makeClones(), readClones() and
 * finishClones(), which share m_clones: empty clones come first, then their members, then blobs
 * and hooks. The lookups in both directions depend on ascending ids in m_clones. The clones stay
 * there until handOverClones() or clearClones() takes them out.
 */
#include "DataModel/Cloning/CloningStream.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Blob/Blob.h"
#include "DataModel/Blob/Impl/BlobLists.h"
#include "DataModel/Cloning/CloneLoadVisitor.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Cloning/CloneSaveVisitor.h"
#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Commands/UnitTest.h"
#include "Platform/Streams/ZipPackage.h"
#include "Platform/Streams/ZipPart.h"

#include <algorithm>

namespace Qv {
namespace {
// The class of the clone. The adapter of the target's asset may choose a class that is derived from the copied entity's
// class.
EntityMetaType* metaTypeOfClone(EntityMetaType* written, const Segment* target) {
  AssetAdapter* const adapter = target->asset() ? target->asset()->adapter() : nullptr;
  EntityMetaType* const upgraded = adapter ? adapter->upgradeMetaType(written) : written;
  if (upgraded == written) return written;
  // A class that isn't derived from the written one is refused, since the stream holds the members
  // of the written class and the clone must have them. A null answer from the adapter falls back
  // to the written class too.
  return QV_CHECK(upgraded, "pNewEntityMetaType") && QV_CHECK(MetaType::isBaseOrSame(written, upgraded)) ? upgraded
                                                                                                         : written;
}

// Makes sure that no hook runs twice. The entities that the reader adds have ascending ids. So only entities that hooks
// have added can be there twice.
void removeRepeated(std::vector<StrongRef<Entity>>& entities) {
  const auto isOutOfOrder = [](const StrongRef<Entity>& a, const StrongRef<Entity>& b) { return a->id() >= b->id(); };
  // Strictly ascending ids leave no room for a repeat, so 5, 7, 9 returns here without building a
  // set. With 5, 9, 7, 9 the pair 9 and 7 is out of order, and the second 9 is removed below.
  if (std::adjacent_find(entities.begin(), entities.end(), isOutOfOrder) == entities.end()) return;
  std::unordered_set<const Entity*> seen;
  std::erase_if(entities, [&](const StrongRef<Entity>& entity) { return !seen.insert(entity.target()).second; });
}
}

CloningStream::CloningStream(const std::wstring& name, Segment* source, std::vector<PassiveRef<Entity>> entities)
    : ITempStream(L"DummyCloningStorage.dat", name),
      m_manager(*CloneManager::get()),
      m_name(name),
      m_pSourceSegment(source),
      m_entitiesToClone(std::move(entities)),
      m_pBlobLists(std::make_unique<BlobLists>()) {}

CloningStream::~CloningStream() = default;

// ---- Copying ----

void CloningStream::write(Status& status) {
  QV_CHECK(0 == currentPosition());
  seekToEnd();
  m_records.clear();
  CloneSaveVisitor(m_entitiesToClone, this, part()).save(status);
  catchInto(status, L"Got an unknown exception when copying blobs.", [&] {
    for (Blob* const blob : m_pBlobLists->blobs())
      if (!status.isError()) blob->save(status);
  });
  m_pBlobLists->clear();
}

// Clones point into m_records, so no record may be added while a paste has clones: the vector
// could move its elements. The binary search in cloneOf() needs the ascending ids.
void CloningStream::addRecord(const Record& record, const std::string& rootName) {
  m_records.push_back(record);
  if (!rootName.empty()) m_rootNames[record.id] = rootName;
}

bool CloningStream::onCache(const Object*) {
  Status status;
  write(status);
  return !status.isError();
}

// ---- Pasting ----

void CloningStream::makeClones(Segment* target) {
  m_pTargetSegment = target;
  m_clones.reserve(m_records.size());
  for (const Record& record : m_records) {
    EntityMetaType* const metaType = metaTypeOfClone(record.metaType, target);
    // No object of an abstract class can exist, so this record gets no clone. cloneOf() then
    // returns null for its id.
    if (metaType->isAbstract()) continue;
    StrongRef<Entity> clone = metaType->create(target, CloneManager::incrementHighestTargetEntityId(target));
    if (!QV_CHECK(clone, "!rEntity.isNull()")) continue;
    // The setter would mark the whole asset too, and then no save would write the asset.
    clone->m_bAddinMissing = metaType != record.metaType;
    m_clones.push_back({&record, std::move(clone)});
  }
  if (!m_pCloningContext->isKeepAsRootEntity()) return;
  for (const auto& [id, name] : m_rootNames) {
    Entity* const clone = cloneOf(id);
    if (clone && QV_CHECK(!target->rootEntity(name), "Another root has the name of a clone"))
      target->addRoot(clone, name);
  }
}

void CloningStream::readClones(Status& status) {
  m_refPersister.startPaste();
  CloneLoadVisitor(this, part()).load(status);
}

void CloningStream::finishClones(Status& status) {
  catchInto(status, L"Got an unknown exception after pasting entities.", [&] {
    // The blobs come first because the hooks may look them up. An error in loading them skips the
    // hooks.
    loadBlobs(status);
    if (status.isError()) return;
    m_pCloningContext->processingFinalCallbacks(false);
    processCallbacks(m_hooks);
    m_pCloningContext->processingFinalCallbacks(true);
    processCallbacks(m_finalHooks);
  });
  m_pBlobLists->clear();
  QV_CHECK(!status.isError() || UnitTestMgr::get()->runningTests(), "false || UnitTestMgr::get()->runningTests()");
}

void CloningStream::handOverClones(std::map<PassiveRef<Entity>, StrongRef<Entity>>& clones) {
  auto next = clones.end();
  // The exchange empties m_clones first, so the stream no longer finds these clones. Each
  // insertion gets the place just after the previous one as a hint, which saves searching when the
  // keys ascend. A key that is already in the map gets the new clone.
  for (Clone& clone : std::exchange(m_clones, {}))
    next = ++clones.insert_or_assign(next, PassiveRef<Entity>(m_pSourceSegment, clone.record->id),
                                     std::move(clone.entity));
}

void CloningStream::clearClones() {
  m_pCloningContext = nullptr;
  m_pTargetSegment = nullptr;
  // Clones may be destroyed here, and their observers may use the stream.
  const std::vector<Clone> clones = std::exchange(m_clones, {});
  const Hooks hooks = std::exchange(m_hooks, {}), finalHooks = std::exchange(m_finalHooks, {});
}

bool CloningStream::onRestore(Segment* target, uint64) {
  if (!QV_CHECK(m_pCloningContext)) return false;
  Status status;
  makeClones(target);
  readClones(status);
  // After a failed read no hook runs, as the clones may be only partly filled.
  if (!status.isError()) finishClones(status);
  return !status.isError();
}

// ---- Blobs ----

ZipFolder* CloningStream::blobRootFolder() { return package()->getRoot()->createFolder(m_name); }

IBlobFolder* CloningStream::blobFolder(const std::wstring& name, bool isBlobFolder, bool create) {
  if (!create) return m_pBlobLists->find(nullptr, name);
  return m_pBlobLists->findOrMake({nullptr, this}, *blobRootFolder(), name, isBlobFolder);
}

void CloningStream::loadBlobs(Status& status) {
  const ZipFolder* const root = package()->getRoot()->getFolder(m_name);
  if (!root) return;
  m_pBlobLists->load({nullptr, this}, *root);
  BlobLists::ToLoad toLoad;
  m_pBlobLists->collectAutoloaded(toLoad);
  for (std::size_t i = 0; i < toLoad.size() && !status.isError(); ++i) toLoad.load(i, status);
}

// ---- Clones and originals ----

Entity* CloningStream::cloneOf(uint64 originalId) const {
  if (m_clones.empty()) return nullptr;
  // With ids 10, 11, 12, the original 12 gives 2, which is its index. With 10, 12, 15 it also
  // gives 2, but the id there is 15, so the search below finds index 1. An id below the first one
  // wraps round to a huge unsigned number and fails the size test.
  const uint64 guess = originalId - m_clones.front().record->id;  // this is right when the ids have no gaps
  if (guess < m_clones.size() && m_clones[guess].record->id == originalId) return m_clones[guess].entity.target();
  const auto found = std::partition_point(m_clones.begin(), m_clones.end(),
                                          [&](const Clone& clone) { return clone.record->id < originalId; });
  return found != m_clones.end() && found->record->id == originalId ? found->entity.target() : nullptr;
}

// The result points into m_clones, so it is valid only until the clones are handed over or
// cleared.
const CloningStream::Clone* CloningStream::findClone(uint64 cloneId) const {
  const auto found = std::partition_point(m_clones.begin(), m_clones.end(),
                                          [&](const Clone& clone) { return clone.entity->id() < cloneId; });
  return found != m_clones.end() && found->entity->id() == cloneId ? &*found : nullptr;
}

StrongRef<Entity> CloningStream::clonedEntity(uint64 originalId) const { return cloneOf(originalId); }

StrongRef<Entity> CloningStream::clonedEntity(const PassiveRef<Entity>& original) const {
  // Ids are compared only within the source segment, since another segment may use the same number
  // for another entity.
  return original.getSegment() == m_pSourceSegment ? cloneOf(original.getEntityId()) : nullptr;
}

PassiveRef<Entity> CloningStream::originalEntity(uint64 cloneId) const {
  const Clone* const clone = findClone(cloneId);
  return clone ? PassiveRef<Entity>(m_pSourceSegment, clone->record->id) : nullptr;
}

PassiveRef<Entity> CloningStream::originalEntity(const PassiveRef<Entity>& clone) const {
  return clone.getSegment() == m_pTargetSegment ? originalEntity(clone.getEntityId()) : nullptr;
}

// ---- Hooks ----

void CloningStream::addPostClonePasteCallback(Entity* entity, bool final) {
  if (!QV_CHECK(entity)) return;
  (final ? m_finalHooks : m_hooks).entities.emplace_back(entity);
  // Both kinds of request share this set. A final request withdraws the entity's waiting normal
  // hook, and a later normal request brings it back, while the final hook stays requested.
  if (final)
    m_hooks.left.insert(entity);
  else if (!m_hooks.left.empty())
    m_hooks.left.erase(entity);
}

void CloningStream::addPostClonePasteCallback(void* value, ValueMetaType* metaType, Segment* segment, bool final) {
  (final ? m_finalHooks : m_hooks).values.push_back({value, metaType, segment});
}

// Runs the hooks, each once. A struct and its first member have the same address, so values are compared by type too.
void CloningStream::processCallbacks(Hooks& hooks) {
  while (!hooks.entities.empty() || !hooks.values.empty()) {
    // Taking the requests out first lets hooks add new ones without changing the lists that are
    // being walked.
    Hooks pass = std::exchange(hooks, {});
    // Sorting puts equal requests side by side for unique(), so the value hooks run in sorted
    // order, not in the order of the requests.
    std::sort(pass.values.begin(), pass.values.end());
    pass.values.erase(std::unique(pass.values.begin(), pass.values.end()), pass.values.end());
    // Values go before entities, so the hook of an entity finds the values of this pass already
    // changed.
    for (const ValueHook& hook : pass.values)
      hook.metaType->postClonePaste(hook.value, hook.segment, this, m_pCloningContext);
    removeRepeated(pass.entities);
    for (const StrongRef<Entity>& entity : pass.entities)
      if (!pass.left.contains(entity.target()))
        entity->metaType()->postClonePaste(entity.target(), this, m_pCloningContext);
  }
}
}
