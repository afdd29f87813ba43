#include "DataModel/Transactor/Impl/RunningReplays.h"

#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/Impl/OwnerCircles.h"

#include <algorithm>
#include <memory>

namespace Qv {
constinit thread_local DataModelTransactor::RunningReplays* DataModelTransactor::RunningReplays::s_here = nullptr;

void DataModelTransactor::RunningReplays::start() {
  if (!s_here) s_here = new RunningReplays;
  ++s_here->m_nReplays;
}

// Dying entities release others, which may die at once now.
void DataModelTransactor::RunningReplays::end() {
  if (--s_here->m_nReplays != 0) return;
  const std::unique_ptr<RunningReplays> ended(std::exchange(s_here, nullptr));
  ended->destroyEntities();
  ended->destroyCircles();
}

void DataModelTransactor::RunningReplays::hold(const StrongRef<Entity>& entity) {
  if (!s_here || entity->m_bHeldByTransactor) return;
  entity->m_bHeldByTransactor = true;
  s_here->m_held.push_back(entity);
}

void DataModelTransactor::RunningReplays::noteScheduled(const Entity* entity) {
  if (s_here) s_here->m_scheduled.emplace_back(entity->segment(), entity->id());
}

void DataModelTransactor::RunningReplays::letGoOf(const Asset* asset) {
  if (!s_here) return;
  std::vector<StrongRef<Entity>>& held = s_here->m_held;
  const auto first = std::stable_partition(held.begin(), held.end(),
                                           [=](const StrongRef<Entity>& entity) { return entity->asset() != asset; });
  const std::vector<StrongRef<Entity>> ended(first, held.end());  // Their ends may have others held.
  held.erase(first, held.end());
  for (const StrongRef<Entity>& entity : ended) entity->m_bHeldByTransactor = false;
}

void DataModelTransactor::RunningReplays::destroyEntities() {
  for (const StrongRef<Entity>& entity : m_held) entity->m_bHeldByTransactor = false;
  m_held.clear();
}

// An entity that was scheduled and that still lives is held by the application, or by a circle of owners.
void DataModelTransactor::RunningReplays::destroyCircles() const {
  std::vector<Entity*> survivors;
  do {
    survivors.clear();
    for (const auto& [segment, id] : m_scheduled) {
      Entity* const entity = SegmentImpl::isLiveSegment(segment) ? segment->impl()->_entity(id) : nullptr;
      if (entity && entity->isScheduledForDeletion()) survivors.push_back(entity);
    }
  } while (!survivors.empty() && breakOwnerCircles(survivors));
}
}
