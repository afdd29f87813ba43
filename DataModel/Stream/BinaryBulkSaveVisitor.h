#pragma once
// Writes entities in the binary form.
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Streams/Streams.h"
#include <memory>
#include <string>

namespace Qv {
class MetaType;
class ReachableEntitiesVisitor;
class Status;

//   bulk   = record*                  ; no header; by ascending id, each record from its position to the next one's
//   record = header, [hasMap: map], memberSet+    ; from the entity's own class to Entity; members by id
// In a segment a record has the common header of EntityMetaType.cpp before the first core class of a non-core one.
class BinaryBulkSaveVisitor : public Visitor {
public:
  // All entities that the segment's roots reach, into its part "BulkStream.dat" or the given stream. Leaves the segment
  // with the meta-type records and positions that its meta stream needs.
  BinaryBulkSaveVisitor(Segment* pSegment, IWriteStreamBase* pStream);
  BinaryBulkSaveVisitor(Entity* pEntity, IWriteStreamBase* pStream);  // the state of one entity, for undo
  ~BinaryBulkSaveVisitor() override;
  static const std::wstring& bulkStreamPartName();
  void save(Status& status);
  bool saveAnother(Entity* pEntity);  // false: no state can be written any more

  bool wantsIntrinsicCollectionElementVisits() const override { return false; }
  bool needVisitedCheck() const override { return false; }

private:
  VisitorResult onVisit(ValueHolder* pHolder, bool returnPass) override;
  VisitorResult onVisit(NameValueMap* pMap, bool returnPass) override;
  VisitorResult onVisit(NestedMember* pMember, bool returnPass) override;
  VisitorResult onVisit(Member* pMember, bool returnPass) override;
  VisitorResult onVisit(MemberSet* pSet, bool returnPass) override;
  VisitorResult onVisit(Entity* pEntity, bool returnPass) override;

  void initializeStream();
  bool stopAutoSave();
  void collectEntities();
  void startRecord(Entity* pEntity);
  const std::string& indexText(const MetaType* pMetaType);

  IWriteStreamBase* m_pStream;
  Segment* const m_pSegment;
  Entity* m_pPendingEntity = nullptr;                     // its common header is still to be written
  std::unique_ptr<ReachableEntitiesVisitor> m_pEntities;  // keeps them alive
  const MetaType* m_pLastMetaType = nullptr;              // neighbours are mostly of one class
  std::string m_lastIndexText;
};
}
