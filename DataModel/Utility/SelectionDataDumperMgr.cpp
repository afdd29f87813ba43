/*
 * Maps interface ids to dumpers. The map compares the addresses of the ids, so registering and
 * asking must use the same UniqueString object.
 */
#include "DataModel/Utility/SelectionDataDumperMgr.h"

#include "DataModel/entity/Entity.h"
#include "Platform/Objects/InterfaceOf.h"

namespace Qv {
SelectionDataDumperMgr::SelectionDataDumperMgr() {
  registerDumper(Entity::interfaceId(), QvEntitySelectionDumper::get());
}

SelectionDataDumperMgr* SelectionDataDumperMgr::get() {
  // Never deleted, so it can still be used while static objects are destroyed at exit.
  static auto* const manager = new SelectionDataDumperMgr;
  return manager;
}

SelectionDataDumper* SelectionDataDumperMgr::queryDumper(const UniqueString* id) const {
  const auto found = m_dumpers.find(id);
  return found == m_dumpers.end() ? nullptr : found->second;
}

SelectionDataDumper* SelectionDataDumperMgr::queryDumper(StrongRef<Selection> selection) const {
  if (!selection) return nullptr;
  // A dumper for the selection's own class wins, even when the selection leads to an entity.
  if (SelectionDataDumper* const own = queryDumper(selection->getInterfaceId())) return own;
  const auto* const logical = interfaceOf<LogicalSelection>(selection.target());
  const bool selectsEntity = logical && interfaceOf<Entity>(logical->logicalPath().leaf());
  return selectsEntity ? queryDumper(Entity::interfaceId()) : nullptr;
}
}
