// The table of meta types that a stored segment refers to, and the positions of its entities' records.
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Objects/AddIn.h"
#include <algorithm>

namespace Qv {
namespace {
// The class whose members the type's set continues, as it is now; null at the end of the chain.
MetaType* nextBase(const MemberSet* pMemberSet) {
  const MemberSet* const pBase = pMemberSet ? pMemberSet->base() : nullptr;
  return pBase ? pBase->meta() : nullptr;
}

MetaTypeRecord makeRecord(const MetaType* pMetaType, const MetaType* pBase) {
  return {pMetaType->identifier(), pBase ? pBase->identifier() : pMetaType->baseIdentifier(), pMetaType->version(),
          pMetaType->addInIdentifier(), {}, nullptr};
}
}

void SegmentImpl::clearPersistedMetaTypes() {
  m_persistedMetaTypes.clear();
  m_persistedMetaTypeIndices.clear();
}

void SegmentImpl::addPersistedMetaType(MetaTypeRecord record) {
  const auto index = static_cast<unsigned int>(MIN_PERSISTED_ENTITY_META_TYPE_INDEX + m_persistedMetaTypes.size());
  m_persistedMetaTypeIndices[record.identifier] = index;
  m_persistedMetaTypes.push_back(std::move(record));
}

// Types get their indices in the order in which they turn up, each before those of its base types that are new.
void SegmentImpl::buildMetaTypeRecords(const std::vector<Entity*>& entities,
                                       const std::set<ValueMetaType*>& valueTypes) {
  QV_CHECK(!m_bStandalone);
  clearPersistedMetaTypes();
  for (const Entity* const pEntity : entities) {
    EntityMetaType* pMetaType = pEntity->metaType();
    const auto known = m_persistedMetaTypeIndices.find(pMetaType->identifier());
    if (known == m_persistedMetaTypeIndices.end()) {
      const std::size_t first = m_persistedMetaTypes.size();
      while (pMetaType && !m_persistedMetaTypeIndices.count(pMetaType->identifier())) {
        auto* const pBase = static_cast<EntityMetaType*>(nextBase(pMetaType->memberSet()));
        addPersistedMetaType(makeRecord(pMetaType, pBase));
        pMetaType = pBase;
      }
      m_persistedMetaTypes[first].entityIds.push_back(pEntity->id());
    } else {
      m_persistedMetaTypes[known->second - MIN_PERSISTED_ENTITY_META_TYPE_INDEX].entityIds.push_back(pEntity->id());
    }
  }

  std::vector<ValueMetaType*> values(valueTypes.begin(), valueTypes.end());
  std::sort(values.begin(), values.end(),
            [](const MetaType* a, const MetaType* b) { return a->identifier()->name() < b->identifier()->name(); });
  for (ValueMetaType* pMetaType : values)
    while (pMetaType && !m_persistedMetaTypeIndices.count(pMetaType->identifier())) {
      auto* const pBase = static_cast<ValueMetaType*>(nextBase(pMetaType->memberSet(pMetaType->version())));
      addPersistedMetaType(makeRecord(pMetaType, pBase));
      pMetaType = pBase;
    }
}

void SegmentImpl::findEntityMetaTypes() {
  m_bStoresOlderTypes = false;
  for (MetaTypeRecord& record : m_persistedMetaTypes) {
    MetaType* const pMetaType = MetaTypeMgr::get()->metaType(record.identifier);
    record.pEntityMetaType = dynamic_cast<EntityMetaType*>(pMetaType);
    if (pMetaType && record.version < pMetaType->version()) m_bStoresOlderTypes = true;
  }
}

void SegmentImpl::noteUnknownMetaType(const MetaTypeRecord& record) {
  if (!record.addInIdentifier.empty() && !AddInMgr::get()->addIn(record.addInIdentifier))
    m_pAsset->impl()->isAddInMissing(true);
}

void SegmentImpl::noteUnknownMetaType(const std::string& identifier) {
  const auto known = m_persistedMetaTypeIndices.find(UniqueString::find(identifier, /*create*/ false));
  if (known != m_persistedMetaTypeIndices.end()) noteUnknownMetaType(persistedMetaType(known->second));
}

unsigned int SegmentImpl::persistedMetaTypeIndex(const MetaType* pMetaType) const {
  const auto found = m_persistedMetaTypeIndices.find(pMetaType->identifier());
  return found == m_persistedMetaTypeIndices.end() ? 0 : found->second;
}

const MetaTypeRecord& SegmentImpl::persistedMetaType(unsigned int index) const {
  static const auto& none = *new MetaTypeRecord;
  if (!QV_CHECK((index - MIN_PERSISTED_ENTITY_META_TYPE_INDEX) < m_persistedMetaTypes.size())) return none;
  return m_persistedMetaTypes[index - MIN_PERSISTED_ENTITY_META_TYPE_INDEX];
}

std::uint32_t SegmentImpl::persistedMetaTypeVersion(const MetaType* pMetaType) const {
  if (!QV_CHECK(pMetaType != NULL)) return 0;
  const unsigned int index = persistedMetaTypeIndex(pMetaType);
  return index ? persistedMetaType(index).version : pMetaType->version();
}

const UniqueString* SegmentImpl::persistedBaseMetaTypeId(const MetaType* pMetaType) const {
  const unsigned int index = persistedMetaTypeIndex(pMetaType);
  return index ? persistedMetaType(index).baseIdentifier : pMetaType->baseIdentifier();
}

// ---- positions ----

namespace {
SegmentImpl::Positions::const_iterator findPosition(const SegmentImpl::Positions& positions, uint64 id) {
  return std::lower_bound(positions.begin(), positions.end(), id,
                          [](const auto& position, uint64 id) { return position.first < id; });
}
}

// Streams write and list them by ascending id, so they nearly always go to the end. The first position of an id stays.
void SegmentImpl::setPosition(Positions& positions, uint64 id, uint64 position) {
  if (positions.empty() || positions.back().first < id) {
    positions.emplace_back(id, position);
  } else if (const auto place = findPosition(positions, id); place->first != id) {
    positions.emplace(place, id, position);
  }
}

uint64 SegmentImpl::entityOffset(uint64 id) const {
  const auto it = findPosition(m_entityIdToPosition, id);
  return QV_CHECK(it != m_entityIdToPosition.end() && it->first == id) ? it->second : 0;
}

uint64 SegmentImpl::commonDataPosition(uint64 id) const {
  const auto it = findPosition(m_commonDataPositions, id);
  return it != m_commonDataPositions.end() && it->first == id ? it->second : 0;
}

void SegmentImpl::clearEntityPositions() {
  m_entityIdToPosition.clear();
  m_commonDataPositions.clear();
}
}
