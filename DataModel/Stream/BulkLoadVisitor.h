#pragma once
// What the visitors that read entities have in common, whatever the form.
#include "DataModel/Visitor/Visitor.h"

namespace Qv {
class IReadStreamBase;

class BulkLoadVisitor : public Visitor {
public:
  bool wantsIntrinsicCollectionElementVisits() const override { return false; }
  bool needVisitedCheck() const override { return false; }

protected:
  explicit BulkLoadVisitor(Segment* pSegment) {
    segment(pSegment);
    followStrongRefs(false);
  }
  BulkLoadVisitor(BulkLoadVisitor& other, tbb::split) : Visitor(other, tbb::split()) {}
  virtual const IReadStreamBase* stream() const = 0;  // of the entity being read

  VisitorResult onVisit(ValueHolder* pHolder, bool returnPass) override;
  VisitorResult onVisit(NameValueMap* pMap, bool returnPass) override;
  VisitorResult onVisit(NestedMember* pMember, bool returnPass) override;
  VisitorResult onVisit(Member* pMember, bool returnPass) override;

private:
  void readMember(MemberMetaType* pMeta, void* pData, bool returnPass);
};
}
