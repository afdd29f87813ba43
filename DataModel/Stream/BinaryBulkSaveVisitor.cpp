#include "DataModel/Stream/BinaryBulkSaveVisitor.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Document/Impl/SaveContext.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Visitor/ReachableEntitiesVisitor.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/NameValueMap.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Strings.h"
#include "Platform/Streams/ZipPackage.h"

namespace Qv {
BinaryBulkSaveVisitor::BinaryBulkSaveVisitor(Segment* pSegment, IWriteStreamBase* pStream)
    : m_pStream(pStream), m_pSegment(pSegment) {
  if (const SaveContext* const pSaveContext = pSegment->asset()->impl()->saveContext()) {
    context().isCopyingAssetToDisk(pSaveContext->isCopyingAssetToDisk());
    context().isCopyingAssetToDocument(pSaveContext->isCopyingAssetToDocument());
    context().isAutoSaving(pSaveContext->isAutoSaving());
  }
  segment(pSegment);
  followStrongRefs(false);
  if (!m_pStream) initializeStream();
  writesDirectlyTo(binary(m_pStream));
  collectEntities();
}

BinaryBulkSaveVisitor::BinaryBulkSaveVisitor(Entity* pEntity, IWriteStreamBase* pStream)
    : Visitor(Entity::extractIVisitable(pEntity)), m_pStream(pStream), m_pSegment(pEntity->segment()) {
  context().isUndoRedoOrAbort(true);
  segment(m_pSegment);
  followStrongRefs(false);
  writesDirectlyTo(binary(pStream));
}

BinaryBulkSaveVisitor::~BinaryBulkSaveVisitor() = default;

const std::wstring& BinaryBulkSaveVisitor::bulkStreamPartName() {
  static const auto& name = *new std::wstring(L"BulkStream.dat");
  return name;
}

void BinaryBulkSaveVisitor::initializeStream() {
  ZipFolder* const pFolder = m_pSegment->impl()->streamFolder();
  if (pFolder) m_pStream = pFolder->createPart(bulkStreamPartName(), m_pSegment->impl()->bulkSize(), /*growBy*/ 0x20000);
  if (!m_pStream) addStatus(StatusCode::makeError(L"Initializing segment bulk stream failed!"));
}

// Named values can refer to entities of other segments, which those segments write themselves.
void BinaryBulkSaveVisitor::collectEntities() {
  m_pEntities = std::make_unique<ReachableEntitiesVisitor>(m_pSegment);
  m_pEntities->calculateResults(/*withLeaked*/ false);
  for (const StatusCode& code : m_pEntities->visitorStatus().topLevelStatusCodes()) addStatus(code);
  std::vector<Entity*> entities;
  std::vector<IVisitable*> visitables;
  entities.reserve(m_pEntities->reachableEntities().size());
  visitables.reserve(m_pEntities->reachableEntities().size());
  for (const StrongRef<Entity>& entity : m_pEntities->reachableEntities()) {
    if (entity->segment() != m_pSegment) continue;
    entities.push_back(entity.target());
    visitables.push_back(Entity::extractIVisitable(entity.target()));
  }
  SegmentImpl& segment = *m_pSegment->impl();
  segment.buildMetaTypeRecords(entities, m_pEntities->reachableValueTypes());
  segment.clearEntityPositions();
  this->visitables(visitables);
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

// Also asked after an entity has been written: it may have changed meanwhile.
bool BinaryBulkSaveVisitor::stopAutoSave() {
  if (!visitorContext().isAutoSaving() || !AutoSaveController::get()->isCancellingAutoSave()) return false;
  static const StatusCode code = StatusCode::makeError(
      StringTable::getLocalizedString("QvDataModel", "autoSaveCancelled_BinaryBulkSaveVisitor",
                                      "Auto-save was canceled in BinaryBulkSaveVisitor.."),
      "Auto-save cancelled");
  addStatus(code);
  return true;
}

const std::string& BinaryBulkSaveVisitor::indexText(const MetaType* pMetaType) {
  if (pMetaType == m_pLastMetaType) return m_lastIndexText;
  const unsigned int index = m_pSegment->impl()->persistedMetaTypeIndex(pMetaType);
  QV_CHECK(index > 0);
  m_pLastMetaType = pMetaType;
  return m_lastIndexText = std::to_string(index);
}

void BinaryBulkSaveVisitor::startRecord(Entity* pEntity) {
  EntityMetaType* const pMetaType = pEntity->metaType();
  m_pSegment->impl()->setEntityPosition(pEntity->id(), binary(m_pStream)->position());
  m_pPendingEntity = pMetaType->isCore() ? nullptr : pEntity;
  pMetaType->save(pEntity, indexText(pMetaType), m_pStream, visitorContext());
}

// For undo the text that names the entity's class stays empty: whoever restores the state has the entity.
VisitorResult BinaryBulkSaveVisitor::onVisit(Entity* pEntity, bool returnPass) {
  static const auto& noMetaText = *new std::string;
  if (stopAutoSave()) return {};
  EntityMetaType* const pMetaType = pEntity->metaType();
  if (returnPass)
    pMetaType->postSave(pEntity, m_pStream, visitorContext());
  else if (visitorContext().isUndoRedoOrAbort())
    pMetaType->save(pEntity, noMetaText, m_pStream, visitorContext());
  else
    startRecord(pEntity);
  return {};
}

// Where the core classes begin, a second header lets a reader start that doesn't know the entity's own class.
VisitorResult BinaryBulkSaveVisitor::onVisit(MemberSet* pSet, bool returnPass) {
  EntityMetaType* const pMetaType = m_pPendingEntity && !returnPass ? pSet->entityMetaType() : nullptr;
  if (!pMetaType || !pMetaType->isCore()) return {};
  Entity* const pEntity = std::exchange(m_pPendingEntity, nullptr);
  m_pSegment->impl()->setCommonDataPosition(pEntity->id(), binary(m_pStream)->position());
  pMetaType->saveCommonDataInfo(pEntity, std::to_string(m_pSegment->impl()->persistedMetaTypeIndex(pMetaType)),
                                m_pStream, visitorContext());
  return {};
}

VisitorResult BinaryBulkSaveVisitor::onVisit(Member* pMember, bool returnPass) {
  const void* const pData = pMember->data(visitorContext());
  if (returnPass)
    pMember->meta()->postSave(pData, visitorContext());
  else
    pMember->meta()->save(pData, m_pStream, visitorContext());
  return {};
}

VisitorResult BinaryBulkSaveVisitor::onVisit(NestedMember* pMember, bool returnPass) {
  if (returnPass)
    pMember->meta()->postSave(pMember->data(), visitorContext());
  else
    pMember->meta()->save(pMember->data(), m_pStream, visitorContext());
  return {};
}

VisitorResult BinaryBulkSaveVisitor::onVisit(NameValueMap* pMap, bool returnPass) {
  if (!returnPass) pMap->save(m_pStream, visitorContext());
  return {};
}

VisitorResult BinaryBulkSaveVisitor::onVisit(ValueHolder* pHolder, bool returnPass) {
  if (!returnPass) pHolder->save(m_pStream, visitorContext());
  return {};
}
}
