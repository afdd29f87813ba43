#pragma once
// The common base of the visitors that write entities in binary or XML form.
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Visitor/Visitor.h"

#include <span>
#include <vector>

namespace Qv {
class Entity;
class IWriteStreamBase;

class BulkSaveVisitor : public Visitor {
public:
  bool wantsIntrinsicCollectionElementVisits() const override { return false; }
  bool needVisitedCheck() const override { return false; }

protected:
  BulkSaveVisitor();                           // for entities that the subclass names
  explicit BulkSaveVisitor(Segment* segment);  // for all entities that the segment's roots reach, by ascending id
  BulkSaveVisitor(Segment* segment, IVisitable* entity);  // for a single entity
  BulkSaveVisitor(BulkSaveVisitor& other, tbb::split);
  ~BulkSaveVisitor() override;
  bool isMultiThreaded() const;  // whether several threads may share the work on one segment
  void stream(IWriteStreamBase* output) { m_pStream = output; }
  IWriteStreamBase* stream() const { return m_pStream; }
  void collectEntities();  // gives the segment the meta-type records that its meta stream needs
  std::span<const StrongRef<Entity>> collectedEntities() const { return m_entities; }
  void visitEach(std::span<const StrongRef<Entity>> entities);

  VisitorResult onVisit(ValueHolder* holder, bool returnPass) override;
  VisitorResult onVisit(NameValueMap* map, bool returnPass) override;
  VisitorResult onVisit(NestedMember* member, bool returnPass) override;
  VisitorResult onVisit(Member* member, bool returnPass) override;

private:
  void writeMember(MemberMetaType* meta, const void* data, bool returnPass);

  IWriteStreamBase* m_pStream = nullptr;
  std::vector<StrongRef<Entity>> m_entities;  // the entities to be written, which are kept alive here
};
}
