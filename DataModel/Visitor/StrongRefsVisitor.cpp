/*
 * Each call of refsOf() makes a fresh walk from one entity and gathers in m_refs both the
 * references that the direct way reports through onStrongRef() and those held by value holders.
 */
#include "DataModel/Visitor/StrongRefsVisitor.h"

#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/ValueHolder.h"

namespace Qv {
StrongRefsVisitor::StrongRefsVisitor() {
  context().isUndoRedoOrAbort(true);  // the walk for an undo includes the most members
  // The walk reports references but must not go on into their targets.
  followStrongRefs(false);
  findsStrongRefs();
}

const std::vector<StrongRefBase*>& StrongRefsVisitor::refsOf(Entity* entity) {
  m_refs.clear();
  segment(entity->segment());
  visitOnly(Entity::extractIVisitable(entity));
  return m_refs;
}

VisitorResult StrongRefsVisitor::onVisit(ValueHolder* holder, bool returnPass) {
  if (!returnPass && holder->meta() && holder->meta()->isStrongRef() && holder->value())
    onStrongRef(static_cast<StrongRefBase*>(holder->value()));
  return {};
}
}
