// The headers of an entity's record:
//   header = [not undo: metaText str, entityId u64, rootName str]
//                                     ; file: decimal index of the stored meta type, clone: its identifier
//            flag bool, [flag: undo observers | else subjects], hasMap bool
//   common = indexText str, entityId u64, rootName str     ; files, non-core class: before the first core member set
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Visitor/Visitor.h"
#include "DataModel/entity/Impl/EntityObservers.h"
#include "DataModel/entity/Impl/EntitySubjects.h"
#include "DataModel/entity/NameValueMap.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Objects/AddIn.h"
#include "Platform/Streams/StreamEnd.h"
#include <charconv>

namespace Qv {
struct EntityMetaType::OlderMemberSet {
  std::uint32_t version;
  MemberSet set;
  OlderMemberSet* pNext;
};

EntityMetaType::EntityMetaType(const std::string& addInId, const UniqueString* pIdentifier, const std::string& name,
                               std::uint32_t version, const UniqueString* pBaseIdentifier, EType type)
    : MetaType(pIdentifier, name, version, pBaseIdentifier, addInId),
      m_pMemberSet(std::make_unique<MemberSet>()),
      m_type(type) {
  m_pMemberSet->meta(this);
}

EntityMetaType::~EntityMetaType() {
  for (OlderMemberSet* pOlder = m_pOlderMemberSets; pOlder;) delete std::exchange(pOlder, pOlder->pNext);
}

StrongRefCreator<Entity> EntityMetaType::create(Segment* pSegment) {
  return onCreate(pSegment, pSegment->impl()->_getAndIncrementNextAvailableId());
}

std::uint64_t EntityMetaType::onSizeInBytes() const { return sizeof(Entity); }

Status EntityMetaType::onLoadFromUndoStream(Visitor* pVisitor, Entity* pEntity) {
  pVisitor->visitOnly(Entity::extractIVisitable(pEntity));
  return pVisitor->visitorStatus();
}

EntityMetaType* EntityMetaType::baseType() const {
  if (!baseIdentifier()) return nullptr;
  EntityMetaType* pBase = m_pBaseType.load(std::memory_order_relaxed);
  if (!pBase) {
    pBase = dynamic_cast<EntityMetaType*>(MetaTypeMgr::get()->metaType(baseIdentifier()));
    m_pBaseType.store(pBase, std::memory_order_relaxed);
  }
  return pBase;
}

// ---- member sets ----

MemberSet* EntityMetaType::memberSet(std::uint32_t version) const {
  if (version == Entity::NOT_MIGRATING_VERSION || version == this->version()) return m_pMemberSet.get();
  OlderMemberSet* pOlder = m_pOlderMemberSets.load(std::memory_order_acquire);
  while (pOlder && pOlder->version != version) pOlder = pOlder->pNext;
  return pOlder ? &pOlder->set : nullptr;
}

MemberSet* EntityMetaType::baseMemberSet() const {
  const EntityMetaType* const pBase = baseType();
  return pBase ? pBase->m_pMemberSet.get() : nullptr;
}

void EntityMetaType::markCoreAddIn() {
  const AddIn* const pAddIn = AddInMgr::get()->addIn(addInIdentifier());
  if (pAddIn && pAddIn->isCoreAddIn()) type(eCore);
}

void EntityMetaType::onMigratingMemberSet(Entity*, std::uint32_t, MemberSet*) {}

void EntityMetaType::migratingMemberSetIfNeeded(Entity* pEntity, std::uint32_t ver) {
  QV_CHECK(ver < version());
  if (memberSet(ver)) return;
  const ScopedLock lock(m_pMemberSet->mutex(), ScopedLock::eWriter, 0, 0);
  if (memberSet(ver)) return;
  auto pOlder = std::make_unique<OlderMemberSet>();
  pOlder->version = ver;
  pOlder->set.meta(this);
  onMigratingMemberSet(pEntity, ver, &pOlder->set);
  const UniqueString* const pBaseId = pEntity->segment()->persistedBaseMetaTypeId(this);
  if (const auto* const pBase = dynamic_cast<EntityMetaType*>(MetaTypeMgr::get()->metaType(pBaseId)))
    pOlder->set.base(pBase->m_pMemberSet.get());
  pOlder->set.markReady();
  pOlder->pNext = m_pOlderMemberSets;
  m_pOlderMemberSets.store(pOlder.release(), std::memory_order_release);
}

void EntityMetaType::prepareMigration(Entity* pEntity) {
  const Segment* const pSegment = pEntity->segment();
  if (pSegment->isTransient() || pSegment->isStandalone()) return;
  const std::uint32_t stored = pSegment->persistedMetaTypeVersion(this);
  if (stored >= version() || !pSegment->asset()->isMigrating()) return;
  pEntity->migratingVersion(this, stored);
  migratingMemberSetIfNeeded(pEntity, stored);
  pEntity->markMigrating();
}

// ---- callbacks ----

void EntityMetaType::dataModelCallback(DataModelCallback* pCallback) {
  QV_CHECK(pCallback);
  m_pCallback = pCallback;
}

// Two threads may compute an answer at once; it is the same.
bool EntityMetaType::cached(CachedAnswer& answer, bool (DataModelCallback::*should)() const,
                            bool (EntityMetaType::*ask)() const) const {
  if (answer.known.load(std::memory_order_acquire)) return answer.value;
  const EntityMetaType* const pBase = baseType();
  const bool value = (m_pCallback && (m_pCallback->*should)()) || (pBase && (pBase->*ask)());
  answer.value = value;
  answer.known.store(true, std::memory_order_release);
  return value;
}

bool EntityMetaType::needsPreSaveSegment() const {
  return cached(m_preSaveSegment, &DataModelCallback::shouldPerformPreSegmentSave, &EntityMetaType::needsPreSaveSegment);
}
bool EntityMetaType::needsPostLoadSegment() const {
  return cached(m_postLoadSegment, &DataModelCallback::shouldPerformPostSegmentLoad,
                &EntityMetaType::needsPostLoadSegment);
}
bool EntityMetaType::needsPreCloneCopy() const {
  return cached(m_preCloneCopy, &DataModelCallback::shouldPerformPreCloneCopy, &EntityMetaType::needsPreCloneCopy);
}
bool EntityMetaType::needsPostClonePaste() const {
  return cached(m_postClonePaste, &DataModelCallback::shouldPerformPostClonePaste,
                &EntityMetaType::needsPostClonePaste);
}

// Most chains have no callback at all; then the hooks around each entity are one test.
bool EntityMetaType::hasCallbacks() const {
  if (m_callbacks.known.load(std::memory_order_acquire)) return m_callbacks.value;
  const EntityMetaType* const pBase = baseType();
  const bool value = m_pCallback || (pBase && pBase->hasCallbacks());
  m_callbacks.value = value;
  if (m_pMemberSet->isReady() || value) m_callbacks.known.store(true, std::memory_order_release);
  return value;
}

std::uint32_t EntityMetaType::storedVersion(const Entity* pEntity) const {
  if (!pEntity->isMigrating()) return version();
  const std::uint32_t stored = pEntity->segment()->persistedMetaTypeVersion(this);
  return stored == Entity::NOT_MIGRATING_VERSION ? version() : stored;
}

void EntityMetaType::onPreSave(Entity* pEntity, IWriteStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (EntityMetaType* const pBase = baseType()) pBase->onPreSave(pEntity, pStream, context);
  if (m_pCallback) m_pCallback->preSave(pEntity, pStream, context);
}

void EntityMetaType::onPostSave(Entity* pEntity, IWriteStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (EntityMetaType* const pBase = baseType()) pBase->onPostSave(pEntity, pStream, context);
  if (m_pCallback) m_pCallback->postSave(pEntity, pStream, context);
}

void EntityMetaType::onPreLoad(Entity* pEntity, const IReadStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (EntityMetaType* const pBase = baseType()) pBase->onPreLoad(pEntity, pStream, context);
  if (m_pCallback) m_pCallback->preLoad(pEntity, storedVersion(pEntity), pStream, context);
}

void EntityMetaType::onPostLoad(Entity* pEntity, const IReadStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (EntityMetaType* const pBase = baseType()) pBase->onPostLoad(pEntity, pStream, context);
  if (!m_pCallback) return;
  m_pCallback->postLoad(pEntity, storedVersion(pEntity), pStream, context);
  if (!context.isCloning() && !pEntity->isTransacting() && needsPostLoadSegment())
    pEntity->segment()->addPostSegmentLoadCallback(pEntity);
}

void EntityMetaType::onPostMigrate(Entity* pEntity, const IReadStreamBase* pStream, const VisitorContext& context) {
  const std::uint32_t stored = storedVersion(pEntity);
  pEntity->onPostMigrate();
  if (m_pCallback) m_pCallback->postMigrate(pEntity, stored, pStream, context);
}

void EntityMetaType::preSaveSegment(Entity* pEntity) {
  for (EntityMetaType* pType = this; pType; pType = pType->baseType())
    if (pType->m_pCallback) pType->m_pCallback->preSegmentSave(pEntity);
}

void EntityMetaType::postLoadSegment(Entity* pEntity) {
  EntitySubjects* const pSubjects = pEntity->m_pSubjects;
  if (pSubjects && pSubjects->isRestorationPending()) pSubjects->restoreSubscriptions();
  for (EntityMetaType* pType = this; pType; pType = pType->baseType())
    if (pType->m_pCallback) pType->m_pCallback->postSegmentLoad(pEntity);
}

void EntityMetaType::preCloneCopy(Entity* pEntity, CloningStream* pStream, CloningContext* pContext) {
  for (EntityMetaType* pType = this; pType; pType = pType->baseType())
    if (pType->m_pCallback) pType->m_pCallback->preCloneCopy(pEntity, pStream, pContext);
}

void EntityMetaType::postClonePaste(Entity* pEntity, CloningStream* pStream, CloningContext* pContext) {
  for (EntityMetaType* pType = this; pType; pType = pType->baseType())
    if (pType->m_pCallback) pType->m_pCallback->postClonePaste(pEntity, pStream, pContext);
}

// ---- record headers ----

namespace {
struct Header {
  std::string metaText;
  uint64 entityId = 0;
  std::string rootId;

  explicit Header(const IBinaryReadStream* pStream) {
    if (!Qv::read(pStream, metaText) || !pStream->read(entityId) || !Qv::read(pStream, rootId))
      throwCorrupt("entity header");
  }
  unsigned int index(const SegmentImpl& segment) const {
    unsigned int index = 0;
    const char* const pEnd = metaText.data() + metaText.size();
    const auto [pStop, error] = std::from_chars(metaText.data(), pEnd, index);
    if (error != std::errc() || pStop != pEnd || !segment.isValidPersistedMetaTypeIndex(index))
      throwCorrupt("entity's class");
    return index;
  }
};

// The stored class, or null when it is not known here. Another kind of type under its identifier means damage.
EntityMetaType* storedType(const SegmentImpl& segment, unsigned int index) {
  const MetaTypeRecord& record = segment.persistedMetaType(index);
  if (!record.pEntityMetaType && MetaTypeMgr::get()->metaType(record.identifier)) throwCorrupt("entity's class");
  return record.pEntityMetaType;
}

// The core class that an entity of an unknown class derives from; null: none.
EntityMetaType* storedCoreType(const SegmentImpl& segment, const Header& header, uint64 start,
                               const IBinaryReadStream* pStream) {
  const uint64 common = segment.commonDataPosition(header.entityId);
  if (!common) return nullptr;
  const uint64 offset = common - segment.entityOffset(header.entityId);
  if (pStream->seek(start + offset) != start + offset) throwCorrupt("common header's position");
  const Header inner(pStream);
  if (inner.entityId != header.entityId || inner.rootId != header.rootId) throwCorrupt("common header");
  return storedType(segment, inner.index(segment));
}
}

StrongRef<Entity> EntityMetaType::make(Segment* pSegment, const IBinaryReadStream* pStream,
                                       const VisitorContext& context, uint64 expectedId) {
  SegmentImpl& segment = *pSegment->impl();
  const uint64 start = pStream->position();
  const Header header(pStream);
  if (expectedId != anyId && header.entityId != expectedId) throwCorrupt("entity id");

  EntityMetaType* pEntityMetaType = nullptr;
  bool isAddInMissing = false;
  if (context.isCloning()) {
    const UniqueString* const pIdentifier = UniqueString::find(header.metaText, /*create*/ false);
    pEntityMetaType = dynamic_cast<EntityMetaType*>(MetaTypeMgr::get()->metaType(pIdentifier));
  } else {
    const unsigned int index = header.index(segment);
    pEntityMetaType = storedType(segment, index);
    isAddInMissing = !pEntityMetaType;
    if (isAddInMissing) {
      pEntityMetaType = storedCoreType(segment, header, start, pStream);
      // What is left out now must not be erased by the next save, unless its add-in has given up the class.
      const std::string& addInId = segment.persistedMetaType(index).addInIdentifier;
      if (!addInId.empty() && !AddInMgr::get()->addIn(addInId)) pSegment->asset()->impl()->isAddInMissing(true);
    }
  }
  if (!pEntityMetaType || pEntityMetaType->isAbstract()) return {};

  const uint64 entityId = context.isCloning() ? segment._getAndIncrementNextAvailableId() : header.entityId;
  StrongRef<Entity> rEntity = pEntityMetaType->onCreate(pSegment, entityId);
  if (!QV_CHECK(!rEntity.isNull())) return {};
  if (isAddInMissing) rEntity->addinMissing(true);
  if (!header.rootId.empty() && !context.isCloning()) pSegment->addRoot(rEntity, header.rootId);
  pEntityMetaType->onPreLoad(rEntity.target(), pStream, context);
  return rEntity;
}

void EntityMetaType::load(Entity* pEntity, const IReadStreamBase* pStream, const VisitorContext& context) {
  onPreLoad(pEntity, pStream, context);
  if (!context.isUndoRedoOrAbort()) {
    std::string text;  // what make has read already
    uint64 entityId = 0;
    Qv::read(binary(pStream), text);
    pStream->read(entityId);
    QV_CHECK(context.isCloning() || entityId == pEntity->id());
    Qv::read(binary(pStream), text);
  }

  bool hasList = false, hasMap = false;
  pStream->read(hasList);
  if (!context.isUndoRedoOrAbort()) {
    if (hasList) {
      if (!pEntity->m_pSubjects) pEntity->m_pSubjects = new EntitySubjects(pEntity);
      pEntity->m_pSubjects->load(pStream, context);
    }
  } else if (hasList) {
    pEntity->subscribedObservers()->load(pStream, pEntity, context);
  } else if (EntityObservers* const pObservers = pEntity->m_pSubscribedObservers) {
    pObservers->clear(pEntity, /*keepNonTransacted*/ true);
    if (pObservers->observers() == 0) delete std::exchange(pEntity->m_pSubscribedObservers, nullptr);
  }

  pStream->read(hasMap);
  if (hasMap) {
    NameValueMap* const pMap = pEntity->nameValuePair(/*create*/ true);
    if (context.isUndoRedoOrAbort()) pMap->clear();
  } else if (context.isUndoRedoOrAbort()) {
    pEntity->destroyNameValuePair();
  }
}

void EntityMetaType::save(Entity* pEntity, const std::string& metaText, IWriteStreamBase* pStream,
                          const VisitorContext& context) {
  onPreSave(pEntity, pStream, context);
  const bool isUndo = context.isUndoRedoOrAbort();
  if (!isUndo) {  // whoever undoes has the entity, and its names as a root
    IBinaryWriteStream* const pBinary = binary(pStream);
    Qv::write(pBinary, metaText);
    pStream->write(pEntity->id());
    Qv::write(pBinary, context.isCloning() ? std::string() : pEntity->segment()->impl()->firstRootName(pEntity));
  }
  const bool hasList = isUndo ? pEntity->m_pSubscribedObservers != nullptr : pEntity->m_pSubjects != nullptr;
  pStream->write(hasList);
  if (hasList) isUndo ? pEntity->m_pSubscribedObservers->save(pStream, context) : pEntity->m_pSubjects->save(pStream, context);
  pStream->write(pEntity->m_pNameValueMap != nullptr);
}

void EntityMetaType::loadCommonDataInfo(Entity* pEntity, const IReadStreamBase* pStream, const VisitorContext&) {
  std::string text;
  uint64 entityId = 0;
  Qv::read(binary(pStream), text);
  pStream->read(entityId);
  QV_CHECK(entityId == pEntity->id());
  Qv::read(binary(pStream), text);
}

void EntityMetaType::saveCommonDataInfo(Entity* pEntity, const std::string& metaText, IWriteStreamBase* pStream,
                                        const VisitorContext&) {
  Qv::write(binary(pStream), metaText);
  pStream->write(pEntity->id());
  Qv::write(binary(pStream), pEntity->segment()->impl()->firstRootName(pEntity));
}

// ---- the meta type of Entity itself ----

namespace {
class EntityMetaTypeConcrete : public EntityMetaType {
public:
  EntityMetaTypeConcrete()
      : EntityMetaType({}, UniqueString::find("98542EB9-A4F2-4137-A808-DBB5B3CD6159", true), "EntityMetaType", 0, nullptr,
                       eConcrete) {}

protected:
  StrongRefCreator<Entity> onCreate(Segment*, uint64) override { return {}; }
};
}

EntityMetaType* Entity::staticMetaType() {
  static EntityMetaTypeConcrete metaType;
  return &metaType;
}
}
