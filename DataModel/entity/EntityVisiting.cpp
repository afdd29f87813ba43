// How visitors walk an entity, and which versions of its member sets they get to see.
#include "DataModel/Asset/Asset.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Visitor/Visitor.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/Impl/EntityRare.h"
#include "DataModel/entity/NameValueMap.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
VisitorResult Entity::accept(Visitor* pVisitor, bool returnPass) {
  if (!returnPass && PersistenceOptionGroup::dumpPersistenceInfo()) [[unlikely]]
    AppLogMgr::appLog(AppLogMgr::eTrace, std::wstring(2 * pVisitor->visitorContext().currentIndexes().size(), L' ') +
                                             Entity::onToString());
  return pVisitor->visit(this, returnPass);
}

void Entity::visitChildren(Visitor* pVisitor, const VisitorContext& context) {
  if (NameValueMap* const pMap = nameValuePair()) pVisitor->visit(pMap);

  MemberSet* pSet = outerMemberSet();
  if (context.isCloning() && cloneAsMetaType()) pSet = cloneAsMetaType()->memberSet();
  const bool isAssetMigrating = !context.isUndoRedoOrAbort() && context.isMigrating();
  while (pSet) {
    if (!context.isUndoRedoOrAbort() || !pVisitor->visitsDirectly()) {
      pVisitor->visit(pSet);
    } else if (pSet->size() != 0) {
      pVisitor->visitDirectly(pSet, pSet->realBaseAddress(this));  // a state has nothing between its members
    }
    MemberSet* const pBase = pSet->base();
    if (isAssetMigrating && pBase && pBase->entityMetaType()) {
      const EntityMetaType* const pMetaType = pBase->entityMetaType();
      const std::uint32_t storedVersion = m_pSegment->persistedMetaTypeVersion(pMetaType);
      if (storedVersion < pMetaType->version()) {
        m_bMigrating = true;
        pSet = pMetaType->memberSet(storedVersion);
        continue;
      }
    }
    pSet = pBase;
  }
}

Entity::Rare& Entity::rare() {
  if (!m_pRare) m_pRare = new Rare;
  return *m_pRare;
}

const EntityMetaType* Entity::cloneAsMetaType() const { return m_pRare ? m_pRare->cloneAsMetaType : nullptr; }

void Entity::cloneAsMetaType(const EntityMetaType* pMetaType) {
  if (pMetaType && !(pMetaType->isConcrete() && MetaType::isBaseOrSame(pMetaType, metaType()))) {
    QV_CHECK(false);
  } else if (pMetaType || m_pRare) {
    rare().cloneAsMetaType = pMetaType;
  }
}

// ---- versions ----

std::uint32_t Entity::migratingVersion(const EntityMetaType* pMT) const {
  if (!m_pRare) return pMT->version();
  QV_CHECK(MetaType::isBaseOrSame(pMT, metaType()));
  const auto found = m_pRare->migratingVersions.find(pMT);
  return found == m_pRare->migratingVersions.end() ? pMT->version() : found->second;
}

void Entity::migratingVersion(const EntityMetaType* pMT, std::uint32_t version) {
  QV_CHECK(MetaType::isBaseOrSame(pMT, metaType()));
  if (version != pMT->version()) {
    rare().migratingVersions[pMT] = version;
  } else if (m_pRare) {
    m_pRare->migratingVersions.erase(pMT);
    if (m_pRare->migratingVersions.empty()) m_bMigrating = false;
  }
}

EMigrationStatus Entity::postMigrate(std::uint32_t version) {
  QV_CHECK(version == NOT_MIGRATING_VERSION);
  return EMigrationStatus::eComplete;
}
}
