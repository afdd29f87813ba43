#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/MultiThread/SegmentDataLoader.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Stream/JSONGetStream.h"
#include "DataModel/Stream/XmlBulkStream.h"
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include <utility>

namespace Qv {
namespace {
constexpr std::uint32_t currentVersion = 0xFFFFFFFF;
}

ValueMetaType::ValueMetaType(const UniqueString* pIdentifier, const std::string& name, std::uint32_t version,
                             const std::string& className, const UniqueString* pBaseIdentifier,
                             const std::string& addInIdentifier)
    : MemberMetaType(pIdentifier, name, version, pBaseIdentifier, eValueType, addInIdentifier),
      m_pMemberSet(std::make_unique<MemberSet>()),
      m_className(className) {
  m_pMemberSet->meta(this);
}

ValueMetaType::ValueMetaType(const UniqueString* pIdentifier, const std::string& name, std::uint32_t version,
                             const std::string& className, const std::string& addInIdentifier)
    : ValueMetaType(pIdentifier, name, version, className, nullptr, addInIdentifier) {}

ValueMetaType::~ValueMetaType() {
  for (OlderMemberSet* pOlder = m_pOlderMemberSets; pOlder;) delete std::exchange(pOlder, pOlder->pNext);
}

void ValueMetaType::dataModelCallback(DataModelCallback* pCallback) {
  QV_CHECK(pCallback);
  m_pDataModelCallback = pCallback;
}

ValueMetaType* ValueMetaType::baseType() const {
  if (!baseIdentifier()) return nullptr;
  ValueMetaType* pBase = m_pBaseType.load(std::memory_order_relaxed);
  if (!pBase) {
    pBase = dynamic_cast<ValueMetaType*>(MetaTypeMgr::get()->metaType(baseIdentifier()));
    m_pBaseType.store(pBase, std::memory_order_relaxed);
  }
  return pBase;
}

// Member sets

MemberSet* ValueMetaType::memberSet(std::uint32_t version) const {
  if (version == currentVersion || version == this->version()) return m_pMemberSet.get();
  OlderMemberSet* pOlder = m_pOlderMemberSets.load(std::memory_order_acquire);
  while (pOlder && pOlder->version != version) pOlder = pOlder->pNext;
  return pOlder ? &pOlder->set : nullptr;
}

void ValueMetaType::fillMemberSet(void* p, const VisitorContext& context) {
  m_pMemberSet->initialize(p, m_className.c_str());
  initializeMemberSet(version(), m_pMemberSet.get(), p, context);
  if (ValueMetaType* const pBase = baseType()) m_pMemberSet->base(pBase->m_pMemberSet.get());
}

void ValueMetaType::initializeMemberSetIfNeeded(void* p) {
  m_pMemberSet->fillOnce([&] { fillMemberSet(p, VisitorContext()); });
}

void ValueMetaType::initializeMemberSetIfNeeded(void* p, const VisitorContext& context) {
  for (ValueMetaType* pType = this; pType; pType = pType->baseType()) {
    pType->m_pMemberSet->fillOnce([&] { pType->fillMemberSet(p, context); });
    if (context.isMigrating()) pType->prepareMigration(p, context);
  }
}

void ValueMetaType::prepareMigration(void* p, const VisitorContext& context) {
  Segment* const pSegment = context.segment();
  if (pSegment->isTransient() || pSegment->isStandalone()) return;
  const std::uint32_t stored = pSegment->persistedMetaTypeVersion(this);
  doMigratingVersion(p, stored, context);
  if (stored >= version()) return;
  doCreateMigrationHelper(p, context);
  migratingMemberSetIfNeeded(p, stored, context);
}

void ValueMetaType::migratingMemberSetIfNeeded(void* p, std::uint32_t ver, const VisitorContext& context) {
  QV_CHECK(ver < version());
  if (memberSet(ver)) return;
  const ScopedLock lock(m_pMemberSet->mutex(), ScopedLock::eWriter, 0, 0);
  if (memberSet(ver)) return;
  auto pOlder = std::make_unique<OlderMemberSet>();
  pOlder->version = ver;
  pOlder->set.meta(this);
  onMigratingMemberSet(p, ver, &pOlder->set, context);
  Segment* const pSegment = context.segment();
  const UniqueString* const pBaseId = pSegment ? pSegment->persistedBaseMetaTypeId(this) : baseIdentifier();
  if (auto* const pBase = dynamic_cast<ValueMetaType*>(MetaTypeMgr::get()->metaType(pBaseId)))
    pOlder->set.base(pBase->m_pMemberSet.get());
  pOlder->set.markReady();
  pOlder->pNext = m_pOlderMemberSets;
  m_pOlderMemberSets.store(pOlder.release(), std::memory_order_release);
}

void ValueMetaType::doVisitChildren(void* p, Visitor* pVisitor, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  if (visitsItself()) return m_pDataModelCallback->visit(p, pVisitor, context);
  const auto visit = [&](MemberSet* pSet) {
    pVisitor->visitsDirectly() ? pVisitor->visitDirectly(pSet, pSet->realBaseAddress(p)) : pVisitor->visit(pSet);
  };
  if (!context.isMigrating()) {
    for (MemberSet* pSet = m_pMemberSet.get(); pSet; pSet = pSet->base()) visit(pSet);
    return;
  }
  const Segment* const pSegment = context.segment();
  MemberSet* pSet = memberSet(pSegment->persistedMetaTypeVersion(this));
  while (pSet) {
    visit(pSet);
    pSet = pSet->base();
    auto* const pBaseMetaType = pSet ? static_cast<ValueMetaType*>(pSet->meta()) : nullptr;
    if (!pSet || !QV_CHECK(pBaseMetaType != NULL)) continue;
    const std::uint32_t stored = pSegment->persistedMetaTypeVersion(pBaseMetaType);
    if (stored < pBaseMetaType->version()) pSet = pBaseMetaType->memberSet(stored);
  }
}

// Loading and saving

bool ValueMetaType::isPlain() const {
  const MemberSet* pSet = m_pMemberSet.get();
  while (pSet && pSet->isReady() && pSet->isPlain()) pSet = pSet->base();
  if (pSet) return false;  // perhaps another thread is still filling it and setting the callback
  return !visitsItself();
}

std::uint32_t ValueMetaType::storedVersion(void* p, const VisitorContext& context) {
  const std::uint32_t stored = context.isMigrating() ? doMigratingVersion(p, context) : version();
  return stored == currentVersion ? version() : stored;
}

void ValueMetaType::doLoad(void* p, const IReadStreamBase* pStream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  if (const XmlBulkStream* const pXml = xml(pStream)) pXml->memberNode(context);
  onPreLoad(p, pStream, context);
  onLoad(p, pStream, context);
}

void ValueMetaType::doSave(const void* p, IWriteStreamBase* pStream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(const_cast<void*>(p), context);
  onPreSave(p, pStream, context);
  if (XmlBulkStream* const pXml = xml(pStream)) pXml->appendMember(context);
  onSave(p, pStream, context);
}

// Most chains have no callback at all; then the hooks around each value are one test.
bool ValueMetaType::hasCallbacks() const {
  if (m_hasCallbacks.known.load(std::memory_order_acquire)) return m_hasCallbacks.value;
  const ValueMetaType* const pBase = baseType();
  const bool value = m_pDataModelCallback || (pBase && pBase->hasCallbacks());
  m_hasCallbacks.value = value;
  if (m_pMemberSet->isReady() || value) m_hasCallbacks.known.store(true, std::memory_order_release);
  return value;
}

void ValueMetaType::onPreLoad(void* p, const IReadStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const pBase = baseType()) pBase->onPreLoad(p, pStream, context);
  if (m_pDataModelCallback) m_pDataModelCallback->preLoad(p, storedVersion(p, context), pStream, context);
}

void ValueMetaType::onLoad(void* p, const IReadStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const pBase = baseType()) pBase->onLoad(p, pStream, context);
  if (m_pDataModelCallback) m_pDataModelCallback->load(p, storedVersion(p, context), pStream, context);
}

void ValueMetaType::onPostLoad(void* p, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const pBase = baseType()) pBase->onPostLoad(p, context);
  if (!m_pDataModelCallback) return;
  m_pDataModelCallback->postLoad(p, storedVersion(p, context), context);
  registerForLaterHooks(p, context);
}

void ValueMetaType::onPreSave(const void* p, IWriteStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const pBase = baseType()) pBase->onPreSave(p, pStream, context);
  if (m_pDataModelCallback) m_pDataModelCallback->preSave(p, pStream, context);
}

void ValueMetaType::onSave(const void* p, IWriteStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const pBase = baseType()) pBase->onSave(p, pStream, context);
  if (m_pDataModelCallback) m_pDataModelCallback->save(p, pStream, context);
}

void ValueMetaType::onPostSave(const void* p, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const pBase = baseType()) pBase->onPostSave(p, context);
  if (m_pDataModelCallback) m_pDataModelCallback->postSave(p, context);
}

// Later hooks

void ValueMetaType::registerForLaterHooks(void* p, const VisitorContext& context) {
  Segment* const pSegment = context.segment();
  SegmentDataLoader* const pLoader = pSegment ? pSegment->impl()->segmentDataLoader() : nullptr;
  if (!pLoader || context.isCloning() || !needsPostLoadSegment()) return;
  IVisitable* const pOwner = context.lastVisited(IVisitable::eEntity);
  if (pOwner) pLoader->keepOwner(static_cast<Entity*>(pOwner->identity()));
  if (!context.visitingSetOrMapMetaType()) return pLoader->addValueInstanceCallback(p, this, pSegment);
  // Inside a set or map the value is still to move.
  IVisitable* const pTarget = context.currentTarget();
  IVisitable* const pMember =
      pTarget && pTarget->type() == IVisitable::eMember ? pTarget : context.lastVisited(IVisitable::eMember);
  if (QV_CHECK(pOwner) && QV_CHECK(pMember))
    pLoader->addValueInstanceCallbackInSetMap(p, this, PassiveRef<Entity>(static_cast<Entity*>(pOwner->identity())),
                                              static_cast<Member*>(pMember)->id());
}

// Two threads may compute an answer at once; it is the same.
bool ValueMetaType::cached(CachedNeed& need, bool (DataModelCallback::*should)() const,
                           bool (ValueMetaType::*ask)() const) const {
  if (need.known.load(std::memory_order_acquire)) return need.value;
  const ValueMetaType* const pBase = baseType();
  const bool answer = (m_pDataModelCallback && (m_pDataModelCallback->*should)()) || (pBase && (pBase->*ask)());
  need.value = answer;
  need.known.store(true, std::memory_order_release);
  return answer;
}

bool ValueMetaType::needsPostLoadSegment() const {
  return cached(m_needsPostLoadSegment, &DataModelCallback::shouldPerformPostSegmentLoad,
                &ValueMetaType::needsPostLoadSegment);
}

bool ValueMetaType::needsPostClonePaste() const {
  return cached(m_needsPostClonePaste, &DataModelCallback::shouldPerformPostClonePaste,
                &ValueMetaType::needsPostClonePaste);
}

void ValueMetaType::postLoadSegment(void* p, Segment* pSegment) {
  for (ValueMetaType* pType = this; pType; pType = pType->baseType())
    if (pType->m_pDataModelCallback) pType->m_pDataModelCallback->postSegmentLoad(p, pSegment);
}

void ValueMetaType::postClonePaste(void* p, Segment* pSegment, CloningStream* pStream, CloningContext* pCloning) {
  for (ValueMetaType* pType = this; pType; pType = pType->baseType())
    if (pType->m_pDataModelCallback) pType->m_pDataModelCallback->postClonePaste(p, pSegment, pStream, pCloning);
}

// Migration

void ValueMetaType::doPostMigrate(void* p, const IReadStreamBase* pStream, const VisitorContext& context) {
  if (ValueMetaType* const pBase = baseType()) pBase->postMigrate(p, pStream, context);
  const std::uint32_t stored = context.isMigrating() ? doMigratingVersion(p, context) : version();
  if (stored < version()) {
    if (onPostMigrate(p, stored, context) == EMigrationStatus::eComplete) doDeleteMigrationHelper(p, context);
    doMigratingVersion(p, version(), context);
  }
  if (m_pDataModelCallback) m_pDataModelCallback->postMigrate(p, stored, pStream, context);
}

EMigrationStatus ValueMetaType::onPostMigrate(void*, std::uint32_t, const VisitorContext&) {
  return EMigrationStatus::eComplete;
}

std::uint32_t ValueMetaType::doMigratingVersion(void*, const VisitorContext& context) {
  const Segment* const pSegment = context.segment();
  return pSegment ? pSegment->persistedMetaTypeVersion(this) : version();
}

void ValueMetaType::doMigratingVersion(void*, std::uint32_t, const VisitorContext&) {}
void ValueMetaType::onMigratingMemberSet(void*, std::uint32_t, MemberSet*, const VisitorContext&) {}
MigrationHelper* ValueMetaType::doMigrationHelper(void*) { return nullptr; }
void ValueMetaType::doCreateMigrationHelper(void*, const VisitorContext&) {}
bool ValueMetaType::doDeleteMigrationHelper(void*, const VisitorContext&) { return false; }
void ValueMetaType::initializeMemberSet(std::uint32_t, MemberSet*, void*, const VisitorContext&) { QV_CHECK(false); }

// Text and JSON

std::wstring ValueMetaType::doToString(const void*, const VisitorContext&) { return ToIString(m_className); }

bool ValueMetaType::doImplementJSON(void* p, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  return !m_pDataModelCallback || m_pDataModelCallback->implementJSON();
}

bool ValueMetaType::doIncludeJSON(void* p, JSONGetStream* pStream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  return !m_pDataModelCallback || m_pDataModelCallback->includeJSON(p, pStream, context);
}

bool ValueMetaType::visitsItself() const { return m_pDataModelCallback && m_pDataModelCallback->overrideVisitable(); }

void ValueMetaType::doStartGetJSON(void* p, JSONGetStream* pStream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  if (!visitsItself()) pStream->addOpeningText("{");
}

void ValueMetaType::doEndGetJSON(void* p, JSONGetStream* pStream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  if (!visitsItself()) pStream->addClosingText("}");
}

void ValueMetaType::doGetJSON(void* p, JSONGetStream* pStream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  if (m_pDataModelCallback) m_pDataModelCallback->getJSON(p, pStream, context);
}

void ValueMetaType::doSetJSON(void* p, JSONSetStream* pStream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  if (m_pDataModelCallback) m_pDataModelCallback->setJSON(p, pStream, context);
}
}
