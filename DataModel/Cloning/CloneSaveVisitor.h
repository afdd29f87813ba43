#pragma once
// Writes the records of a cloning stream.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Stream/BulkSaveVisitor.h"
#include "Platform/Streams/Streams.h"

#include <vector>

namespace Qv {
class CloningStream;

// The records are like those of BinaryBulkSaveVisitor, with two differences. The stream itself keeps the class, id and
// root name of each record. And references have the form that CloneRefMetaPersister describes.
class CloneSaveVisitor : public BulkSaveVisitor {
public:
  // Writes these entities and all that they own in the stream's source segment.
  CloneSaveVisitor(const std::vector<PassiveRef<Entity>>& entities, CloningStream* cloningStream,
                   IBinaryWriteStream* part);
  void save(Status& status);  // passes on exceptions of pre-copy hooks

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
