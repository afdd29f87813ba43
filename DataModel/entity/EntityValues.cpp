// The named values of an entity: those that its class doesn't declare.
#include "DataModel/entity/EntityChange.h"
#include "DataModel/entity/Impl/EntityRare.h"
#include "DataModel/entity/NamedValues.h"

namespace Qv {
NameValueMap* Entity::nameValuePair() const { return m_pRare ? m_pRare->nameValueMap.get() : nullptr; }

NameValueMap& Entity::makeNameValuePair() {
  std::unique_ptr<NameValueMap>& pMap = rare().nameValueMap;
  if (!pMap) pMap = std::make_unique<NameValueMap>();
  return *pMap;
}

void Entity::destroyNameValuePair() {
  if (m_pRare) m_pRare->nameValueMap.reset();
}

bool Entity::_addValue(const std::string& name, MemberMetaType* pMetaType, void* pValue) {
  const EntityChange change(this, DataChange::eNone);
  return makeNameValuePair().addValue(name, pMetaType, pValue);
}

bool Entity::_addValue(const std::string& name, MemberMetaType* pCollection, MemberMetaType* pElement, void* pVector) {
  const EntityChange change(this, DataChange::eNone);
  return makeNameValuePair().addValue(name, pCollection, pElement, pVector);
}

void* Entity::_getValue(const std::string& name, MemberMetaType* pMetaType) const {
  const NameValueMap* const pMap = nameValuePair();
  return pMap ? pMap->getValue(name, pMetaType) : nullptr;
}

void Entity::_setValue(const std::string& name, MemberMetaType* pMetaType, void* pValue) {
  const EntityChange change(this, DataChange::eNone);
  makeNameValuePair().setValue(name, pMetaType, pValue);
}

bool Entity::deleteValue(const std::string& name) {
  const EntityChange change(this, DataChange::eNone);
  return makeNameValuePair().deleteValue(name);
}

// ---- genesis ----

namespace {
constexpr const char* genesis = "EntityGenesis";
}

uint64 Entity::getEntityProgression() const {
  const uint64* const pBits = getValue<uint64>(genesis);
  return pBits ? *pBits : 0;
}

void Entity::setEntityProgression(uint64 bits) { resetGenesis(getEntityProgression() | bits); }
void Entity::resetGenesis(uint64 value) { setValue(genesis, new uint64(value)); }
}
