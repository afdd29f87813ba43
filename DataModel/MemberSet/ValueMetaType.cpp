/*
 * Implements what value structs share: filling their member sets, visiting their members, running
 * their load and save hooks, converting older versions and reading or writing JSON. A member set
 * is filled on first use from a live instance, and the callback may be attached meanwhile, so
 * loading, saving, visiting and the JSON methods fill the set before they look at m_pCallback. In
 * the load and save hooks the base comes before the derived type. An older version needs
 * prepareMigration before its members are visited and doPostMigrate afterwards. Hooks that must
 * wait for the segment or a paste are registered in doPostLoad.
 */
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
#include "Platform/Base/OS.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/StreamEnd.h"

#include <utility>

namespace Qv {
ValueMetaType::ValueMetaType(const UniqueString* identifier, const std::string& name, std::uint32_t version,
                             const std::string& className, const UniqueString* baseIdentifier,
                             const std::string& addInIdentifier)
    : MemberMetaType(identifier, name, version, baseIdentifier, eValueType, addInIdentifier), m_className(className) {
  memberSet()->meta(this);
}

ValueMetaType::ValueMetaType(const UniqueString* identifier, const std::string& name, std::uint32_t version,
                             const std::string& className, const std::string& addInIdentifier)
    : ValueMetaType(identifier, name, version, className, nullptr, addInIdentifier) {}

// ---- Member sets ----

void ValueMetaType::fillMemberSet(void* p, const VisitorContext& context) {
  // The set is bound to the instance p first, because the struct adds its members relative to it
  // in the next step. The base set is just linked here and not filled.
  memberSet()->initialize(p, m_className.c_str());
  initializeMemberSet(version(), memberSet(), p, context);
  if (ValueMetaType* const base = baseType()) memberSet()->base(base->memberSet());
}

// Fills the set of this type alone. The overload with a context also goes through the base types.
void ValueMetaType::initializeMemberSetIfNeeded(void* p) {
  memberSet()->fillOnce([&] { fillMemberSet(p, VisitorContext()); });
}

void ValueMetaType::initializeMemberSetIfNeeded(void* p, const VisitorContext& context) {
  // fillMemberSet links a base set without filling it, so each base type gets its own turn,
  // measured in the same instance.
  for (ValueMetaType* type = this; type; type = type->baseType())
    type->memberSet()->fillOnce([&] { type->fillMemberSet(p, context); });
}

// Prepares a value for reading an older version. The migration helper is made first, because the offsets of the older
// member set are measured in it.
void ValueMetaType::prepareMigration(void* p, const VisitorContext& context) {
  for (ValueMetaType* type = this; type; type = type->baseType()) {
    const std::uint32_t stored = context.segment()->persistedMetaTypeVersion(type);
    type->doMigratingVersion(p, stored, context);
    // Goes on to the base instead of stopping, since each type has its own version. If the derived
    // type is stored as 3 of 3 and its base as 1 of 2, just the base gets a helper and an older
    // member set.
    if (stored >= type->version()) continue;
    type->doCreateMigrationHelper(p, context);
    type->migratingMemberSetIfNeeded(p, stored, context);
  }
}

void ValueMetaType::migratingMemberSetIfNeeded(void* p, std::uint32_t ver, const VisitorContext& context) {
  QV_CHECK(ver < version());
  makeOlderMemberSet(ver, [&](MemberSet* set) { onMigratingMemberSet(p, ver, set, context); });
}

static void visitValueSet(MemberSet* set, void* value, Visitor* visitor) {
  // Values can contain values, so visiting recurses. An exception can be reported, whereas a stack
  // overflow would end the process.
  if (OS::platformStackNearlyFull()) throw Exception(L"The values of an entity are nested too deeply.");
  if (visitor->visitsDirectly())
    visitor->visitDirectly(set, set->realBaseAddress(value));
  else
    visitor->visit(set);
}

// A struct that visits itself takes precedence over both member set paths, even during migration.
// Otherwise the sets are visited from the derived type up to its bases.
void ValueMetaType::doVisitChildren(void* p, Visitor* visitor, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  if (visitsItself()) return m_pCallback->visit(p, visitor, context);
  if (context.isMigrating()) return visitStoredMemberSets(p, visitor, context);
  for (MemberSet* set = memberSet(); set; set = set->base()) visitValueSet(set, p, visitor);
}

// Visits the members as an older version has stored them. The base struct of that time may still be a base today.
// Otherwise the struct must have set it as the base for that version. Then its queryMTInterface tells where that part
// lies.
void ValueMetaType::visitStoredMemberSets(void* value, Visitor* visitor, const VisitorContext& context) {
  ValueMetaType* type = this;
  for (int level = 0; type; ++level) {
    MemberSet* const set = type->storedMemberSet(*context.segment());
    visitValueSet(set, value, visitor);
    type = type->storedBaseType(*set, *context.segment());
    if (!type) return;
    const bool isOfToday = isBaseOrSame(type, this);
    // Stays null for a base of today, and also for a former base that the older set does not name.
    // The next line accepts the first case and rejects the second as corrupt.
    void* const part = !isOfToday && set->base() == type->memberSet() ? type->queryMTInterface(value) : nullptr;
    // The level counts from 0, so at most maxStoredLevels + 1 sets are visited. If the last of
    // them still names a base, the chain is treated as corrupt, which also ends a chain that runs
    // in a circle.
    if ((!isOfToday && !part) || level == maxStoredLevels) throwCorrupt("base of a class");
    // A base of today was prepared together with the derived type. A former base is no longer
    // reached through baseType(), so it is filled and prepared here, before the next round visits
    // its set.
    if (!part) continue;
    type->initializeMemberSetIfNeeded(part, context);
    type->prepareMigration(part, context);
  }
}

// ---- Loading and saving ----

bool ValueMetaType::mayStoreNothing() {
  // The prototype exists only to fill the member sets and is destroyed right after. If none can be
  // made, the answer is true, because nothing proves that bytes are stored. The same holds for a
  // struct that visits itself.
  void* const prototype = construct();
  if (!prototype) return true;
  initializeMemberSetIfNeeded(prototype, VisitorContext());
  destruct(prototype);
  for (const MemberSet* set = memberSet(); set && !visitsItself(); set = set->base())
    if (set->storesBytes()) return false;
  return true;
}

bool ValueMetaType::isPlain() const {
  // The loop stops at the first set that is not ready or not plain, so reaching null means that
  // all of them passed.
  const MemberSet* set = memberSet();
  while (set && set->isReady() && set->isPlain()) set = set->base();
  if (set) return false;  // another thread may still be filling the set and attaching the callback
  return !visitsItself();
}

std::uint32_t ValueMetaType::storedVersion(void* p, const VisitorContext& context) {
  const std::uint32_t stored = context.isMigrating() ? doMigratingVersion(p, context) : version();
  // The marker currentVersion is turned into the real number, so that callbacks can compare
  // versions.
  return stored == currentVersion ? version() : stored;
}

void ValueMetaType::doLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  // Has to precede the hooks, which may already ask for the stored version or use the migration
  // helper.
  if (context.isMigrating()) prepareMigration(p, context);
  if (const XmlBulkStream* const xmlStream = xml(stream)) xmlStream->memberNode(context);
  onPreLoad(p, stream, context);
  onLoad(p, stream, context);
}

void ValueMetaType::doSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(const_cast<void*>(p), context);
  onPreSave(p, stream, context);
  // The XML node is added after the pre-save hook but before the save hook. In doLoad the node is
  // selected before both hooks.
  if (XmlBulkStream* const xmlStream = xml(stream)) xmlStream->appendMember(context);
  onSave(p, stream, context);
}

void ValueMetaType::onPreLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  // The base goes first, so for C derived from B derived from A the order is A, B, C. Each level
  // works out its own stored version, because the versions of A and C are independent.
  if (ValueMetaType* const base = baseType()) base->onPreLoad(p, stream, context);
  if (m_pCallback) m_pCallback->preLoad(p, storedVersion(p, context), stream, context);
}

void ValueMetaType::onLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const base = baseType()) base->onLoad(p, stream, context);
  if (m_pCallback) m_pCallback->load(p, storedVersion(p, context), stream, context);
}

// A pasted value in a set or map gets no hook, since it will be moved after the load.
void ValueMetaType::doPostLoad(void* p, const VisitorContext& context) {
  onPostLoad(p, context);
  if (hasCallbacks()) registerForLaterHooks(p, context);
  if (!context.isCloning() || context.visitingSetOrMapMetaType() || !needsPostClonePaste()) return;
  // The cast relies on the temporary stream being a CloningStream while the context is cloning,
  // which is tested above.
  static_cast<CloningStream*>(context.tempStream())->addPostClonePasteCallback(p, this, context.segment(), false);
}

void ValueMetaType::onPostLoad(void* p, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const base = baseType()) base->onPostLoad(p, context);
  if (m_pCallback) m_pCallback->postLoad(p, storedVersion(p, context), context);
}

void ValueMetaType::onPreSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const base = baseType()) base->onPreSave(p, stream, context);
  if (m_pCallback) m_pCallback->preSave(p, stream, context);
}

void ValueMetaType::onSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const base = baseType()) base->onSave(p, stream, context);
  if (m_pCallback) m_pCallback->save(p, stream, context);
}

void ValueMetaType::onPostSave(const void* p, const VisitorContext& context) {
  if (!hasCallbacks()) return;
  if (ValueMetaType* const base = baseType()) base->onPostSave(p, context);
  if (m_pCallback) m_pCallback->postSave(p, context);
}

// ---- Later hooks ----

void ValueMetaType::registerForLaterHooks(void* p, const VisitorContext& context) {
  Segment* const segment = context.segment();
  SegmentDataLoader* const loader = segment ? segment->impl()->segmentDataLoader() : nullptr;
  if (!loader || context.isCloning() || !needsPostLoadSegment()) return;
  Entity* const owner = context.currentEntity();
  // During migration the value itself is not registered, just the entity that owns it.
  if (owner && context.isMigrating()) return loader->addOwnerOfConvertedValues(owner);
  if (owner) loader->keepOwner(owner);
  const Member* const member = context.visitingSetOrMapMetaType() ? context.setOrMapMember() : nullptr;
  // The loader gets the bare address, so the value must stay where it is until the hook runs.
  // keepOwner is called first because that address lies within the owner.
  if (!member) return loader->addValueInstanceCallback(p, this, segment);
  // A value in a set or map will be moved after the load, so it is found by its owner and member later.
  if (QV_CHECK(owner)) loader->addValueInstanceCallbackInSetMap(p, this, PassiveRef<Entity>(owner), member->id());
}

bool ValueMetaType::needsPostLoadSegment() const {
  return asksFor(&DataModelCallback::shouldPerformPostSegmentLoad, m_needsPostLoadSegment);
}

bool ValueMetaType::needsPostClonePaste() const {
  return asksFor(&DataModelCallback::shouldPerformPostClonePaste, m_needsPostClonePaste);
}

void ValueMetaType::postLoadSegment(void* p, Segment* segment) {
  forEachCallback([&](DataModelCallback& callback) { callback.postSegmentLoad(p, segment); });
}

void ValueMetaType::postClonePaste(void* p, Segment* segment, CloningStream* stream, CloningContext* cloning) {
  forEachCallback([&](DataModelCallback& callback) { callback.postClonePaste(p, segment, stream, cloning); });
}

// ---- Migration ----

void ValueMetaType::doPostMigrate(void* p, const IReadStreamBase* stream, const VisitorContext& context) {
  // The base finishes its migration before the derived type starts, so onPostMigrate can rely on a
  // converted base part.
  if (ValueMetaType* const base = baseType()) base->postMigrate(p, stream, context);
  // Read before the version is updated below, and passed on to the callback at the end. With 2
  // stored and 4 current, onPostMigrate gets 2, the value is then marked as 4, and the callback
  // still learns that it came from 2.
  const std::uint32_t stored = context.isMigrating() ? doMigratingVersion(p, context) : version();
  if (stored < version()) {
    const bool isComplete = onPostMigrate(p, stored, context) == EMigrationStatus::eComplete;
    // In a set or map the values will be moved, so the helper can't be kept for a migrator.
    if (isComplete || context.visitingSetOrMapMetaType()) doDeleteMigrationHelper(p, context);
    doMigratingVersion(p, version(), context);
  }
  if (m_pCallback) m_pCallback->postMigrate(p, stored, stream, context);
}

// By default there is nothing left to do, so doPostMigrate deletes the helper at once. A struct
// that returns another status keeps its helper, except in a set or map.
EMigrationStatus ValueMetaType::onPostMigrate(void*, std::uint32_t, const VisitorContext&) {
  return EMigrationStatus::eComplete;
}

// Without a segment there is no record of stored versions, so the value counts as current.
std::uint32_t ValueMetaType::doMigratingVersion(void*, const VisitorContext& context) {
  const Segment* const segment = context.segment();
  return segment ? segment->persistedMetaTypeVersion(this) : version();
}

// The default ignores the version it is given, and the getter above goes on asking the segment. A
// struct that tracks the version itself overrides both.
void ValueMetaType::doMigratingVersion(void*, std::uint32_t, const VisitorContext&) {}
void ValueMetaType::onMigratingMemberSet(void*, std::uint32_t, MemberSet*, const VisitorContext&) {}
MigrationHelper* ValueMetaType::doMigrationHelper(void*) { return nullptr; }
void ValueMetaType::doCreateMigrationHelper(void*, const VisitorContext&) {}
bool ValueMetaType::doDeleteMigrationHelper(void*, const VisitorContext&) { return false; }
// A struct has to override this one. Reaching the default means that it has described no members,
// which the check reports.
void ValueMetaType::initializeMemberSet(std::uint32_t, MemberSet*, void*, const VisitorContext&) { QV_CHECK(false); }

// ---- Text and JSON ----

std::wstring ValueMetaType::doToString(const void*, const VisitorContext&) { return ToIString(m_className); }

bool ValueMetaType::doImplementJSON(void* p, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  return !m_pCallback || m_pCallback->implementJSON();
}

bool ValueMetaType::doIncludeJSON(void* p, JSONGetStream* stream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  return !m_pCallback || m_pCallback->includeJSON(p, stream, context);
}

bool ValueMetaType::visitsItself() const { return m_pCallback && m_pCallback->overrideVisitable(); }

void ValueMetaType::doStartGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  // A struct that visits itself writes its whole JSON text, including brackets if it needs them.
  // doEndGetJSON uses the same test, so the braces stay paired.
  if (!visitsItself()) stream->addOpeningText("{");
}

void ValueMetaType::doEndGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  if (!visitsItself()) stream->addClosingText("}");
}

void ValueMetaType::doGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  const std::size_t before = stream->text().size();
  if (m_pCallback) m_pCallback->getJSON(p, stream, context);
  // A callback that wrote nothing would leave a name without a value and break the JSON text. The
  // length before and after the call shows whether that happened.
  if (visitsItself() && stream->text().size() == before) stream->addText("null");
}

void ValueMetaType::doSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) {
  initializeMemberSetIfNeeded(p, context);
  if (!m_pCallback) return;
  if (!stream->isComparing()) return m_pCallback->setJSON(p, stream, context);
  JSONGetStream own;  // The callback can only set a value. So the value's own JSON is compared instead.
  m_pCallback->getJSON(p, &own, context);
  // With no text of its own or nothing to compare with, the value counts as equal and no
  // difference is noted.
  if (own.text().empty() || !stream->currentJSONRef().isValid()) return;
  // Both sides are parsed and compared as nodes, so that mere differences in spacing do not count.
  if (!(JSONNode(own.text()) == JSONNode(stream->currentJSONRef().stringify(/*indented*/ false))))
    stream->noteDifference();
}
}
