/*
 * Collects what the start entities reach within one segment, lets the classes prepare their
 * entities, and then writes one record for each visited entity. The stream learns the position of
 * a record just before its data is written. Visiting an entity also hands its related entities to
 * the streams of their segments, so saving one stream can give work to others.
 */
#include "DataModel/Cloning/CloneSaveVisitor.h"

#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/Cloning/CloningStream.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/Visitor/ReachableEntitiesVisitor.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"

namespace Qv {
CloneSaveVisitor::CloneSaveVisitor(const std::vector<PassiveRef<Entity>>& entities, CloningStream* cloningStream,
                                   IBinaryWriteStream* part)
    : BulkSaveVisitor(cloningStream->sourceSegment(), /*entity*/ nullptr), m_pCloningStream(cloningStream) {
  context().isCloning(true);
  // CloneRefMetaPersister takes the stream, and through it the manager, from this slot of the
  // context, so it must be set before the visit writes a reference.
  context().tempStream(cloningStream);
  stream(part);
  writesDirectlyTo(part);
  m_starts.reserve(entities.size());
  // Entities deleted in the meantime have no target and are skipped. The strong references hold
  // the others while this visitor exists.
  for (const PassiveRef<Entity>& entity : entities)
    if (const Entity* const target = entity.target()) m_starts.emplace_back(target);
}

void CloneSaveVisitor::save(Status& status) {
  ReachableEntitiesVisitor reachable(segment(), m_starts);
  reachable.forCloning(m_pCloningStream->manager());
  reachable.calculateResults(/*withLeaked*/ false);
  status += reachable.visitorStatus();
  if (status.isError()) return;
  std::vector<IVisitable*> entities;
  entities.reserve(reachable.reachableEntities().size());
  for (const StrongRef<Entity>& entity : reachable.reachableEntities()) {
    // The hook belongs to the entity's own class, even if cloneAsMetaType names another one for
    // the record. All hooks run before the first record is written.
    if (EntityMetaType* const metaType = entity->metaType(); metaType->needsPreCloneCopy())
      metaType->preCloneCopy(entity.target(), m_pCloningStream, m_pCloningStream->cloningContext());
    entities.push_back(Entity::extractIVisitable(entity.target()));
  }
  visitables(std::move(entities));
  visit();
  status += visitorStatus();
}

// Adds the entities that are related to this entity in the context. An entity is copied only when its segment has a
// stream that isn't written yet.
void CloneSaveVisitor::addRelatedEntities(const Entity* entity) const {
  CloningContext::RelatedEntities related;
  m_pCloningStream->cloningContext()->relatedEntitiesToClone(entity, related);
  for (const auto& [segment, entities] : related)
    if (CloningStream* const stream = m_pCloningStream->manager().cloningStreamForSourceSegment(segment))
      for (const PassiveRef<Entity>& other : entities) stream->addEntityToClone(other);
}

VisitorResult CloneSaveVisitor::onVisit(Entity* entity, bool returnPass) {
  auto* const metaType =
      entity->cloneAsMetaType() ? const_cast<EntityMetaType*>(entity->cloneAsMetaType()) : entity->metaType();
  if (returnPass) {
    metaType->postSave(entity, stream(), visitorContext());
    return {};
  }
  const CloneManager& manager = m_pCloningStream->manager();
  const bool isCutOff = !manager.cutOffs().empty() && manager.isCutOff(entity);
  const bool keepsRoot = entity->hasRootNames() && m_pCloningStream->cloningContext()->isKeepAsRootEntity();
  // This must precede save(), because the position marks where the record starts. A cut-off entity
  // gets a record too, so it still has an id and a class in the stream.
  m_pCloningStream->addRecord({entity->id(), binary(stream())->position(), metaType, isCutOff},
                              keepsRoot ? entity->isRoot().second : std::string());
  addRelatedEntities(entity);
  metaType->save(entity, /*metaText*/ {}, stream(), visitorContext());
  return isCutOff ? VisitorResult(VisitorResult::eSkipChildren) : VisitorResult();
}

VisitorResult CloneSaveVisitor::onVisit(Member* member, bool returnPass) {
  // The base class handles the member first, whatever the flag says. The flag only keeps the visit
  // from going on to the member's children.
  const VisitorResult result = BulkSaveVisitor::onVisit(member, returnPass);
  return member->isSet(Member::eNoFollowOnClone) ? VisitorResult(VisitorResult::eSkipChildren) : result;
}
}
