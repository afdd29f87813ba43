#pragma once
// What the visitors that write entities have in common, whatever the form.
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Visitor/Visitor.h"

#include <vector>

namespace Qv {
class Entity;
class IWriteStreamBase;

class BulkSaveVisitor : public Visitor {
public:
  bool wantsIntrinsicCollectionElementVisits() const override { return false; }
  bool needVisitedCheck() const override { return false; }

protected:
  BulkSaveVisitor();                            // for entities that the subclass names
  explicit BulkSaveVisitor(Segment* pSegment);  // for all entities that the segment's roots reach, by ascending id
  BulkSaveVisitor(Segment* pSegment, IVisitable* pEntity);  // for one
  ~BulkSaveVisitor() override;
  void stream(IWriteStreamBase* pStream) { m_pStream = pStream; }
  IWriteStreamBase* stream() const { return m_pStream; }
  void collectEntities();  // leaves the segment with the meta-type records that its meta stream needs

  VisitorResult onVisit(ValueHolder* pHolder, bool returnPass) override;
  VisitorResult onVisit(NameValueMap* pMap, bool returnPass) override;
  VisitorResult onVisit(NestedMember* pMember, bool returnPass) override;
  VisitorResult onVisit(Member* pMember, bool returnPass) override;

private:
  void writeMember(MemberMetaType* pMeta, const void* pData, bool returnPass);

  IWriteStreamBase* m_pStream = nullptr;
  std::vector<StrongRef<Entity>> m_entities;  // to be written; it keeps them alive
};
}
