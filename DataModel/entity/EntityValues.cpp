// The named values of an entity, which its class doesn't declare.
#include "DataModel/entity/EntityChange.h"
#include "DataModel/entity/Impl/EntityRare.h"
#include "DataModel/entity/NamedValues.h"

namespace Qv {
// Null while the entity has no named values, so reading allocates neither the rare part nor the
// map.
NameValueMap* Entity::nameValuePair() const { return m_pRare ? m_pRare->nameValueMap.get() : nullptr; }

NameValueMap& Entity::makeNameValuePair() {
  std::unique_ptr<NameValueMap>& map = rare().nameValueMap;
  if (!map) map = std::make_unique<NameValueMap>();
  return *map;
}

void Entity::destroyNameValuePair() {
  if (m_pRare) m_pRare->nameValueMap.reset();
}

bool Entity::_storeValue(const std::string& name, MemberMetaType* type, MemberMetaType* elementType, void* value,
                         bool replace) {
  // Made before the store and destroyed when the method returns, so the change encloses the whole
  // step.
  const EntityChange change(this, DataChange::eNone);
  return makeNameValuePair().store(name, type, elementType, value, replace);
}

void* Entity::_getValue(const std::string& name, const MemberMetaType* type, const MemberMetaType* elementType) const {
  const NameValueMap* const map = nameValuePair();
  return map ? map->getValue(name, type, elementType) : nullptr;
}

bool Entity::deleteValue(const std::string& name) {
  const EntityChange change(this, DataChange::eNone);
  return makeNameValuePair().deleteValue(name);
}

// ---- genesis ----

namespace {
constexpr const char* genesis = "EntityGenesis";
}

// Without a stored value the result is 0, so a caller can't tell a missing value from a stored 0.
uint64 Entity::getEntityProgression() const {
  const uint64* const bits = getValue<uint64>(genesis);
  return bits ? *bits : 0;
}

// Bits can only be added here: with 1 stored, a call with 4 stores 5. resetGenesis(4) would
// replace the 5 by 4.
void Entity::setEntityProgression(uint64 bits) { resetGenesis(getEntityProgression() | bits); }
void Entity::resetGenesis(uint64 value) { setValue(genesis, new uint64(value)); }
}
