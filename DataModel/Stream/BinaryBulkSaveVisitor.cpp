#include "DataModel/Stream/BinaryBulkSaveVisitor.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Strings.h"
#include "Platform/Streams/ZipPackage.h"

namespace Qv {
namespace {
const StatusCode& autoSaveCancelled() {
  static const StatusCode code =
      StatusCode::makeError(StringTable::getLocalizedString("QvDataModel", "autoSaveCancelled_BinaryBulkSaveVisitor",
                                                            "Auto-save was canceled in BinaryBulkSaveVisitor.."),
                            "Auto-save cancelled");
  return code;
}
}

BinaryBulkSaveVisitor::BinaryBulkSaveVisitor(Segment* pSegment, IWriteStreamBase* pStream) : BulkSaveVisitor(pSegment) {
  stream(pStream);
  if (!pStream) initializeStream();
  writesDirectlyTo(binary(stream()));
  collectEntities();
}

BinaryBulkSaveVisitor::BinaryBulkSaveVisitor(Entity* pEntity, IWriteStreamBase* pStream)
    : BulkSaveVisitor(pEntity->segment(), Entity::extractIVisitable(pEntity)) {
  context().isUndoRedoOrAbort(true);
  stream(pStream);
  writesDirectlyTo(binary(pStream));
}

const std::wstring& BinaryBulkSaveVisitor::bulkStreamPartName() {
  static const auto& name = *new std::wstring(L"BulkStream.dat");
  return name;
}

void BinaryBulkSaveVisitor::initializeStream() {
  SegmentImpl& segment = *this->segment()->impl();
  if (ZipFolder* const pFolder = segment.streamFolder())
    stream(pFolder->createPart(bulkStreamPartName(), segment.bulkSize(), /*growBy*/ 0x20000));
  if (!stream()) addStatus(StatusCode::makeError(L"Initializing segment bulk stream failed!"));
}

void BinaryBulkSaveVisitor::save(Status& status) {
  if (!visitorStatus().isError()) visit();
  status += visitorStatus();
}

bool BinaryBulkSaveVisitor::saveAnother(Entity* pEntity) {
  segment(pEntity->segment());
  visitOnly(Entity::extractIVisitable(pEntity));
  return !visitorStatus().isError();
}

const std::string& BinaryBulkSaveVisitor::indexText(const MetaType* pMetaType) {
  if (pMetaType == m_pLastMetaType) return m_lastIndexText;
  const unsigned int index = segment()->impl()->persistedMetaTypeIndex(pMetaType);
  QV_CHECK(index > 0);
  m_pLastMetaType = pMetaType;
  return m_lastIndexText = std::to_string(index);
}

void BinaryBulkSaveVisitor::startRecord(Entity* pEntity) {
  EntityMetaType* const pMetaType = pEntity->metaType();
  segment()->impl()->setEntityPosition(pEntity->id(), binary(stream())->position());
  m_pPendingEntity = pMetaType->isCore() ? nullptr : pEntity;
  pMetaType->save(pEntity, indexText(pMetaType), stream(), visitorContext());
}

// For undo the text that names the entity's class stays empty: whoever restores the state has the entity.
VisitorResult BinaryBulkSaveVisitor::onVisit(Entity* pEntity, bool returnPass) {
  static const auto& noMetaText = *new std::string;
  if (isCancelled(autoSaveCancelled)) return {};  // asked on both passes: the entity may have changed in between
  EntityMetaType* const pMetaType = pEntity->metaType();
  if (returnPass)
    pMetaType->postSave(pEntity, stream(), visitorContext());
  else if (visitorContext().isUndoRedoOrAbort())
    pMetaType->save(pEntity, noMetaText, stream(), visitorContext());
  else
    startRecord(pEntity);
  return {};
}

// Where the core classes begin, a second header lets a reader start that doesn't know the entity's own class.
VisitorResult BinaryBulkSaveVisitor::onVisit(MemberSet* pSet, bool returnPass) {
  EntityMetaType* const pMetaType = m_pPendingEntity && !returnPass ? pSet->entityMetaType() : nullptr;
  if (!pMetaType || !pMetaType->isCore()) return {};
  Entity* const pEntity = std::exchange(m_pPendingEntity, nullptr);
  segment()->impl()->setCommonDataPosition(pEntity->id(), binary(stream())->position());
  pMetaType->saveCommonDataInfo(pEntity, std::to_string(segment()->impl()->persistedMetaTypeIndex(pMetaType)), stream(),
                                visitorContext());
  return {};
}
}
