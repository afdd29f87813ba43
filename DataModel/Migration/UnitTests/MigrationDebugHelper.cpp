#include "DataModel/Migration/UnitTests/MigrationDebugHelper.h"

#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Migration/Samples/MigratorRuns.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"

namespace Qv {
MigrationDebugHelper::MigrationDebugHelper() : m_pSegment(Segment::makeTransientStandalone("MigrationDebugTanisent")) {
  ranAssetMigrators().clear();
  ranDocumentMigrators().clear();
  ranSegmentMigrators().clear();
}

MigrationDebugHelper::~MigrationDebugHelper() {
  for (auto restore = m_restorations.rbegin(); restore != m_restorations.rend(); ++restore) (*restore)();
  m_pSegment->close();
  ranAssetMigrators().clear();
  ranDocumentMigrators().clear();
}

// ---- Classes ----

// Makes the set the current one of the class. All member sets of derived classes, also of their older versions, get it
// as their base.
template <class Type>
void MigrationDebugHelper::replaceMemberSet(Type* type, MemberSet* set) {
  type->m_pMemberSet = set;
  for (const auto& entry : MetaTypeDebugHelper::theMetaTypeMap()) {
    if (auto* const other = dynamic_cast<Type*>(entry.second)) {
      other->forEachMemberSet([&](MemberSet& derived) {
        if (derived.base() && derived.base()->meta() == type) derived.base(set);
      });
    }
  }
}

template <class Type>
void MigrationDebugHelper::changeMemberSet(Type* type, unsigned version, const std::function<void(MemberSet*)>& fill) {
  m_metaTypeDebugHelper.changeMetaTypeVersion(type, version);
  MemberSet* const set = m_newMemberSets.emplace_back(std::make_unique<MemberSet>()).get();
  set->meta(type);
  set->base(type->baseType() ? type->baseType()->memberSet() : nullptr);
  fill(set);
  set->markReady();
  replaceMemberSet(type, set);
  m_restorations.push_back([type] { replaceMemberSet(type, type->m_pOwnMemberSet.get()); });
}

void MigrationDebugHelper::changeMetaTypeVersion(MetaType* metaType, unsigned version) {
  if (auto* const type = dynamic_cast<EntityMetaType*>(metaType)) {
    const StrongRef<Entity> entity = type->create(m_pSegment);
    entity->doInitializeMigrationHelpers();
    changeMemberSet(type, version, [&](MemberSet* set) { type->onMigratingMemberSet(entity.target(), version, set); });
    entity->doUninitializeMigrationHelpers();
    return;
  }
  auto* const type = &dynamic_cast<ValueMetaType&>(*metaType);
  void* const value = type->construct();
  VisitorContext context;
  context.segment(m_pSegment);
  createMigrationHelpers(type, value);
  changeMemberSet(type, version, [&](MemberSet* set) { type->onMigratingMemberSet(value, version, set, context); });
  deleteMigrationHelpers(type, value);
  type->destruct(value);
}

void MigrationDebugHelper::createMigrationHelpers(MetaType* valueMetaType, void* value) {
  VisitorContext context;
  context.segment(m_pSegment);
  for (auto* type = static_cast<ValueMetaType*>(valueMetaType); type; type = type->baseType())
    type->doCreateMigrationHelper(value, context);
}

void MigrationDebugHelper::deleteMigrationHelpers(MetaType* valueMetaType, void* value) {
  VisitorContext context;
  context.segment(m_pSegment);
  for (auto* type = static_cast<ValueMetaType*>(valueMetaType); type; type = type->baseType())
    type->doDeleteMigrationHelper(value, context);
}

// ---- Numbers of migrators ----

template <class Type>
void MigrationDebugHelper::changeNumber(Type* type, const std::string& module, unsigned number) {
  const unsigned before = type->maxMigratorNumber(module);
  if (number == before) return;
  type->maxMigratorNumber(module, number);
  m_restorations.push_back([type, module, before] { type->maxMigratorNumber(module, before); });
}

void MigrationDebugHelper::changeAssetTypeVersion(AssetType* type, const std::string& module, unsigned number) {
  changeNumber(type, module, number);
}

void MigrationDebugHelper::changeDocumentTypeVersion(DocumentType* type, const std::string& module, unsigned number) {
  changeNumber(type, module, number);
}

void MigrationDebugHelper::changeSegmentTypeVersion(SegmentType* type, const std::string& module, unsigned number) {
  changeNumber(type, module, number);
}
}
