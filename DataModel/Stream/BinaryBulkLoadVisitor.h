#pragma once
// Reads what BinaryBulkSaveVisitor wrote.
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Streams/Streams.h"

namespace Qv {
class Status;

class BinaryBulkLoadVisitor : public Visitor {
public:
  // For undo: gives an entity back the state that starts where the stream stands.
  BinaryBulkLoadVisitor(Entity* pEntity, IBinaryReadStream* pStream);
  ~BinaryBulkLoadVisitor() override = default;
  void load(Status& status);
  bool loadAnother(Entity* pEntity);  // false: no state can be read any more

  bool wantsIntrinsicCollectionElementVisits() const override { return false; }
  bool needVisitedCheck() const override { return false; }

private:
  VisitorResult onVisit(ValueHolder* pHolder, bool returnPass) override;
  VisitorResult onVisit(NameValueMap* pMap, bool returnPass) override;
  VisitorResult onVisit(NestedMember* pMember, bool returnPass) override;
  VisitorResult onVisit(Member* pMember, bool returnPass) override;
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity* pEntity, bool returnPass) override;

  Entity* const m_pEntityBeingLoaded;
  IBinaryReadStream* const m_pStream;
};
}
