/*
 * Fills segments from their stored data and then brings the entities to life in fixed steps, so
 * that no hook meets a half-loaded neighbour. Reading comes first, with blobs beside the segments;
 * then references are settled, events are fired, and the hooks of entities, values and members
 * run, followed by segment migration. The steps communicate through the lists in m_pending, which
 * are emptied as they are worked off, and through a Status whose first error stops the later
 * steps. On failure, the entities are released and the event that ends a load isn't fired.
 */
#include "DataModel/MultiThread/SegmentDataLoader.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Blob/Impl/BlobLists.h"
#include "DataModel/Document/Document.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Refs/WrongTargetRemover.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/SegmentEvents.h"
#include "DataModel/Utility/ValidateDereference.h"
#include "DataModel/Visitor/SetMapVisitorWithLambda.h"
#include "DataModel/Visitor/StrongRefsVisitor.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/GlobalEntityObserver.h"
#include "DataModel/entity/Impl/EntitySubjects.h"
#include "DataModel/entity/ValueHolder.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Parallel.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Time.h"
#include "Platform/Events/Tasks.h"

#include <algorithm>
#include <iterator>
#include <tuple>
#include <unordered_map>
#include <unordered_set>

namespace Qv {
namespace {
// Runs the post-load hook of one entity. An exception ends up in the status instead of leaving a
// worker thread, and the alert adds the name of the entity's type, which the status alone may
// lack.
void postLoad(Entity* entity, Status& status) {
  const Utility::ValidateDereferenceDuringEntityLoad guard(/*enable*/ true, entity);
  if (!catchInto(status, L"Got an unknown exception when doing post loading segment.",
                 [&] { entity->metaType()->postLoadSegment(entity); }))
    QV_ALERT(formatText(L"Error from %1%: %2%", entity->metaType()->name(), status.toString()));
}

// Finds the values that an entity holds now, and registers them for their hooks.
class ValueHookFinder : public Visitor {
public:
  // The visit stays within the entity that it was started for. Without this, it would go on into
  // entities that are owned through strong references.
  ValueHookFinder() { followStrongRefs(false); }
  ~ValueHookFinder() override = default;
  bool wantsIntrinsicCollectionElementVisits() const override { return false; }
  bool needVisitedCheck() const override { return false; }

private:
  // Registers on the return pass only, so that a value that is visited on the way in and on the
  // way back is registered once. A null meta or a member that isn't a value type is passed over.
  VisitorResult note(MemberMetaType* meta, void* value, bool returnPass) {
    if (returnPass && meta && meta->isValueType())
      static_cast<ValueMetaType*>(meta)->registerForLaterHooks(value, visitorContext());
    return {};
  }
  VisitorResult onVisit(ValueHolder* holder, bool returnPass) override {
    return note(holder->meta(), holder->value(), returnPass);
  }
  VisitorResult onVisit(NestedMember* member, bool returnPass) override {
    return note(member->meta(), member->data(), returnPass);
  }
  VisitorResult onVisit(Member* member, bool returnPass) override {
    return note(member->meta(), member->realAddress(visitorContext()), returnPass);
  }
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity*, bool) override { return {}; }
};

// Sharing isn't worth it for a few entities, since it takes longer to wake the workers than to read them.
bool isWorthSharing(const std::vector<Segment*>& segments) {
  // Counts the entities of all segments together: 256 are still read on the calling thread, 257
  // are shared. A single large segment therefore counts as much as many small ones.
  std::size_t entities = 0;
  for (const Segment* const segment : segments) entities += segment->impl()->entityPositions().size();
  return entities > 256;
}

// Sorts by the key and keeps one item for each key: the keys 3, 1, 3 become 1, 3. The sort is
// needed because std::unique removes only neighbours, and since it is stable, the item that was
// registered first survives.
template <class Item, class Key>
void sortOnce(std::vector<Item>& items, Key key) {
  std::stable_sort(items.begin(), items.end(), [&](const Item& a, const Item& b) { return key(a) < key(b); });
  const auto isSame = [&](const Item& a, const Item& b) { return key(a) == key(b); };
  items.erase(std::unique(items.begin(), items.end(), isSame), items.end());
}
}

// Makes this loader known to its segments, where their readers find it, until the end of the scope.
class SegmentDataLoader::Attachment {
public:
  // Keeps a reference to the loader's own list, not a copy. The list must not change while the
  // attachment exists, which is why load() drops dead segments only after this scope.
  explicit Attachment(SegmentDataLoader* loader) : m_segments(loader->m_segments) {
    for (Segment* const segment : m_segments) segment->impl()->setSegmentDataLoader(loader);
  }
  // A receiver or a hook may have closed a segment meanwhile, so each pointer is checked before it
  // is used.
  ~Attachment() {
    for (const Segment* const segment : m_segments)
      if (SegmentImpl::isLiveSegment(segment)) segment->impl()->setSegmentDataLoader(nullptr);
  }
  Attachment(const Attachment&) = delete;
  Attachment& operator=(const Attachment&) = delete;

private:
  const std::vector<Segment*>& m_segments;
};

// Null, transient and already loaded segments are left out here, so the later steps need no checks
// for them. If nothing remains, the steps run over empty lists.
SegmentDataLoader::SegmentDataLoader(const std::vector<Segment*>& segments, bool multiThreaded)
    : m_bMultiThreaded(multiThreaded) {
  std::copy_if(segments.begin(), segments.end(), std::back_inserter(m_segments),
               [](const Segment* segment) { return segment && !segment->isTransient() && !segment->isBulkLoaded(); });
}

void SegmentDataLoader::load(Status& status) {
  AutoSaveGate::pass(nullptr);
  static const UniqueString* const timer = UniqueString::find("SegmentDataLoader::load", true);
  const Clock clock(timer);
  const Utility::LocaleSwitchToClassic locale;
  ScopedStatusMerger loading(status);
  // Takes the event as a pointer to a member function, so that the events before and after the
  // load share the check for closed segments.
  const auto fire = [this](void (SegmentEventSource::*event)(SegmentEvent*), Event::ETiming timing) {
    for (Segment* const segment : m_segments) {
      if (!SegmentImpl::isLiveSegment(segment)) continue;  // after the load, receivers of one segment may close another
      SegmentEvent segmentEvent(segment, timing);
      segmentEvent.immediateFiringOnNonUIThread(true);
      (SegmentEventSource::get()->*event)(&segmentEvent);
    }
  };
  {
    // The scope ends before the final event. Its receivers thus find segments that no longer point
    // to this loader, and may start loads of their own.
    const Attachment attachment(this);
    for (const Segment* const segment : m_segments) segment->impl()->prepareSegmentMigrators();
    fire(&SegmentEventSource::firePreSegmentLoad, Event::eBefore);
    loadSegments(loading);
    // References come before events and hooks, since receivers and hooks may follow them and must
    // not reach an entity of a wrong class.
    if (!loading.isError()) settleReferences();
    if (!loading.isError()) fireEntitiesRead();
    if (!loading.isError()) processCallbacks(loading);
    if (!loading.isError()) processSegmentMigrate(loading);
  }
  if (!loading.isError()) return fire(&SegmentEventSource::firePostSegmentLoad, Event::eAfter);
  releaseLoadedData();
}

// Undoes a failed load.
void SegmentDataLoader::releaseLoadedData() {
  // Goes first, since the strong references in these lists would keep entities alive beyond their
  // release.
  m_pending.clear();
  std::erase_if(m_segments, [](const Segment* segment) { return !SegmentImpl::isLiveSegment(segment); });
  SegmentImpl::releaseEntities(m_segments);
}

// Runs on the calling thread, one segment after the other, when all hooks are done. The first
// error leaves the remaining segments unmigrated, and load() then releases all of them.
void SegmentDataLoader::processSegmentMigrate(Status& status) const {
  static const UniqueString* const timer = UniqueString::find("Qv::SegmentDataLoader::processSegmentMigrate", true);
  const Clock clock(timer);
  for (auto segment = m_segments.begin(); segment != m_segments.end() && !status.isError(); ++segment) {
    const Utility::ValidateDereferenceDuringSegmentLoad guard(/*enable*/ true, *segment);
    (*segment)->impl()->segmentMigrateIfNeed(status);
  }
}

// The status tells which file has failed, since an assembly also loads its parts.
void SegmentDataLoader::loadSegment(Segment* segment, Status& status) {
  IIdleHandler::tick();
  catchInto(status, L"Got an unknown exception when loading segment.", [&] { segment->loadBulk(status); });
  // Warnings alone don't add the text about the file. On an error, it is appended to the cause
  // that loadBulk has reported.
  if (!status.isError()) return;
  const Document* const document = segment->document();
  const std::wstring& path = document->originalPath();
  status.addError(formatText(L"The asset %1% of %2% could not be loaded.", segment->asset()->name(),
                             path.empty() ? document->displayName() : path));
}

// Blobs that are loaded with their assets are made side by side with the segments, since the post-load hooks of
// entities need them.
void SegmentDataLoader::loadSegments(Status& status) const {
  BlobLists::ToLoad blobs;
  // Several segments can belong to one asset, and its blobs must be collected only once.
  std::unordered_set<const Asset*> assets;
  for (const Segment* const segment : m_segments)
    if (assets.insert(segment->asset()).second) segment->asset()->impl()->ownBlobLists().collectAutoloaded(blobs);
  const std::size_t count = m_segments.size() + blobs.size();
  // Segments and blobs share one range of indexes, with the segments first. With 3 segments and 2
  // blobs, the count is 5, and index 3 means blob 0.
  const auto loadItem = [&](std::size_t i, Status& itemStatus) {
    if (i < m_segments.size())
      loadSegment(m_segments[i], itemStatus);
    else
      blobs.load(i - m_segments.size(), itemStatus);
  };
  // Blobs count as worth sharing whatever their size, so the number of entities matters only when
  // there are none.
  if (!m_bMultiThreaded || count < 2 || (blobs.size() == 0 && !isWorthSharing(m_segments))) {
    const Utility::ValidateDereferenceDuringEntityLoad guard(/*enable*/ true, nullptr);
    for (std::size_t i = 0; i < count && !status.isError(); ++i) loadItem(i, status);
    return;
  }
  // Each item has its own status, so that workers never write to the same one. They are merged in
  // the order of the items, which keeps the messages independent of the timing of the threads.
  std::vector<Status> statuses(count);
  const ParallelComputingOpScopedLock parallel;
  parallelFor(IndexRange(0, count), "_segmentDataLoader", [&](const IndexRange& range) {
    for (std::size_t i = range.begin(); i != range.end(); ++i) {
      loadItem(i, statuses[i]);
      // Ends only the range of this worker. Other ranges may go on, so several errors can be
      // reported.
      if (statuses[i].isError()) break;
    }
  });
  for (const Status& one : statuses) status += one;
}

// Settles references that were read before the segment of their target was there. Afterwards each strong reference owns
// its target, whichever thread was faster, and no reference names an entity of a wrong class. On the thread of a
// backup, reading a reference leaves it pending, so its target is set explicitly.
void SegmentDataLoader::settleReferences() {
  StrongRefsVisitor visitor;
  // Only a reference within the document that already finds its target is set. The call to
  // xSegRef() relies on the check of isXSeg() before it.
  for (const StrongRef<Entity>& owner : take(&Pending::ownersOfPendingRefs))
    for (StrongRefBase* const ref : visitor.refsOf(owner.target()))
      if (const RefCounted* const target = ref->get(); target && ref->isXSeg() && !ref->xSegRef()->isInterDocument())
        ref->setTarget(target);
  // The owners are gathered first and visited afterwards, so an entity with several wrong
  // references is visited once, and nothing is removed while the checks still run. A target that
  // its segment doesn't have isn't treated as wrong.
  std::unordered_set<Entity*> misled;
  for (Segment* const segment : m_segments)
    for (const SegmentImpl::UncheckedRef& ref : segment->impl()->takeUncheckedRefs())
      if (Entity* const target = segment->impl()->_entity(ref.targetId);
          target && ref.owner && !ref.acceptsTarget(target))
        misled.insert(ref.owner.target());
  for (Entity* const owner : misled) WrongTargetRemover(owner).visit();
}

// Fires the events of all segments, beginning with what others refer to: an asset comes after those that it references,
// and its segments come in the reverse order of the asset's type.
void SegmentDataLoader::fireEntitiesRead() const {
  // Serves first to list each asset once, and gets the real places after the sort.
  std::unordered_map<const Asset*, std::size_t> assetPlaces;
  std::vector<Asset*> assets;
  for (const Segment* const segment : m_segments)
    if (assetPlaces.try_emplace(segment->asset()).second) assets.push_back(segment->asset());
  QV_CHECK(AssetUtil::sortAssets(assets));
  std::unordered_map<const Segment*, std::size_t> segmentPlaces;
  for (std::size_t i = 0; i < assets.size(); ++i) {
    assetPlaces[assets[i]] = i;
    // The numbers run on over all assets, but are compared only within one. Two assets with two
    // listed segments each get 1, 2 and 3, 4, and the descending sort below fires 4, 3, 2, 1.
    // Unlisted segments come last within their asset.
    for (const Segment* const segment : assets[i]->segmentsInOrder())
      segmentPlaces.emplace(segment, segmentPlaces.size() + 1);  // segments that the type doesn't list have the place 0
  }

  // Sorts a copy, since the other steps keep to the order of m_segments.
  std::vector<Segment*> segments = m_segments;
  std::stable_sort(segments.begin(), segments.end(), [&](const Segment* a, const Segment* b) {
    return std::pair(assetPlaces[a->asset()], segmentPlaces[a]) > std::pair(assetPlaces[b->asset()], segmentPlaces[b]);
  });
  for (Segment* const segment : segments) {
    SegmentEvent event(segment, Event::eAfter);
    SegmentEventSource::get()->fireEntitiesReadFromStream(&event);
  }
}

// Moves one kind of item out of all pending lists and leaves these empty. A caller that repeats
// this until nothing comes back also handles what hooks have registered in the meantime. No worker
// may be adding items during the call.
template <class Item>
std::vector<Item> SegmentDataLoader::take(std::vector<Item> Pending::*items) {
  std::vector<Item> all;
  for (Pending& pending : m_pending) {
    all.insert(all.end(), std::make_move_iterator((pending.*items).begin()),
               std::make_move_iterator((pending.*items).end()));
    (pending.*items).clear();
  }
  return all;
}

// Works from entities to values to members. Each kind is repeated in rounds until its hooks
// register no more of it.
void SegmentDataLoader::processCallbacks(Status& status) {
  for (Segment* const segment : m_segments) EntitySubjects::subscribeWaitingIn(segment);
  // The segment belongs to the key, so that equal identifiers in two segments remain two entities.
  const auto entityKey = [](const StrongRef<Entity>& r) { return std::tuple(r->id(), r->segment()); };
  for (auto entities = take(&Pending::entities); !entities.empty(); entities = take(&Pending::entities)) {
    sortOnce(entities, entityKey);
    processEntities(entities, status);
    if (status.isError()) return;
    // Observers get an entity only when the hooks of its whole round have succeeded.
    for (const StrongRef<Entity>& entity : entities) GlobalEntityObserver::observeIfEnabled(entity.target());
  }
  ValueHookFinder finder;
  // Must precede the rounds for values, which then pick up what the finder registers here.
  for (const StrongRef<Entity>& owner : take(&Pending::ownersOfConvertedValues)) {
    finder.segment(owner->segment());
    finder.visitOnly(Entity::extractIVisitable(owner.target()));
  }
  status += finder.visitorStatus();
  if (status.isError()) return;
  for (auto values = take(&Pending::values); !values.empty(); values = take(&Pending::values)) {
    // The address alone isn't enough: an object and its first member can share one, and both need
    // their hook.
    sortOnce(values, [](const Value& value) { return std::pair(value.value, value.type); });
    const bool isDone =
        catchInto(status, L"Got an unknown exception when doing post loading segment for value instances.", [&] {
          for (const Value& value : values) value.type->postLoadSegment(value.value, value.segment);
        });
    if (!isDone) return;
  }
  const auto memberKey = [](const MemberOfEntity& m) {
    return std::tuple(m.owner.getEntityId(), m.owner.getSegment(), m.memberId, m.type);
  };
  for (auto members = take(&Pending::members); !members.empty(); members = take(&Pending::members)) {
    sortOnce(members, memberKey);
    const bool isDone =
        catchInto(status, L"Got an unknown exception when doing post loading asset for value instances.",
                  [&] { std::for_each(members.begin(), members.end(), processMember); });
    if (!isDone) return;
  }
  // After an early return, the owners stay until releaseLoadedData() clears m_pending.
  for (Pending& pending : m_pending) pending.owners.clear();
}

// A subscription changes two entities, so all subscriptions are restored before several threads run the hooks.
void SegmentDataLoader::processEntities(const std::vector<StrongRef<Entity>>& entities, Status& status) const {
  const bool areRestored = catchInto(status, L"Got an unknown exception when restoring subscriptions.",
                                     [&] { EntitySubjects::restoreSubscriptions(entities); });
  if (!areRestored) return;
  if (!m_bMultiThreaded) {
    for (auto i = entities.begin(); i != entities.end() && !status.isError(); ++i) postLoad(i->target(), status);
    return;
  }
  // With a status of its own, the alert of a failing entity shows only that entity's messages.
  std::vector<Status> statuses(entities.size());
  const ParallelComputingOpScopedLock parallel;
  parallelFor(IndexRange(0, entities.size()), "postSegmentLoad", [&](const IndexRange& range) {
    for (std::size_t i = range.begin(); i != range.end(); ++i) {
      postLoad(entities[i].target(), statuses[i]);
      if (statuses[i].isError()) break;
    }
  });
  for (const Status& one : statuses) status += one;
}

// Whether the value is of the type itself. A value of a derived type is registered under that derived type.
static bool isExactly(const MemberMetaType* type, const IVisitable* value) {
  // The kind of the value decides the cast, so only nested members and members may be passed.
  return type == (value->type() == IVisitable::eNestedMember ? static_cast<const NestedMember*>(value)->meta()
                                                             : static_cast<const Member*>(value)->meta());
}

// Handles the member itself through postProcess, and then the values that it holds as a set or
// map.
void SegmentDataLoader::processMember(const MemberOfEntity& member) {
  if (!QV_CHECK(!member.owner.isNull())) return;
  SetMapVisitorWithLambda visitor(
      member.owner, member.memberId, member.type,
      [](void* p, MemberMetaType* meta, const VisitorContext& context) { return meta->postProcess(p, context), true; },
      [&](void* value, ValueMetaType* type, const VisitorContext& context) {
        // A value in a collection of another member has a different holder identifier and is
        // skipped, as is one outside any set or map.
        const Member* const holder = context.setOrMapMember();  // all other values have had their hook already
        if (holder && holder->id() == member.memberId && isExactly(type, context.currentTarget()))
          type->postLoadSegment(value, context.segment());
        return true;
      });
  // References are not followed, so the hooks run only for values inside the owner.
  visitor.followStrongRefs(false);
  visitor.followPassiveRefs(false);
  visitor.visit();
  QV_CHECK(visitor.visitorStatus().isOk());
}
}
