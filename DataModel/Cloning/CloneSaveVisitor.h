#pragma once
// Writes the records of a cloning stream.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Stream/BulkSaveVisitor.h"
#include "Platform/Streams/Streams.h"

#include <vector>

namespace Qv {
class CloningStream;

// The records are those of BinaryBulkSaveVisitor, except that the stream itself keeps each one's class, id and root
// name, and that references have the form of CloneRefMetaPersister.
class CloneSaveVisitor : public BulkSaveVisitor {
public:
  // For the entities and all that they own in the stream's source segment.
  CloneSaveVisitor(const std::vector<PassiveRef<Entity>>& entities, CloningStream* cloningStream,
                   IBinaryWriteStream* part);
  void save(Status& status);  // throws what a pre-copy hook throws

private:
  using BulkSaveVisitor::onVisit;
  VisitorResult onVisit(Member* member, bool returnPass) override;
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity* entity, bool returnPass) override;
  void addRelatedEntities(const Entity* entity) const;

  CloningStream* const m_pCloningStream;
  std::vector<StrongRef<Entity>> m_starts;
};
}
