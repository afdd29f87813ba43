/*
 * Copies entities into one stream for each source segment and pastes those streams into target
 * segments, more than once if wanted. Cut-offs and replacements are set first, then comes copy(),
 * then paste(). Each thread gets a manager of its own. The one of the UI thread learns from events
 * that an asset closes, while the others look for closed segments whenever get() hands them out. A
 * Running object spans each copy and paste: it refuses nested ones and keeps the documents busy.
 */
#include "DataModel/Cloning/CloneManager.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/Cloning/CloningStream.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Uuid.h"

#include <algorithm>
#include <list>
#include <tbb/concurrent_hash_map.h>

namespace Qv {
namespace {
// The keys are thread ids.
using TempCloneManagers = tbb::concurrent_hash_map<std::uint32_t, std::unique_ptr<CloneManager>>;

// The map is made at first use and never destroyed, so the end of the process doesn't destroy
// managers through it.
TempCloneManagers& tempCloneManagers() {
  static auto& managers = *new TempCloneManagers;
  return managers;
}

const Asset* assetOf(const Segment* segment) {
  // The manager keeps plain segment pointers that may outlive their segments. So the pointer is
  // checked before it is followed, and a closed segment gives null.
  return SegmentImpl::isLiveSegment(segment) ? segment->asset() : nullptr;
}

std::size_t typeOrder(const Segment* segment) {
  if (!segment->asset()) return 0;
  const auto& types = segment->asset()->segmentTypesInOrder();
  // The order is the index in the asset's list. A type that isn't in the list gets the list's size
  // and so comes last, while a segment without an asset gets 0 and comes first.
  return std::find(types.begin(), types.end(), segment->segmentType()->velkornType()) - types.begin();
}

bool compareSegmentTypeOrder(const Segment* a, const Segment* b) { return typeOrder(a) < typeOrder(b); }

void alertOfDuplicates(std::vector<PassiveRef<Entity>>& entities) {
  // Equal entities must be neighbours for adjacent_find: 7, 3, 7 becomes 3, 7, 7. The list stays
  // sorted for the caller, and duplicates are reported but not removed.
  if (!std::is_sorted(entities.begin(), entities.end())) std::sort(entities.begin(), entities.end());
  QV_CHECK(std::adjacent_find(entities.begin(), entities.end()) == entities.end(),
           "std::find(entityRefs.begin(), entityRefs.end(), rEntity) == entityRefs.end()");
}

// Loads the segment, since its used ids must be known before clones get theirs. Also deletes the redo history: nothing
// may be redone after new entities have come.
void prepareTarget(Segment* target, Status& status) {
  Asset* const asset = target->asset();
  if (!asset) return;
  if (!target->isBulkLoaded()) asset->fullyInitializeIfNeeded(status);
  if (TransactionMgr* const mgr = asset->transactionMgr()) mgr->trimRedo();
}
}

// Marks a copy or a paste as running. At its end, even after an exception, the streams forget the context and the
// clones.
class CloneManager::Running {
public:
  explicit Running(CloneManager& manager) : m_manager(manager) { manager.m_bRunning = true; }
  Running(const Running&) = delete;
  Running& operator=(const Running&) = delete;
  ~Running() {
    // m_bRunning falls last, so a copy or paste that is started while the clones and locks are
    // being released is still refused.
    for (const auto& stream : m_streams) stream->clearClones();
    for (Asset* const asset : m_lockedAssets) asset->releaseLock(m_lock);
    m_manager.m_bRunning = false;
  }

  // Keeps hooks from closing the segment's asset or document. Asset locks may be counted only on the UI thread.
  void keepOpen(const Segment* segment) {
    if (!assetOf(segment)) return;
    m_busyDocuments.emplace_back(segment->document()->impl());
    // The list gets one entry for each lock, not for each asset. If two segments of one asset are
    // kept open, the asset is locked twice and the destructor releases it twice.
    if (OS::platformIsUIThread()) m_lockedAssets.emplace_back(segment->asset())->addLock(m_lock);
  }

  const Streams& takeStreams(CloningContext& context) {
    // This copy of the list shares ownership of the streams. If a hook clears the manager in the
    // middle of the work, the streams live on until this object ends.
    m_streams = m_manager.m_cloningStreams;
    for (const auto& stream : m_streams) stream->cloningContext(&context);
    return m_streams;
  }

private:
  const std::wstring m_lock = L"CloneManager";  // made early, since the destructor must not run out of memory
  CloneManager& m_manager;
  Streams m_streams;
  std::list<DocumentImpl::Busy> m_busyDocuments;
  std::vector<Asset*> m_lockedAssets;
};

// ---- The managers ----

// The manager of the UI thread is never destroyed, since assets may close until the process ends. Only this manager
// subscribes to the events: assets close on the UI thread, while the managers of other threads may be in the middle of
// a copy or a paste.
CloneManager* CloneManager::get() {
  // The static local subscribes the manager exactly once, at the first call on the UI thread.
  if (OS::platformIsUIThread()) {
    static CloneManager* const manager = [] {
      auto* const made = new CloneManager;
      AssetEventSource::get()->subscribe(made);
      return made;
    }();
    return manager;
  }
  TempCloneManagers::accessor found;
  // insert() returns true only for a new key, so a manager is made at the thread's first call and
  // found again later. The accessor locks just the map entry, and only until this method returns;
  // the manager itself stays where it is.
  if (tempCloneManagers().insert(found, OS::platformThreadId())) found->second = std::make_unique<CloneManager>();
  found->second->letGoOfClosed();
  return found->second.get();
}

void CloneManager::clearOfThread() {
  // The thread's entry is looked up first, since get() would otherwise make a manager only to
  // clear it.
  if (OS::platformIsUIThread() || tempCloneManagers().count(OS::platformThreadId())) get()->clear();
}

// Call this only when no other thread uses its manager or the map: clear() of this map must not
// run beside other operations, and pointers that get() gave to worker threads become invalid.
void CloneManager::clearTempCloneManagers() { tempCloneManagers().clear(); }

uint64 CloneManager::incrementHighestTargetEntityId(Segment* target) {
  return target->impl()->_getAndIncrementNextAvailableId();
}

// ---- Cut-offs and replacements ----

void CloneManager::clearIfCopied() {
  // Cut-offs and replacements must be set before copy(). If a copy is still held, a new setting
  // belongs to the next one, so the old copy goes together with its own cut-offs and replacements.
  if (!QV_CHECK(m_entitiesToBeCloned.empty(), "false")) clear();
}

void CloneManager::setCutOff(const PassiveRef<Entity>& entity) {
  clearIfCopied();
  m_cutOffs.push_back(entity);
  // The set answers isCutOff() quickly, while the list keeps the order in which the cut-offs were
  // given.
  m_cutOffSet.insert(entity);
}

bool CloneManager::isCutOff(const StrongRef<Entity>& entity) const {
  return !m_cutOffSet.empty() && m_cutOffSet.contains(entity);
}

void CloneManager::replaceReference(const PassiveRef<Entity>& entity, const StrongRef<Entity>& replacement,
                                    CloningContext* context) {
  clearIfCopied();
  // A null replacement is stored as well. It means that references to the entity become null,
  // which differs from having no entry.
  m_replacedReferencesMap[entity] = replacement.target();
  if (!context) return;
  CloningContext::RelatedEntities ofEntity, ofReplacement;
  context->relatedEntitiesToClone(entity, ofEntity);
  if (replacement) context->relatedEntitiesToClone(replacement, ofReplacement);
  // The related entity is replaced along with the entity only if there is exactly one, in one
  // segment. Otherwise the entry made above stays the only one.
  if (!QV_CHECK(ofEntity.size() == 1, "false") || ofEntity.begin()->second.size() != 1) return;
  // The replacement must offer a single counterpart, too. If its first segment lists two related
  // entities, the choice would be ambiguous, so the related entity is replaced by null.
  const bool hasOneCandidate = !ofReplacement.empty() && ofReplacement.begin()->second.size() == 1;
  m_replacedReferencesMap[ofEntity.begin()->second.front()] =
      hasOneCandidate ? ofReplacement.begin()->second.front().target() : nullptr;
}

// True with a null replacement means that the reference is to be dropped; false means that it has
// no replacement, and then `replacement` is left unchanged.
bool CloneManager::replacingEntity(const PassiveRef<Entity>& entity, StrongRef<Entity>& replacement) const {
  const auto found = m_replacedReferencesMap.find(entity);
  if (found == m_replacedReferencesMap.end()) return false;
  replacement = found->second;
  return true;
}

// ---- Copying ----

bool CloneManager::copy(const std::vector<PassiveRef<Entity>>& entities, CloningContext& context) {
  if (!QV_CHECK(!m_bRunning)) return false;
  // The hooks may change entities, so backups must be stopped. On the UI thread this is done before the copy begins: it
  // may fire events, and a receiver might clear this manager.
  if (OS::platformIsUIThread()) AutoSaveGate::pass(nullptr);
  Running running(*this);
  Status status;
  catchInto(status, L"Got an unknown exception when copying entities.", [&] {
    makeStreams(entities, context);
    // All sources are kept open before the first stream is written, since writing one segment may
    // run hooks that affect another.
    for (const auto& stream : m_cloningStreams) {
      const Segment* const source = stream->sourceSegment();
      if (assetOf(source)) AutoSaveGate::pass(source->document());
      running.keepOpen(source);
    }
    for (const auto& stream : running.takeStreams(context))
      if (!status.isError()) stream->write(status);
  });
  if (!status.isError()) return true;
  AppLogMgr::appLogEx(AppLogMgr::eFailure, status.toString(), "Qv::CloneManager::copy");
  // The cut-offs and replacements stay. But the list of entities is empty now, so paste() refuses
  // until a copy succeeds.
  forgetCopy();
  return false;
}

void CloneManager::makeStreams(const std::vector<PassiveRef<Entity>>& entities, CloningContext& context) {
  CloningContext::RelatedEntities bySegment;
  std::vector<Segment*> segments;
  std::vector<PassiveRef<Entity>> given, related, clonedAsOthers;
  const auto add = [&](const PassiveRef<Entity>& entity, std::vector<PassiveRef<Entity>>& list) {
    if (!QV_CHECK(entity.isNotNull())) return false;
    // bySegment collects the entities of each segment, and `segments` remembers the order in which
    // the segments first appeared.
    const auto [ofSegment, isNew] = bySegment.try_emplace(entity.getSegment());
    if (isNew) segments.push_back(entity.getSegment());
    ofSegment->second.push_back(entity);
    list.push_back(entity);
    if (entity->cloneAsMetaType()) clonedAsOthers.push_back(entity);
    return true;
  };
  for (const PassiveRef<Entity>& entity : entities) {
    if (!add(entity, given)) continue;
    CloningContext::RelatedEntities ofEntity;
    // Related entities are taken one level deep: they aren't asked for related entities of their
    // own.
    context.relatedEntitiesToClone(entity, ofEntity);
    for (const auto& [segment, others] : ofEntity)
      for (const PassiveRef<Entity>& other : others) add(other, related);
  }
  forgetCopy();  // comes late, because `entities` may be the list of the previous copy
  // The given entities come first and the related ones after them. If A and B are given and X is
  // related to A, the list is A, B, X.
  std::move(related.begin(), related.end(), std::back_inserter(given));
  m_entitiesToBeCloned = std::move(given);
  m_clonedAsOthers = std::move(clonedAsOthers);

  // The sort is stable, so segments with the same position keep the order of their first
  // appearance.
  std::stable_sort(segments.begin(), segments.end(), compareSegmentTypeOrder);
  for (Segment* const segment : segments) {
    alertOfDuplicates(bySegment[segment]);
    m_cloningStreams.push_back(std::make_shared<CloningStream>(fromUuid(UuidGenerator::generateRandomUuid()), segment,
                                                               std::move(bySegment[segment])));
    // The map holds plain pointers, and m_cloningStreams owns the streams. So both must be filled
    // and emptied together.
    m_segmentToCloningStreamMap[segment] = m_cloningStreams.back().get();
  }
}

CloningStream* CloneManager::cloningStreamForSourceSegment(const Segment* segment) const {
  const auto found = m_segmentToCloningStreamMap.find(segment);
  return found == m_segmentToCloningStreamMap.end() ? nullptr : found->second;
}

// ---- Pasting ----

bool CloneManager::paste(const SegmentMap& segments, EntityMap& clones, CloningContext& context) {
  if (!QV_CHECK(!m_bRunning) || !QV_CHECK(!m_entitiesToBeCloned.empty(), "false")) return false;
  const wchar_t* const unknownException = L"Got an unknown exception when pasting entities.";
  Status status;
  bool isPasted = false;
  // If _paste() throws, isPasted stays false. The context is prepared in a separate call, so that
  // this happens after a failed paste as well. An error from that second call is logged but
  // doesn't change the result.
  catchInto(status, unknownException, [&] { isPasted = _paste(segments, context, clones, status); });
  catchInto(status, unknownException, [&] { context.prepareForNextPaste(); });
  if (status.isError()) AppLogMgr::appLogEx(AppLogMgr::eFailure, status.toString(), "Qv::CloneManager::paste");
  return isPasted;
}

void CloneManager::mapRelatedSegments(const CloningContext& context) {
  for (Segment* const related : context.relatedSegmentsCloned()) {
    // A related segment gets its target through a sibling, which is another mapped segment of the
    // same source asset. If S1 and S2 share an asset and S1 goes to asset T, then S2 goes to T's
    // segment of the same type as S2. Without a sibling it isn't mapped here.
    const auto sibling = std::find_if(m_segmentMap.begin(), m_segmentMap.end(), [&](const auto& entry) {
      return entry.first != related && assetOf(entry.second) && assetOf(related) &&
             assetOf(entry.first) == assetOf(related);
    });
    if (sibling == m_segmentMap.end()) continue;
    Segment* const target = sibling->second->asset()->segment(related->segmentType()->velkornType());
    if (QV_CHECK(target, "pRelatedClonedSeg")) m_segmentMap[related] = target;
  }
}

bool CloneManager::_paste(const SegmentMap& segments, CloningContext& context, EntityMap& clones, Status& status) {
  m_segmentMap = segments;
  mapRelatedSegments(context);
  // These checks come before anything is changed. They report through the alert and not through
  // the status, so paste() returns false without a log entry for them.
  for (const auto& [source, target] : m_segmentMap)
    if (!QV_CHECK(cloningStreamForSourceSegment(source),
                  "m_segmentToCloningStreamMap.find(pSrcSegment) != m_segmentToCloningStreamMap.end()") ||
        !QV_CHECK(SegmentImpl::isLiveSegment(target)))
      return false;

  Running running(*this);
  // The pairs follow the order of the streams, not of the map, so the order of segment types from
  // makeStreams() holds for the paste. Streams whose source isn't mapped are left out.
  std::vector<std::pair<CloningStream*, Segment*>> pairs;
  for (const auto& stream : running.takeStreams(context))
    if (const auto found = m_segmentMap.find(stream->sourceSegment()); found != m_segmentMap.end())
      pairs.emplace_back(stream.get(), found->second);
  // Each step runs for all pairs before the next step begins, and after an error the remaining
  // steps are skipped.
  const auto forEachPair = [&](const auto& step) {
    for (const auto& [stream, target] : pairs)
      if (!status.isError()) step(*stream, target);
  };
  forEachPair([&](CloningStream&, Segment* target) { running.keepOpen(target); });
  forEachPair([&](CloningStream&, Segment* target) { prepareTarget(target, status); });
  // All clones in all targets exist before the first is read, so a reference into another copied
  // segment can already be resolved to its clone.
  forEachPair([&](CloningStream& stream, Segment* target) { stream.makeClones(target); });
  forEachPair([&](CloningStream& stream, Segment*) { stream.readClones(status); });
  forEachPair([&](CloningStream& stream, Segment*) { stream.finishClones(status); });
  // This comes last, so an error in an earlier step adds nothing to `clones`. It must also happen
  // before `running` ends, because that makes the streams forget their clones.
  forEachPair([&](CloningStream& stream, Segment*) { stream.handOverClones(clones); });
  return !status.isError();
}

// Gives null when the original's segment isn't part of the copy. The streams know their clones
// only until the paste ends.
StrongRef<Entity> CloneManager::clonedEntity(const PassiveRef<Entity>& original) const {
  const CloningStream* const stream = cloningStreamForSourceSegment(original.getSegment());
  return stream ? stream->clonedEntity(original) : nullptr;
}

PassiveRef<Entity> CloneManager::originalEntity(const PassiveRef<Entity>& clone) const {
  // Several source segments may go to the same target. So the target alone doesn't identify the
  // stream; it must also know the id as one of its clones.
  for (const auto& stream : m_cloningStreams)
    if (stream->targetSegment() == clone.getSegment() && stream->isClonedEntity(clone.getEntityId()))
      return stream->originalEntity(clone);
  return nullptr;
}

// ---- Forgetting ----

void CloneManager::forgetCopy() {
  // Cut-offs, replacements and the segment map are kept here, since makeStreams() calls this while
  // they are needed for the new copy.
  m_entitiesToBeCloned.clear();
  m_clonedAsOthers.clear();
  m_segmentToCloningStreamMap.clear();
  m_cloningStreams.clear();
}

void CloneManager::clear() {
  // Only these entities need the reset. The other copied entities may belong to another thread by now.
  for (const PassiveRef<Entity>& entity : m_clonedAsOthers)
    if (Entity* const target = entity.target()) target->cloneAsMetaType(nullptr);
  // The loop above must run first, because this empties m_clonedAsOthers.
  forgetCopy();
  m_cutOffs.clear();
  m_cutOffSet.clear();
  m_segmentMap.clear();
  // A replacement may be destroyed here, and its observers may call the manager.
  const EntityMap replacements = std::exchange(m_replacedReferencesMap, {});
}

void CloneManager::letGoOf(const Asset* asset) {
  const bool isSource = std::any_of(m_cloningStreams.begin(), m_cloningStreams.end(),
                                    [&](const auto& stream) { return assetOf(stream->sourceSegment()) == asset; });
  const bool hasReplacement =
      std::any_of(m_replacedReferencesMap.begin(), m_replacedReferencesMap.end(),
                  [&](const auto& entry) { return entry.second && entry.second->asset() == asset; });
  // Without a source or a replacement the copy is of no use, so everything goes. If the asset was
  // only a target, just its entries in the segment map go, and the copy can still be pasted
  // elsewhere.
  if (isSource || hasReplacement) clear();
  std::erase_if(m_segmentMap, [&](const auto& entry) { return assetOf(entry.second) == asset; });
}

// A worker's manager gets no events. So when it is used, it forgets everything that the UI thread has closed since.
void CloneManager::letGoOfClosed() {
  // A running copy or paste still uses the streams and the map, so nothing may be dropped under it
  // when a hook calls get().
  if (m_bRunning) return;
  const auto isClosed = [](const Segment* segment) { return !SegmentImpl::isLiveSegment(segment); };
  const bool lacksSource = std::any_of(m_cloningStreams.begin(), m_cloningStreams.end(),
                                       [&](const auto& stream) { return isClosed(stream->sourceSegment()); });
  const bool lacksReplacement =
      std::any_of(m_replacedReferencesMap.begin(), m_replacedReferencesMap.end(),
                  [&](const auto& entry) { return entry.second && isClosed(entry.second->segment()); });
  if (lacksSource || lacksReplacement) clear();
  std::erase_if(m_segmentMap, [&](const auto& entry) { return isClosed(entry.second); });
}

void CloneManager::forgetAsset(const Asset* asset) {
  // This reaches only the manager of the calling thread, and it doesn't make one if the thread has
  // none.
  if (OS::platformIsUIThread() || tempCloneManagers().count(OS::platformThreadId())) get()->letGoOf(asset);
}

// An undo may bring back an asset that is marked for deletion. So its copy is kept until the asset closes.
void CloneManager::assetClosing(AssetEvent* event) {
  const Asset* const asset = event->asset();
  if (asset && event->timing() != Event::eBefore && !asset->isMarkedForDelete()) letGoOf(asset);
}

// The same rule holds as for closing: a marked asset keeps its copy, and one without the mark is
// let go of once the eBefore stage is over.
void CloneManager::assetDeleting(AssetEvent* event) { assetClosing(event); }
}
