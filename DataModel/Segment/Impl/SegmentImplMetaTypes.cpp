// The table of meta types that a stored segment refers to, and the positions of its entities' records.
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Migration/RetiredClasses.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Prefetch.h"
#include "Platform/Base/Status.h"
#include "Platform/Objects/AddIn.h"

#include <algorithm>

namespace Qv {
namespace {
// Anything that is not an entity meta type is taken to be a value meta type without a check, so no
// third kind may come here. The result can be null, which addMetaTypeWithBases allows for.
const MemberSet* memberSetOf(MetaType* metaType) {
  if (const auto* const entityMetaType = dynamic_cast<EntityMetaType*>(metaType)) return entityMetaType->memberSet();
  return static_cast<ValueMetaType*>(metaType)->memberSet();
}
}

// Both containers go together, since the indices in the map are places in the vector.
void SegmentImpl::clearPersistedMetaTypes() {
  m_stored.metaTypes.clear();
  m_stored.metaTypeIndices.clear();
}

// The index is the place in the vector plus MIN_PERSISTED_ENTITY_META_TYPE_INDEX: the first record
// gets that minimum itself, the third gets it plus 2. Records must therefore never be reordered or
// removed singly. Adding one may move the others in memory, so a reference from persistedMetaType
// doesn't outlast this call.
unsigned int SegmentImpl::addPersistedMetaType(MetaTypeRecord record) {
  const auto index = static_cast<unsigned int>(MIN_PERSISTED_ENTITY_META_TYPE_INDEX + m_stored.metaTypes.size());
  m_stored.metaTypeIndices[record.identifier] = index;
  m_stored.metaTypes.push_back(std::move(record));
  return index;
}

// Adds records of the type and of its base types. The base types are the present ones, which the member sets know.
unsigned int SegmentImpl::addMetaTypeWithBases(MetaType* metaType) {
  const MemberSet* const memberSet = memberSetOf(metaType);
  // Stays null for a type without a member set or without a base there. The record then takes the
  // base identifier that the type itself names, and no base record is added.
  MetaType* const base = memberSet && memberSet->base() ? memberSet->base()->meta() : nullptr;
  const unsigned int index = addPersistedMetaType({metaType->identifier(),
                                                   base ? base->identifier() : metaType->baseIdentifier(),
                                                   metaType->version(),
                                                   metaType->addInIdentifier(),
                                                   {},
                                                   nullptr});
  // Runs after the type has its own record, so a new type at index n puts its new base at n + 1
  // and the base of that at n + 2. A base that is already recorded ends the climb, so types that
  // share a base share its record.
  if (base && persistedMetaTypeIndex(base) == 0) addMetaTypeWithBases(base);
  return index;
}

// Makes the records of all types. A type gets its index when it turns up first, before the indices of its new base
// types.
void SegmentImpl::buildMetaTypeRecords(const std::vector<StrongRef<Entity>>& entities,
                                       const std::set<ValueMetaType*>& valueTypes) {
  QV_CHECK(!m_bStandalone);
  clearPersistedMetaTypes();
  const EntityMetaType* last = nullptr;  // most neighbours are of the same class
  unsigned int index = 0;
  const auto target = [](const StrongRef<Entity>& entity) { return entity.target(); };
  forEachPrefetched(entities, target, [&](const StrongRef<Entity>& entity) {
    EntityMetaType* const type = entity->metaType();
    // Looks the type up only when it differs from the previous entity's. For types A, A, B, A
    // there are three lookups, at the first, third and fourth entity. A result of 0 means that the
    // type has no record yet, and the next line adds one.
    if (std::exchange(last, type) != type) index = persistedMetaTypeIndex(type);
    if (index == 0) index = addMetaTypeWithBases(type);
    // Goes through the index each time, because a reference to the record would dangle once a new
    // type makes the vector grow.
    m_stored.metaTypes[index - MIN_PERSISTED_ENTITY_META_TYPE_INDEX].entityIds.push_back(entity->id());
  });

  std::vector<ValueMetaType*> values(valueTypes.begin(), valueTypes.end());
  // The set is ordered by address, which can differ from run to run. Sorting by name gives the
  // same types the same order of records.
  std::sort(values.begin(), values.end(),
            [](const MetaType* a, const MetaType* b) { return a->identifier()->name() < b->identifier()->name(); });
  // A value type may have got its record as the base of an earlier one, and must not get a second.
  for (ValueMetaType* const metaType : values)
    if (persistedMetaTypeIndex(metaType) == 0) addMetaTypeWithBases(metaType);
}

// Ties each record to the type that is registered now. The pointer becomes null for an unknown
// type and also for a value type, yet an older value type still counts for hasOlderTypes: a record
// of version 2 sets it when the present type has version 3. Unknown types and records with a newer
// version don't set it.
void SegmentImpl::findEntityMetaTypes() {
  m_stored.hasOlderTypes = false;
  for (MetaTypeRecord& record : m_stored.metaTypes) {
    MetaType* const metaType = MetaTypeMgr::get()->metaType(record.identifier);
    record.entityMetaType = dynamic_cast<EntityMetaType*>(metaType);
    if (metaType && record.version < metaType->version()) m_stored.hasOlderTypes = true;
  }
}

// Asks without creating a UniqueString, so a mere question adds no identifier.
bool SegmentImpl::storesMetaType(const std::string& identifier) const {
  return m_stored.metaTypeIndices.contains(UniqueString::find(identifier, /*create*/ false));
}

// Finds the type, and loads its add-in if need be, since an add-in may register its types only when it is loaded.
MetaType* SegmentImpl::findStoredType(const MetaTypeRecord& record) {
  if (MetaType* const metaType = MetaTypeMgr::get()->metaType(record.identifier)) return metaType;
  AddIn* const addIn = AddInMgr::get()->addIn(record.addInIdentifier);
  // Loading is pointless when the add-in is unknown, when its interface is already there, or when
  // the class is retired. The type then counts as unknown, and the caller gets null.
  if (!addIn || addIn->addInInterface() || RetiredClasses::contains(record.identifier)) return nullptr;
  Status loading;
  addIn->loadInterface(loading, /*server*/ true);
  // A failed load is only logged. The lookup below decides, and gives null if the type is still
  // not registered.
  if (loading.isError())
    AppLogMgr::appLogEx(AppLogMgr::eFailure, loading.toString(), "Qv::SegmentImpl::findStoredType");
  return MetaTypeMgr::get()->metaType(record.identifier);
}

// Gives 0 for a type without a record, and callers rely on no real index being 0.
unsigned int SegmentImpl::persistedMetaTypeIndex(const MetaType* metaType) const {
  const auto found = m_stored.metaTypeIndices.find(metaType->identifier());
  return found == m_stored.metaTypeIndices.end() ? 0 : found->second;
}

const MetaTypeRecord& SegmentImpl::persistedMetaType(unsigned int index) const {
  // Made once and never deleted, so the reference stays valid up to the end of the process.
  static const auto& none = *new MetaTypeRecord;
  // One comparison covers both ends: the subtraction is unsigned, so an index below the minimum
  // wraps round to a huge number and fails as well.
  if (!QV_CHECK((index - MIN_PERSISTED_ENTITY_META_TYPE_INDEX) < m_stored.metaTypes.size(),
                "(nIndex - MIN_PERSISTED_ENTITY_META_TYPE_INDEX) < m_persistedMetaTypes.size()"))
    return none;
  return m_stored.metaTypes[index - MIN_PERSISTED_ENTITY_META_TYPE_INDEX];
}

// A type without a record answers with its present version, so it never looks older than it is
// now.
std::uint32_t SegmentImpl::persistedMetaTypeVersion(const MetaType* metaType) const {
  passAutoSaveGate();
  if (!QV_CHECK(metaType != NULL, "pMetaType != NULL")) return 0;
  const unsigned int index = persistedMetaTypeIndex(metaType);
  return index ? persistedMetaType(index).version : metaType->version();
}

const UniqueString* SegmentImpl::persistedBaseMetaTypeId(const MetaType* metaType) const {
  passAutoSaveGate();
  const unsigned int index = persistedMetaTypeIndex(metaType);
  return index ? persistedMetaType(index).baseIdentifier : metaType->baseIdentifier();
}

// Climbs from the type to its bases and tells whether an older type was stored with a base that is
// no longer registered. If version 2 is stored, version 3 is present and the stored base can't be
// found, the answer is true. The limit on levels ends the climb even if stored bases lead back to
// each other.
bool SegmentImpl::hadUnknownBase(const MetaType* metaType) const {
  for (int level = 0; metaType && level < EntityMetaType::maxStoredLevels; ++level) {
    const bool isOlder = persistedMetaTypeVersion(metaType) < metaType->version();
    // Only an older type follows its stored base, since its bases may have changed. Others follow
    // the present one.
    const UniqueString* const base = isOlder ? persistedBaseMetaTypeId(metaType) : metaType->baseIdentifier();
    metaType = MetaTypeMgr::get()->metaType(base);
    if (isOlder && base && !metaType) return true;
  }
  return false;
}

// ---- positions ----

namespace {
// A binary search, so the positions must be sorted by id. It gives the first entry whose id is not
// smaller, which may be another id or the end, and callers must check for both.
SegmentImpl::Positions::const_iterator findPosition(const SegmentImpl::Positions& positions, uint64 id) {
  return std::lower_bound(positions.begin(), positions.end(), id,
                          [](const auto& position, uint64 id) { return position.first < id; });
}
}

// Notes the first position of an id, and ignores later ones. The ids mostly come in ascending order, so a position
// nearly always goes to the end.
void SegmentImpl::setPosition(Positions& positions, uint64 id, uint64 position) {
  // Ids 5, 9, 7, 9 show each way: 5 and 9 are appended, 7 is inserted before 9, and the second 9
  // is dropped. In the other branch the last id is not smaller than the new one, so the search
  // can't return the end.
  if (positions.empty() || positions.back().first < id) {
    positions.emplace_back(id, position);
  } else if (const auto place = findPosition(positions, id); place->first != id) {
    positions.emplace(place, id, position);
  }
}

// An id without a position is an error here: the check reports it, and the result is 0.
uint64 SegmentImpl::entityOffset(uint64 id) const {
  passAutoSaveGate();
  const auto it = findPosition(m_stored.entityPositions, id);
  return QV_CHECK(it != m_stored.entityPositions.end() && it->first == id) ? it->second : 0;
}

// Unlike entityOffset, this takes a missing id as an ordinary case and answers 0 without a report.
uint64 SegmentImpl::commonDataPosition(uint64 id) const {
  passAutoSaveGate();
  const auto it = findPosition(m_stored.commonDataPositions, id);
  return it != m_stored.commonDataPositions.end() && it->first == id ? it->second : 0;
}

void SegmentImpl::clearEntityPositions(std::size_t expected) {
  for (Positions* const positions : {&m_stored.entityPositions, &m_stored.commonDataPositions}) {
    positions->clear();
    positions->reserve(expected);  // the part that stays unused costs no memory
  }
}
}
