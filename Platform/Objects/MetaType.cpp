#include "Platform/Objects/MetaType.h"

#include "Platform/Base/BugAlert.h"

#include <algorithm>

namespace Qv {
struct MetaTypeMgr::Impl {
  std::mutex mutex;  // guards the types, and changes of UniqueString::m_metaType
  std::vector<MetaType*> all;
};

MetaType::MetaType(const UniqueString* identifier, const std::string& name, std::uint32_t version,
                   const UniqueString* baseIdentifier, const std::string& addInIdentifier)
    : m_identifier(identifier),
      m_name(name),
      m_version(version),
      m_baseIdentifier(baseIdentifier),
      m_addInIdentifier(addInIdentifier),
      m_isDerived(baseIdentifier && !baseIdentifier->name().empty()) {
  m_isValid = MetaTypeMgr::get()->add(this);
  if (!m_isValid) QV_ALERT("The identifier of the meta type " + name + " is empty or taken");
}

MetaType::~MetaType() { MetaTypeMgr::get()->remove(this); }

void MetaType::disallowMigration(std::uint32_t version) {
  std::lock_guard lock(m_mutex);
  m_disallowedVersions.push_back(version);
}

bool MetaType::migrationDisallowed(std::uint32_t version) const {
  std::lock_guard lock(m_mutex);
  return std::find(m_disallowedVersions.begin(), m_disallowedVersions.end(), version) != m_disallowedVersions.end();
}

bool MetaType::isBaseOrSame(const MetaType* base, const MetaType* type) {
  if (!base) return false;
  const MetaTypeMgr& types = *MetaTypeMgr::get();
  // Limited, since nobody checks the registrations for a cycle.
  for (int steps = 0; type && steps < 64; ++steps) {
    if (type == base) return true;
    type = type->m_isDerived ? types.metaType(type->m_baseIdentifier) : nullptr;
  }
  return false;
}

MetaTypeMgr::MetaTypeMgr() : m_impl(*new Impl) {}

MetaTypeMgr* MetaTypeMgr::get() {
  static auto* const manager = new MetaTypeMgr;
  return manager;
}

bool MetaTypeMgr::add(MetaType* type) {
  std::lock_guard lock(m_impl.mutex);
  m_impl.all.push_back(type);
  if (!type->identifier() || type->identifier()->name().empty()) return false;
  MetaType* nobody = nullptr;
  return type->identifier()->m_metaType.compare_exchange_strong(nobody, type);
}

void MetaTypeMgr::remove(MetaType* type) {
  std::lock_guard lock(m_impl.mutex);
  m_impl.all.erase(std::find(m_impl.all.begin(), m_impl.all.end(), type));
  if (type->isValid()) type->identifier()->m_metaType = nullptr;
}

MetaType* MetaTypeMgr::metaTypeByName(const std::string& name) const {
  std::lock_guard lock(m_impl.mutex);
  const auto found = std::find_if(m_impl.all.begin(), m_impl.all.end(),
                                  [&](const MetaType* type) { return type->isValid() && type->name() == name; });
  return found == m_impl.all.end() ? nullptr : *found;
}

MetaType* MetaTypeMgr::firstMetaTypeByName(const std::string& name) const { return metaTypeByName(name); }
std::vector<MetaType*> MetaTypeMgr::metaTypes() const { return registered(/*valid*/ true); }
std::vector<MetaType*> MetaTypeMgr::invalidMetaTypes() const { return registered(/*valid*/ false); }

std::vector<MetaType*> MetaTypeMgr::registered(bool valid) const {
  std::lock_guard lock(m_impl.mutex);
  std::vector<MetaType*> types;
  std::copy_if(m_impl.all.begin(), m_impl.all.end(), std::back_inserter(types),
               [=](const MetaType* type) { return type->isValid() == valid; });
  return types;
}

void MetaTypeDebugHelper::changeMetaTypeVersion(MetaType* type, std::uint32_t version) {
  m_versions.emplace(type, type->m_version);
  type->m_version = version;
}

std::map<const UniqueString*, MetaType*> MetaTypeDebugHelper::theMetaTypeMap() {
  std::map<const UniqueString*, MetaType*> types;
  for (MetaType* type : MetaTypeMgr::get()->metaTypes()) types.emplace(type->identifier(), type);
  return types;
}

MetaTypeDebugHelper::~MetaTypeDebugHelper() {
  for (const auto& [type, version] : m_versions) type->m_version = version;
}
}
