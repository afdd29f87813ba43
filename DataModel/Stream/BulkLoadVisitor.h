#pragma once
// The common base of the visitors that read entities in binary or XML form.
#include "DataModel/Visitor/Visitor.h"

namespace Qv {
class IReadStreamBase;
class MetaType;

class BulkLoadVisitor : public Visitor {
public:
  bool wantsIntrinsicCollectionElementVisits() const override { return false; }
  bool needVisitedCheck() const override { return false; }

protected:
  explicit BulkLoadVisitor(Segment* ownSegment) {
    segment(ownSegment);
    followStrongRefs(false);
  }
  BulkLoadVisitor(BulkLoadVisitor& other, tbb::split) : Visitor(other, tbb::split()) {}
  virtual const IReadStreamBase* stream() const = 0;  // the stream of the entity that is being read
  void blameClass();  // names the class in the status when the walk has failed at an entity

  const MetaType* m_pClassBeingRead = nullptr;  // becomes null when the record has turned out to fit the class

  VisitorResult onVisit(ValueHolder* holder, bool returnPass) override;
  VisitorResult onVisit(NameValueMap* map, bool returnPass) override;
  VisitorResult onVisit(NestedMember* member, bool returnPass) override;
  VisitorResult onVisit(Member* member, bool returnPass) override;

private:
  void readMember(MemberMetaType* meta, void* data, bool returnPass);
};
}
