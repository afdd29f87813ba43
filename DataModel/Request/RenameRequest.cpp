/*
 * Sorts the targets when the request is made, and renames them when it runs. Both make() functions
 * split them into entities, which each run looks up again through a PassiveRef, and other objects,
 * which are kept as plain pointers.
 */
#include "DataModel/Request/RenameRequest.h"

#include "DataModel/entity/Entity.h"
#include "Platform/Objects/InterfaceOf.h"

namespace Qv {
using DataModel::IRenameTarget;

RenameRequest* RenameRequest::make(Asset* asset, const std::vector<ObjectPath>& paths,
                                   const std::vector<std::wstring>& names) {
  auto* const request = new RenameRequest(asset, names);
  request->m_targets.reserve(paths.size());
  for (const ObjectPath& path : paths) {
    const Entity* const entity = interfaceOf<Entity>(path.leaf());
    // A leaf that is neither still takes a slot with two nulls, so that the later names keep their
    // positions.
    request->m_targets.push_back({entity, entity ? nullptr : interfaceOf<IRenameTarget>(path.leaf())});
  }
  return request;
}

RenameRequest* RenameRequest::make(Asset* asset, std::vector<IRenameTarget*> targets,
                                   const std::vector<std::wstring>& names) {
  auto* const request = new RenameRequest(asset, names);
  request->m_targets.reserve(targets.size());
  for (IRenameTarget* const target : targets) {
    const Entity* const entity = interfaceOf<Entity>(target);
    // False when the target is only a helper of the entity.
    const bool isEntity = interfaceOf<IRenameTarget>(entity) == target;
    request->m_targets.push_back(isEntity ? Target{entity, nullptr} : Target{nullptr, target});
  }
  return request;
}

void RenameRequest::onExecute(Status& status) {
  Request::onExecute(status);
  if (m_targets.size() != m_names.size()) return;
  for (std::size_t i = 0; i < m_names.size(); ++i) {
    const Entity* const entity = m_targets[i].entity.getTarget();
    if (entity && entity->isScheduledForDeletion()) continue;
    // The slot of an entity has no other target. So if the entity is gone, this yields null and
    // the name is skipped.
    IRenameTarget* const target = entity ? interfaceOf<IRenameTarget>(entity) : m_targets[i].other;
    if (target && target->canRename()) target->rename(m_names[i]);
  }
}
}
