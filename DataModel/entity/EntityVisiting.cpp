// How visitors walk through an entity, and in which version they see its member sets.
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Visitor/Visitor.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/Impl/EntityRare.h"
#include "DataModel/entity/NameValueMap.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/StreamEnd.h"

#include <algorithm>

namespace Qv {
VisitorResult Entity::accept(Visitor* visitor, bool returnPass) {
  // Traced only on the way in, not on the return pass. The text is indented by two blanks for each
  // index of the context, so three indexes give six blanks.
  if (!returnPass && PersistenceOptionGroup::dumpPersistenceInfo()) [[unlikely]]
    AppLogMgr::appLog(AppLogMgr::eTrace,
                      std::wstring(2 * visitor->visitorContext().currentIndexes().size(), L' ') + Entity::onToString());
  return visitor->visit(this, returnPass);
}

void Entity::visitChildren(Visitor* visitor, const VisitorContext& context) {
  // The named values belong to no member set. They are visited first, and before the branch for
  // migration, so that a migrating visitor gets them too.
  if (NameValueMap* const map = nameValuePair()) visitor->visit(map);
  if (context.isMigrating()) return visitStoredMemberSets(visitor);

  MemberSet* set = metaType()->memberSet();
  // A clone may be made as a base class. The walk then begins at that class, so the members of the
  // classes derived from it are left out.
  if (context.isCloning() && cloneAsMetaType()) set = cloneAsMetaType()->memberSet();
  for (; set; set = set->base()) {
    if (!context.isUndoRedoOrAbort() || !visitor->visitsDirectly()) {
      visitor->visit(set);
    } else if (set->size() != 0) {
      // A state for undo contains only the members, without any data in between.
      visitor->visitDirectly(set, set->realBaseAddress(this));
    }
  }
}

// Visits the members as an older version has stored them. The base class comes from the file. Its members can be
// visited only if this object really has such a part, which queryMTInterface() tells.
void Entity::visitStoredMemberSets(Visitor* visitor) {
  const EntityMetaType* type = metaType();
  for (int level = 0; type; ++level) {
    MemberSet* const set = type->storedMemberSet(*m_pSegment);
    visitor->visit(set);
    const EntityMetaType* const base = type->storedBaseType(*set, *m_pSegment);
    // The chain of bases comes from stored data, and a damaged one could form a circle. This limit
    // ends the loop with an exception.
    if (level == EntityMetaType::maxStoredLevels) throwCorrupt("base of a class");
    if (base && base != s_metaType() && !queryMTInterface(base))
      throw Exception(
          formatText(L"%1% has no part for %2%, its base in the stored data. If the class has lost that base, "
                     L"its MigrationHelper has to answer for it.",
                     type->name(), base->name()));
    type = base;
  }
}

Entity::Rare& Entity::rare() {
  if (!m_pRare) m_pRare = new Rare;
  return *m_pRare;
}

const EntityMetaType* Entity::cloneAsMetaType() const { return m_pRare ? m_pRare->cloneAsMetaType : nullptr; }

void Entity::cloneAsMetaType(const EntityMetaType* type) {
  AutoSaveController::cancelAutoSaveFor(this);
  // Accepts null, or a concrete class that is the entity's own or one of its bases. Anything else
  // fails the check, and the earlier value stays.
  if (type && !(type->isConcrete() && MetaType::isBaseOrSame(type, metaType()))) {
    QV_CHECK(false);
  } else if (type || m_pRare) {
    // Clearing a type on an entity without a rare part doesn't come here, so it allocates nothing.
    rare().cloneAsMetaType = type;
  }
}

// ---- versions ----

std::uint32_t Entity::migratingVersion(const EntityMetaType* type) const {
  if (!m_pRare) return type->version();
  for (const auto& [level, version] : m_pRare->migratingVersions)
    if (level == type) return version;
  QV_CHECK(MetaType::isBaseOrSame(type, metaType()), "MetaType::isBaseOrSame(pMT, metaType())");
  return type->version();
}

// Keeps at most one entry for a class, and only for a version other than the class's own. If the
// class has version 5, a call with 3 stores that 3, and a later call with 5 removes the entry.
void Entity::migratingVersion(const EntityMetaType* type, std::uint32_t version) {
  QV_CHECK(MetaType::isBaseOrSame(type, metaType()), "MetaType::isBaseOrSame(pMT, metaType())");
  if (m_pRare) {
    auto& versions = m_pRare->migratingVersions;
    const auto found =
        std::find_if(versions.begin(), versions.end(), [type](const auto& one) { return one.type == type; });
    if (found != versions.end()) versions.erase(found);
  }
  if (version != type->version()) {
    rare().migratingVersions.push_back({type, version});
  } else if (m_pRare && m_pRare->migratingVersions.empty()) {
    m_bMigrating = false;
    // The rare part may end here, so a reference from rare() must not be kept across a call of
    // this method.
    if (m_pRare->isEmpty()) delete std::exchange(m_pRare, nullptr);
  }
}

EMigrationStatus Entity::postMigrate(std::uint32_t version) {
  QV_CHECK(version == NOT_MIGRATING_VERSION);
  return EMigrationStatus::eComplete;
}
}
