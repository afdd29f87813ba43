#include "Bench/Cloning.h"

#include "Bench/Bench.h"
#include "Bench/SampleEntity.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/Document/Document.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/Transactions/TransactionMgr.h"

#include <vector>

namespace Qv::Bench {
// The entity of the other benches with a post-paste hook.
class PastedEntity : public SampleEntity {
  QV_ENTITY_CLASS(PastedEntity)

public:
  PastedEntity(Segment* segment, const StrongRef<SampleEntity>& next) : SampleEntity(segment, next) {
    initializeMemberSetIfNeeded();
  }
  PastedEntity(Segment* segment, uint64 id) : SampleEntity(segment, id) { initializeMemberSetIfNeeded(); }
  static inline std::size_t s_hooks = 0;
};
QV_IMPLEMENT_ENTITY_CLASS(PastedEntity, SampleEntity, "", "Bench.PastedEntity", 0)

void PastedEntity::initializeMemberSet(std::uint32_t, MemberSet*) {
  static struct : DataModelCallback {
    void onPostClonePaste(Entity*, CloningStream*, CloningContext*) override { ++s_hooks; }
  } callback;
  callback.performPostClonePaste();
  s_metaType()->dataModelCallback(&callback);
}

namespace {
double middleOf(std::vector<double> times) {
  std::sort(times.begin(), times.end());
  return times[times.size() / 2];
}

// Makes chains of 16 entities, as in the other benches, and returns their tops, which are roots.
std::vector<PassiveRef<Entity>> makeChains(Segment* segment, unsigned count) {
  std::vector<PassiveRef<Entity>> tops;
  for (unsigned made = 0; made < count;) {
    StrongRef<SampleEntity> next;
    for (const unsigned end = std::min(made + 16, count); made < end; ++made)
      next = created(new PastedEntity(segment, next));
    segment->addRoot(next, std::to_string(made));
    tops.emplace_back(next);
  }
  return tops;
}

// Times a paste. It is undone afterwards, outside the measured time.
double timePaste(Segment* source, Segment* target, CloningContext& context, std::size_t expected) {
  TransactionMgr* const mgr = target->asset()->transactionMgr();
  CloneManager::EntityMap clones;
  PastedEntity::s_hooks = 0;
  mgr->start(L"Paste", L"Bench", Change::eIdentified, {}, {});
  const double time = seconds([&] { CloneManager::get()->paste({{source, target}}, clones, context); });
  if (clones.size() != expected || PastedEntity::s_hooks != expected) throw Exception(L"The paste is not whole.");
  clones.clear();
  mgr->abort(/*handOverChildren*/ false);
  return time;
}
}

void timeCopyAndPaste(unsigned int entities) {
  const SampleSegment sample;
  Segment* const source = sample.primarySegment();
  Asset* const other = Asset::create(sample.document(), L"Other", sample.asset()->assetType());
  Segment* const target = Segment::create(other, source->segmentType());
  const std::vector<PassiveRef<Entity>> tops = makeChains(source, entities);
  source->addRoot(created(new PastedEntity(source, nullptr)), "one");
  const PassiveRef<Entity> one = source->rootEntity("one");
  sample.asset()->startTransacting();
  other->startTransacting();

  CloningContext context;
  std::vector<double> copies, pastes, ones;
  for (int run = 0; run < 5; ++run) {
    copies.push_back(seconds([&] { CloneManager::get()->copy(tops, context); }));
    pastes.push_back(timePaste(source, target, context, entities));
    CloneManager::get()->clear();
  }
  for (int run = 0; run < 1001; ++run) {
    const double copy = seconds([&] { CloneManager::get()->copy({one}, context); });
    ones.push_back(copy + timePaste(source, source, context, 1));
  }
  report("copy", middleOf(copies));
  report("paste", middleOf(pastes));
  report("one", middleOf(ones));
}
}
