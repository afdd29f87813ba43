#pragma once
// Writes entities in the binary form.
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Streams/Streams.h"

namespace Qv {
class Status;

//   bulk = record*      ; no header; each record from its position to the next one's
//   record = header, [hasMap: map], memberSet+      ; from the entity's own class to Entity; members by id
class BinaryBulkSaveVisitor : public Visitor {
public:
  BinaryBulkSaveVisitor(Entity* pEntity, IWriteStreamBase* pStream);  // the state of one entity, for undo
  ~BinaryBulkSaveVisitor() override = default;
  void save(Status& status);
  bool saveAnother(Entity* pEntity);  // false: no state can be written any more

  bool wantsIntrinsicCollectionElementVisits() const override { return false; }
  bool needVisitedCheck() const override { return false; }

private:
  VisitorResult onVisit(ValueHolder* pHolder, bool returnPass) override;
  VisitorResult onVisit(NameValueMap* pMap, bool returnPass) override;
  VisitorResult onVisit(NestedMember* pMember, bool returnPass) override;
  VisitorResult onVisit(Member* pMember, bool returnPass) override;
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity* pEntity, bool returnPass) override;

  IWriteStreamBase* const m_pStream;
};
}
