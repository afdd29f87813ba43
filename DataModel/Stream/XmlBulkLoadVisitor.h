#pragma once
// Reads what XmlBulkSaveVisitor wrote.
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Stream/BulkLoadVisitor.h"
#include "DataModel/Stream/XmlBulkStream.h"

#include <vector>

namespace Qv {
// All entities are made first, then their members are read, so that references find their targets.
class XmlBulkLoadVisitor : public BulkLoadVisitor {
public:
  explicit XmlBulkLoadVisitor(Segment* segment);  // make it after the segment's meta stream has been read
  void load(Status& status);  // may throw; the entities made by then end with the visitor and the segment's roots

private:
  using BulkLoadVisitor::onVisit;
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity* entity, bool returnPass) override;
  const IReadStreamBase* stream() const override { return &m_stream; }
  void buildEntities();

  XmlBulkStream m_stream;
  std::vector<StrongRef<Entity>> m_entities;  // keeps them alive
  bool m_bAddInMissing = false;               // true: the segment holds the entities, since their owners may be missing
};
}
