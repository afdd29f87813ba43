#include "DataModel/MemberSet/ValueMetaType.h"

#include "DataModel/Cloning/CloningStream.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MultiThread/SegmentDataLoader.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Stream/JSONGetStream.h"
#include "DataModel/Stream/JSONSetStream.h"
#include "DataModel/Stream/XmlBulkStream.h"
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

#include <utility>

namespace Qv {
ValueMetaType::ValueMetaType(const UniqueString* pIdentifier, const std::string& name, std::uint32_t version,
                             const std::string& className, const UniqueString* pBaseIdentifier,
                             const std::string& addInIdentifier)
    : MemberMetaType(pIdentifier, name, version, pBaseIdentifier, eValueType, addInIdentifier), m_className(className) {
  memberSet()->meta(this);
}

ValueMetaType::ValueMetaType(const UniqueString* pIdentifier, const std::string& name, std::uint32_t version,
                             const std::string& className, const std::string& addInIdentifier)
    : ValueMetaType(pIdentifier, name, version, className, nullptr, addInIdentifier) {}

// Member sets

void ValueMetaType::fillMemberSet(void* p, const VisitorContext& context) {
  memberSet()->initialize(p, m_className.c_str());
  initializeMemberSet(version(), memberSet(), p, context);
  if (ValueMetaType* const pBase = baseType()) memberSet()->base(pBase->memberSet());
}

void ValueMetaType::initializeMemberSetIfNeeded(void* p) {
  memberSet()->fillOnce([&] { fillMemberSet(p, VisitorContext()); });
}

void ValueMetaType::initializeMemberSetIfNeeded(void* p, const VisitorContext& context) {
  for (ValueMetaType* pType = this; pType; pType = pType->baseType()) {
    pType->memberSet()->fillOnce([&] { pType->fillMemberSet(p, context); });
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
  makeOlderMemberSet(ver, [&](MemberSet* pSet) {
    onMigratingMemberSet(p, ver, pSet, context);
    Segment* const pSegment = context.segment();
    const UniqueString* const pBaseId = pSegment ? pSegment->persistedBaseMetaTypeId(this) : baseIdentifier();
    if (const auto* const pBase = dynamic_cast<ValueMetaType*>(MetaTypeMgr::get()->metaType(pBaseId)))
      pSet->base(pBase->memberSet());
  });
}

void ValueMetaType::doVisitChildren(void* p, Visitor* pVisitor, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  if (visitsItself()) return m_pCallback->visit(p, pVisitor, context);
  const auto visit = [&](MemberSet* pSet) {
    pVisitor->visitsDirectly() ? pVisitor->visitDirectly(pSet, pSet->realBaseAddress(p)) : pVisitor->visit(pSet);
  };
  if (!context.isMigrating()) {
    for (MemberSet* pSet = memberSet(); pSet; pSet = pSet->base()) visit(pSet);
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
  const MemberSet* pSet = memberSet();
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

void ValueMetaType::onPreLoad(void* p, const IReadStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const pBase = baseType()) pBase->onPreLoad(p, pStream, context);
  if (m_pCallback) m_pCallback->preLoad(p, storedVersion(p, context), pStream, context);
}

void ValueMetaType::onLoad(void* p, const IReadStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const pBase = baseType()) pBase->onLoad(p, pStream, context);
  if (m_pCallback) m_pCallback->load(p, storedVersion(p, context), pStream, context);
}

// Inside a set or map a pasted value is still to move, so it gets no hook.
void ValueMetaType::doPostLoad(void* p, const VisitorContext& context) {
  onPostLoad(p, context);
  if (!context.isCloning() || context.visitingSetOrMapMetaType() || !needsPostClonePaste()) return;
  static_cast<CloningStream*>(context.tempStream())->addPostClonePasteCallback(p, this, context.segment(), false);
}

void ValueMetaType::onPostLoad(void* p, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const pBase = baseType()) pBase->onPostLoad(p, context);
  if (!m_pCallback) return;
  m_pCallback->postLoad(p, storedVersion(p, context), context);
  registerForLaterHooks(p, context);
}

void ValueMetaType::onPreSave(const void* p, IWriteStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const pBase = baseType()) pBase->onPreSave(p, pStream, context);
  if (m_pCallback) m_pCallback->preSave(p, pStream, context);
}

void ValueMetaType::onSave(const void* p, IWriteStreamBase* pStream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const pBase = baseType()) pBase->onSave(p, pStream, context);
  if (m_pCallback) m_pCallback->save(p, pStream, context);
}

void ValueMetaType::onPostSave(const void* p, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const pBase = baseType()) pBase->onPostSave(p, context);
  if (m_pCallback) m_pCallback->postSave(p, context);
}

// Later hooks

void ValueMetaType::registerForLaterHooks(void* p, const VisitorContext& context) {
  Segment* const pSegment = context.segment();
  SegmentDataLoader* const pLoader = pSegment ? pSegment->impl()->segmentDataLoader() : nullptr;
  if (!pLoader || context.isCloning() || !needsPostLoadSegment()) return;
  Entity* const pOwner = context.currentEntity();
  if (pOwner) pLoader->keepOwner(pOwner);
  if (!context.visitingSetOrMapMetaType()) return pLoader->addValueInstanceCallback(p, this, pSegment);
  // Inside a set or map the value is still to move.
  const Member* const pMember = context.currentMember();
  if (QV_CHECK(pOwner) && QV_CHECK(pMember))
    pLoader->addValueInstanceCallbackInSetMap(p, this, PassiveRef<Entity>(pOwner), pMember->id());
}

bool ValueMetaType::needsPostLoadSegment() const {
  return asksFor(&DataModelCallback::shouldPerformPostSegmentLoad, m_needsPostLoadSegment);
}

bool ValueMetaType::needsPostClonePaste() const {
  return asksFor(&DataModelCallback::shouldPerformPostClonePaste, m_needsPostClonePaste);
}

void ValueMetaType::postLoadSegment(void* p, Segment* pSegment) {
  forEachCallback([&](DataModelCallback& callback) { callback.postSegmentLoad(p, pSegment); });
}

void ValueMetaType::postClonePaste(void* p, Segment* pSegment, CloningStream* pStream, CloningContext* pCloning) {
  forEachCallback([&](DataModelCallback& callback) { callback.postClonePaste(p, pSegment, pStream, pCloning); });
}

// Migration

void ValueMetaType::doPostMigrate(void* p, const IReadStreamBase* pStream, const VisitorContext& context) {
  if (ValueMetaType* const pBase = baseType()) pBase->postMigrate(p, pStream, context);
  const std::uint32_t stored = context.isMigrating() ? doMigratingVersion(p, context) : version();
  if (stored < version()) {
    if (onPostMigrate(p, stored, context) == EMigrationStatus::eComplete) doDeleteMigrationHelper(p, context);
    doMigratingVersion(p, version(), context);
  }
  if (m_pCallback) m_pCallback->postMigrate(p, stored, pStream, context);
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
  return !m_pCallback || m_pCallback->implementJSON();
}

bool ValueMetaType::doIncludeJSON(void* p, JSONGetStream* pStream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  return !m_pCallback || m_pCallback->includeJSON(p, pStream, context);
}

bool ValueMetaType::visitsItself() const { return m_pCallback && m_pCallback->overrideVisitable(); }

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
  const std::size_t before = pStream->text().size();
  if (m_pCallback) m_pCallback->getJSON(p, pStream, context);
  if (visitsItself() && pStream->text().size() == before) pStream->addText("null");
}

void ValueMetaType::doSetJSON(void* p, JSONSetStream* pStream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  if (!m_pCallback) return;
  if (!pStream->isComparing()) return m_pCallback->setJSON(p, pStream, context);
  JSONGetStream own;  // a callback can only set, so its own text of the value is compared
  m_pCallback->getJSON(p, &own, context);
  if (own.text().empty() || !pStream->currentJSONRef().isValid()) return;
  if (!(JSONNode(own.text()) == JSONNode(pStream->currentJSONAsText()))) pStream->noteDifference();
}
}
