/*
 * Walks through the clones of a stream and fills each from its record. load() sets the current
 * record and starts the visit; the onVisit() overrides then read through that record's meta type
 * and decide how deep the visit goes.
 */
#include "DataModel/Cloning/CloneLoadVisitor.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"

namespace Qv {
CloneLoadVisitor::CloneLoadVisitor(CloningStream* cloningStream, const IBinaryReadStream* part)
    : BulkLoadVisitor(cloningStream->targetSegment()), m_pCloningStream(cloningStream), m_pPart(part) {
  context().isCloning(true);
  context().tempStream(cloningStream);
  readsDirectlyFrom(part);
}

// A clone may belong to a class that is derived from the copied entity's class. Then only the members of the copied
// entity's class are read.
void CloneLoadVisitor::load(Status& status) {
  for (const CloningStream::Clone& clone : m_pCloningStream->clones()) {
    Entity* const entity = clone.entity.target();
    m_pRecord = clone.record;
    // Each record is found by its own position, so the previous clone needn't have read its record
    // to the end.
    m_pPart->seek(m_pRecord->position);
    const bool isUpgraded = entity->metaType() != m_pRecord->metaType;
    if (isUpgraded) entity->cloneAsMetaType(m_pRecord->metaType);
    visitOnly(Entity::extractIVisitable(entity));
    // The reset comes before the error check, so a failed read doesn't leave the temporary type on
    // the clone.
    if (isUpgraded) entity->cloneAsMetaType(nullptr);
    if (visitorStatus().isError()) break;
  }
  status += visitorStatus();
}

VisitorResult CloneLoadVisitor::onVisit(Entity* entity, bool returnPass) {
  if (!returnPass) {
    m_pRecord->metaType->load(entity, m_pPart, visitorContext());
    return m_pRecord->isHeaderOnly ? VisitorResult(VisitorResult::eSkipChildren) : VisitorResult();
  }
  m_pRecord->metaType->postLoad(entity, m_pPart, visitorContext());
  if (entity->metaType()->needsPostClonePaste()) m_pCloningStream->addPostClonePasteCallback(entity, /*final*/ false);
  return {};
}

VisitorResult CloneLoadVisitor::onVisit(Member* member, bool returnPass) {
  // The member itself is still read; eNoFollowOnClone only stops the visit from going on to its
  // children.
  const VisitorResult result = BulkLoadVisitor::onVisit(member, returnPass);
  return member->isSet(Member::eNoFollowOnClone) ? VisitorResult(VisitorResult::eSkipChildren) : result;
}
}
