#include "DataModel/MultiThread/SegmentDataLoader.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Visitor/SetMapVisitorWithLambda.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include <algorithm>
#include <iterator>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>
#include <tuple>

namespace Qv {
namespace {
// Runs one step; false when it threw.
template <class Step>
bool guarded(Status& status, const wchar_t* unknown, Step&& step) {
  try {
    step();
    return true;
  } catch (const std::exception& e) {
    status.add(StatusCode::makeError(e));
  } catch (...) {
    status.addError(unknown);
  }
  return false;
}

void postLoad(Entity* pEntity, Status& status) {
  guarded(status, L"Got an unknown exception when doing post loading segment.",
          [&] { pEntity->metaType()->postLoadSegment(pEntity); });
}

template <class Item, class Key>
void sortOnce(std::vector<Item>& items, Key key) {
  std::stable_sort(items.begin(), items.end(), [&](const Item& a, const Item& b) { return key(a) < key(b); });
  const auto isSame = [&](const Item& a, const Item& b) { return key(a) == key(b); };
  items.erase(std::unique(items.begin(), items.end(), isSame), items.end());
}
}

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

void SegmentDataLoader::processCallbacks(Status& status) {
  const auto entityKey = [](const StrongRef<Entity>& r) { return std::tuple(r->id(), r->segment()); };
  for (auto entities = take(&Pending::entities); !entities.empty(); entities = take(&Pending::entities)) {
    sortOnce(entities, entityKey);
    processEntities(entities, status);
    if (status.isError()) return;
  }
  for (auto values = take(&Pending::values); !values.empty(); values = take(&Pending::values)) {
    sortOnce(values, [](const Value& value) { return value.pValue; });
    const bool isDone =
        guarded(status, L"Got an unknown exception when doing post loading segment for value instances.", [&] {
          for (const Value& value : values) value.pType->postLoadSegment(value.pValue, value.pSegment);
        });
    if (!isDone) return;
  }
  const auto memberKey = [](const MemberOfEntity& m) {
    return std::tuple(m.owner.getEntityId(), m.owner.getSegment(), m.memberId, m.pType);
  };
  for (auto members = take(&Pending::members); !members.empty(); members = take(&Pending::members)) {
    sortOnce(members, memberKey);
    const bool isDone =
        guarded(status, L"Got an unknown exception when doing post loading asset for value instances.",
                [&] { std::for_each(members.begin(), members.end(), processMember); });
    if (!isDone) return;
  }
}

void SegmentDataLoader::processEntities(const std::vector<StrongRef<Entity>>& entities, Status& status) const {
  if (!m_bMultiThreaded) {
    for (auto i = entities.begin(); i != entities.end() && !status.isError(); ++i) postLoad(i->target(), status);
    return;
  }
  std::vector<Status> statuses(entities.size());
  tbb::this_task_arena::isolate([&] {  // a waiting thread must not start on another batch in here
    tbb::parallel_for(tbb::blocked_range<std::size_t>(0, entities.size()), [&](const auto& range) {
      const bool isWorker = !OS::platformIsUIThread();
      if (isWorker) OS::platformThreadSetName("postSegmentLoad");
      for (std::size_t i = range.begin(); i != range.end(); ++i) {
        postLoad(entities[i].target(), statuses[i]);
        if (statuses[i].isError()) break;
      }
      if (isWorker) OS::platformThreadSetName("");
    });
  });
  for (const Status& one : statuses) status += one;
}

void SegmentDataLoader::processMember(const MemberOfEntity& member) {
  if (!QV_CHECK(!member.owner.isNull())) return;
  SetMapVisitorWithLambda visitor(
      member.owner, member.memberId, member.pType,
      [](void* p, MemberMetaType* pMeta, const VisitorContext& context) {
        return pMeta->postProcess(p, context), true;
      },
      [](void* p, ValueMetaType* pType, const VisitorContext& context) {
        return pType->postLoadSegment(p, context.segment()), true;
      });
  visitor.followStrongRefs(false);
  visitor.followPassiveRefs(false);
  visitor.visit();
  QV_CHECK(visitor.visitorStatus().isOk());
}
}
