#pragma once
// Fills the clones of a paste with the records that CloneSaveVisitor has written.
#include "DataModel/Cloning/CloningStream.h"
#include "DataModel/Stream/BulkLoadVisitor.h"

namespace Qv {
class CloneLoadVisitor : public BulkLoadVisitor {
public:
  // Make it only after the stream has made its clones.
  CloneLoadVisitor(CloningStream* cloningStream, const IBinaryReadStream* part);
  void load(Status& status);

private:
  using BulkLoadVisitor::onVisit;
  VisitorResult onVisit(Member* member, bool returnPass) override;
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity* entity, bool returnPass) override;
  const IReadStreamBase* stream() const override { return m_pPart; }

  CloningStream* const m_pCloningStream;
  const IBinaryReadStream* const m_pPart;
  const CloningStream::Record* m_pRecord = nullptr;  // the record of the clone that is being read
};
}
