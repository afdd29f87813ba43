#include "DataModel/Asset/AssetSubType.h"

#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Utility/IgnoreCase.h"

namespace Qv {
AssetSubTypeMgr::AssetSubTypeMgr() : m_subTypes{std::make_shared<const AssetSubType>(nullptr, L"", "", "")} {}

AssetSubTypeMgr& AssetSubTypeMgr::get() {
  static AssetSubTypeMgr mgr;
  return mgr;
}

std::shared_ptr<const AssetSubType> AssetSubTypeMgr::find(const std::string& identifier) const {
  for (const auto& subType : m_subTypes)
    if (equalIgnoreCase(subType->identifier(), identifier)) return subType;
  return {};
}

std::shared_ptr<const AssetSubType> AssetSubTypeMgr::assetSubType(const std::string& identifier) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return find(identifier);
}

std::shared_ptr<const AssetSubType> AssetSubTypeMgr::defaultSubType() const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return m_subTypes.front();
}

std::shared_ptr<const AssetSubType> AssetSubTypeMgr::registerSubType(const AssetType* baseAssetType,
                                                                     const std::wstring& name,
                                                                     const std::string& identifier,
                                                                     const std::string& addIn) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  if (auto subType = find(identifier)) return subType;
  return m_subTypes.emplace_back(std::make_shared<const AssetSubType>(baseAssetType, name, identifier, addIn));
}
}
