#include "DataModel/Stream/BulkSaveVisitor.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Visitor/ReachableEntitiesVisitor.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/NameValueMap.h"
#include "Platform/Base/Parallel.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
BulkSaveVisitor::BulkSaveVisitor(Segment* ownSegment) {
  if (const SaveContext* const saveContext = ownSegment->asset()->impl()->saveContext()) {
    context().isAutoSaving(saveContext->isAutoSaving());
    context().isCopyingAssetToDisk(saveContext->isCopyingAssetToDisk());
    context().isCopyingAssetToDocument(saveContext->isCopyingAssetToDocument());
  }
  segment(ownSegment);
  followStrongRefs(false);
}

BulkSaveVisitor::BulkSaveVisitor(Segment* ownSegment, IVisitable* entity) : Visitor(entity) {
  segment(ownSegment);
  followStrongRefs(false);
}

BulkSaveVisitor::BulkSaveVisitor() { followStrongRefs(false); }
BulkSaveVisitor::BulkSaveVisitor(BulkSaveVisitor& other, tbb::split) : Visitor(other, tbb::split()) {}

// Releases the entities on all cores, since this mostly waits for the memory. Entities that nobody else holds any
// more are left to the calling thread, which destroys them with the list.
BulkSaveVisitor::~BulkSaveVisitor() {
  constexpr std::size_t grain = 4096;
  if (m_entities.size() <= grain || !isMultiThreaded()) return;
  parallelFor(IndexRange(0, m_entities.size(), grain), /*workerName*/ nullptr, [this](const IndexRange& range) {
    for (std::size_t i = range.begin(); i != range.end(); ++i)
      if (m_entities[i]->refCount() > 1) m_entities[i].reset();
  });
}

// A backup leaves the other cores to the user.
bool BulkSaveVisitor::isMultiThreaded() const {
  const Document* const document = segment()->document();
  return MultiThreadOptionGroup::multiThreadSave() && !PersistenceOptionGroup::dumpPersistenceInfo() &&
         !visitorContext().isAutoSaving() && document && !document->needsManualAutoSave();
}

// Named values may refer to entities of other segments. Those segments write these entities, so they are left out here.
void BulkSaveVisitor::collectEntities() {
  std::set<ValueMetaType*> valueTypes;
  {
    ReachableEntitiesVisitor walk(segment());
    walk.isAutoSaving(visitorContext().isAutoSaving());
    walk.isMultiThreaded(isMultiThreaded());
    walk.calculateResults(/*withLeaked*/ false);
    for (const StatusCode& code : walk.visitorStatus().topLevelStatusCodes()) addStatus(code);
    if (visitorStatus().isError()) return;
    m_entities = walk.takeOwnEntities();
    valueTypes = walk.reachableValueTypes();
  }
  segment()->impl()->buildMetaTypeRecords(m_entities, valueTypes);
  segment()->impl()->clearEntityPositions(m_entities.size());
}

void BulkSaveVisitor::visitEach(std::span<const StrongRef<Entity>> entities) {
  std::vector<IVisitable*> visitables;
  visitables.reserve(entities.size());
  for (const StrongRef<Entity>& entity : entities) visitables.push_back(Entity::extractIVisitable(entity.target()));
  this->visitables(std::move(visitables));
  visit();
}

void BulkSaveVisitor::writeMember(MemberMetaType* meta, const void* data, bool returnPass) {
  if (!meta) return;  // nothing is known about a field of an unknown type
  if (returnPass)
    meta->postSave(data, visitorContext());
  else
    meta->save(data, m_pStream, visitorContext());
}

VisitorResult BulkSaveVisitor::onVisit(Member* member, bool returnPass) {
  writeMember(member->meta(), member->data(visitorContext()), returnPass);
  return {};
}

VisitorResult BulkSaveVisitor::onVisit(NestedMember* member, bool returnPass) {
  writeMember(member->meta(), member->data(), returnPass);
  return {};
}

VisitorResult BulkSaveVisitor::onVisit(NameValueMap* map, bool returnPass) {
  if (!returnPass) map->save(m_pStream, visitorContext());
  return {};
}

VisitorResult BulkSaveVisitor::onVisit(ValueHolder* holder, bool returnPass) {
  if (returnPass)
    writeMember(holder->meta(), holder->value(), returnPass);
  else
    holder->save(m_pStream, visitorContext());
  return {};
}
}
