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

BinaryBulkSaveVisitor::BinaryBulkSaveVisitor(Segment* segment, IWriteStreamBase* output) : BulkSaveVisitor(segment) {
  stream(output);
  if (!output) initializeStream();
  writesDirectlyTo(binary(stream()));
  collectEntities();
}

BinaryBulkSaveVisitor::BinaryBulkSaveVisitor(Entity* entity, IWriteStreamBase* output)
    : BulkSaveVisitor(entity->segment(), Entity::extractIVisitable(entity)) {
  context().isUndoRedoOrAbort(true);
  stream(output);
  writesDirectlyTo(binary(output));
}

const std::wstring& BinaryBulkSaveVisitor::bulkStreamPartName() {
  static const auto& name = *new std::wstring(L"BulkStream.dat");
  return name;
}

void BinaryBulkSaveVisitor::initializeStream() {
  SegmentImpl& segment = *this->segment()->impl();
  if (ZipFolder* const folder = segment.streamFolder())
    stream(folder->createPart(bulkStreamPartName(), segment.bulkSize(), /*growBy*/ 0x20000));
  if (!stream()) addStatus(StatusCode::makeError(L"Initializing segment bulk stream failed!"));
}

void BinaryBulkSaveVisitor::save(Status& status) {
  if (!visitorStatus().isError()) visit();
  status += visitorStatus();
}

bool BinaryBulkSaveVisitor::saveAnother(Entity* entity) {
  segment(entity->segment());
  visitOnly(Entity::extractIVisitable(entity));
  return !visitorStatus().isError();
}

const std::string& BinaryBulkSaveVisitor::indexText(const MetaType* metaType) {
  if (metaType == m_pLastMetaType) return m_lastIndexText;
  const unsigned int index = segment()->impl()->persistedMetaTypeIndex(metaType);
  QV_CHECK(index > 0);
  m_pLastMetaType = metaType;
  return m_lastIndexText = std::to_string(index);
}

void BinaryBulkSaveVisitor::startRecord(Entity* entity) {
  EntityMetaType* const metaType = entity->metaType();
  segment()->impl()->setEntityPosition(entity->id(), binary(stream())->position());
  m_pPendingEntity = metaType->isCore() ? nullptr : entity;
  metaType->save(entity, indexText(metaType), stream(), visitorContext());
}

// For undo the text that names the entity's class stays empty: whoever restores the state has the entity.
VisitorResult BinaryBulkSaveVisitor::onVisit(Entity* entity, bool returnPass) {
  static const auto& noMetaText = *new std::string;
  if (isCancelled(autoSaveCancelled)) return {};  // asked on both passes: the entity may have changed in between
  EntityMetaType* const metaType = entity->metaType();
  if (returnPass)
    metaType->postSave(entity, stream(), visitorContext());
  else if (visitorContext().isUndoRedoOrAbort())
    metaType->save(entity, noMetaText, stream(), visitorContext());
  else
    startRecord(entity);
  return {};
}

// Where the core classes begin, a second header lets a reader start that doesn't know the entity's own class.
VisitorResult BinaryBulkSaveVisitor::onVisit(MemberSet* set, bool returnPass) {
  EntityMetaType* const metaType = m_pPendingEntity && !returnPass ? set->entityMetaType() : nullptr;
  if (!metaType || !metaType->isCore()) return {};
  Entity* const entity = std::exchange(m_pPendingEntity, nullptr);
  segment()->impl()->setCommonDataPosition(entity->id(), binary(stream())->position());
  metaType->saveCommonDataInfo(entity, std::to_string(segment()->impl()->persistedMetaTypeIndex(metaType)), stream(),
                               visitorContext());
  return {};
}
}
