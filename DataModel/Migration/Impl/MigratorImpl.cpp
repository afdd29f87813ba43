#include "DataModel/Migration/Impl/MigratorImpl.h"

#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Migration/MigrationHelper.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace Qv {
namespace {
MigrationHelper* helperAround(IVisitable* node, const VisitorContext& context) {
  if (!node || node->type() != IVisitable::eMember) return nullptr;
  const auto* const member = static_cast<Member*>(node);
  if (!member->isSet(Member::eInMigrationHelper)) return nullptr;
  return reinterpret_cast<MigrationHelper*>(static_cast<char*>(context.realAddress(node)) - member->offsetToData());
}

// The innermost helper that holds the value at which the walk stands.
MigrationHelper* enclosingHelper(const VisitorContext& context) {
  MigrationHelper* helper = helperAround(context.currentTarget(), context);
  for (auto node = context.currentPath().rbegin(); !helper && node != context.currentPath().rend(); ++node)
    helper = helperAround(*node, context);
  return helper;
}
}

MigratorImpl::MigratorImpl(std::string name) : m_name(std::move(name)) {}

MigratorImpl::~MigratorImpl() {
  for (const Added& added : m_added)
    for (const StrongRef<Entity>& entity : added.entities) entity->doUninitializeMigrationHelpers();
  for (const StrongRef<Entity>& entity : m_entitiesToMigrate) entity->doUninitializeMigrationHelpers();
  deleteValueHelpers();
}

// Every object of a segment may call this, on many threads. Each write would make the other cores fetch the flag again,
// so it is written only once.
void MigratorImpl::markAsRequiredToRun() {
  if (!m_bRequiredToRun) m_bRequiredToRun = true;
}

void MigratorImpl::addEntity(const StrongRef<Entity>& entity) {
  if (QV_CHECK(entity.isNotNull())) m_added.local().entities.push_back(entity);
}

void MigratorImpl::addValueInstance(void* instance, ValueMetaType* metaType, const VisitorContext& context) {
  if (context.visitingSetOrMapMetaType()) return;
  MigrationHelper* helper = metaType->doMigrationHelper(instance);
  if (!helper) helper = enclosingHelper(context);
  Value value{instance, metaType, context.segment(), context.currentEntity(), helper != nullptr, {}};
  if (helper) {
    if (!helper->m_pSelf) helper->m_pSelf.reset(helper, [](MigrationHelper*) {});
    ++helper->m_nWaitingMigrators;
    value.helper = helper->m_pSelf;
  }
  m_added.local().values.push_back(std::move(value));
  markAsRequiredToRun();
}

// The order of references begins with the segment and the id. So the references are sorted by these first, since a full
// comparison is slow. Then each enters the set at its end.
const std::set<StrongRef<Entity>>& MigratorImpl::entitesToMigrate() {
  std::vector<std::tuple<unsigned, uint64, StrongRef<Entity>*>> sorted;
  for (Added& added : m_added)
    for (StrongRef<Entity>& entity : added.entities)
      sorted.emplace_back(entity->segment()->id(), entity->id(), &entity);
  std::stable_sort(sorted.begin(), sorted.end());
  for (const auto& [segment, id, entity] : sorted)
    m_entitiesToMigrate.insert(m_entitiesToMigrate.end(), std::move(*entity));
  for (Added& added : m_added) added.entities.clear();
  return m_entitiesToMigrate;
}

std::set<void*> MigratorImpl::valueInstancesToMigrate() {
  std::set<void*> instances;
  for (const Added& added : m_added)
    for (const Value& value : added.values)
      if (value.isThere()) instances.insert(value.instance);
  return instances;
}

void MigratorImpl::deleteValueHelpers() {
  VisitorContext context;
  for (Added& added : m_added) {
    for (Value& value : added.values) {
      MigrationHelper* const helper = value.helper.lock().get();
      if (!helper || !std::exchange(value.isWaiting, false) || --helper->m_nWaitingMigrators != 0) continue;
      context.segment(value.segment);
      value.metaType->doDeleteMigrationHelper(value.instance, context);
    }
  }
}

void MigratorImpl::forgetEntities(const std::function<bool(const Entity*)>& isForgotten) {
  const auto isToGo = [&](const StrongRef<Entity>& entity) { return isForgotten(entity.target()); };
  for (Added& added : m_added) std::erase_if(added.entities, isToGo);
  std::erase_if(m_entitiesToMigrate, isToGo);
}
}
