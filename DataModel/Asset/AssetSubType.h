#pragma once
// Refines an asset type. Sub-types are immutable; assets and the registry share them.
#include "Platform/Objects/Locks.h"

#include <memory>
#include <string>
#include <vector>

namespace Qv {
class AssetType;

class AssetSubType {
public:
  AssetSubType(const AssetType* baseAssetType, const std::wstring& name, const std::string& identifier,
               const std::string& addIn)
      : m_pBaseAssetType(baseAssetType), m_name(name), m_identifier(identifier), m_addIn(addIn) {}
  const AssetType* baseAssetType() const { return m_pBaseAssetType; }  // null for the default sub-type
  std::wstring name() const { return m_name; }
  std::string identifier() const { return m_identifier; }
  std::string addIn() const { return m_addIn; }

private:
  const AssetType* m_pBaseAssetType;
  std::wstring m_name;
  std::string m_identifier;
  std::string m_addIn;
};

// Any thread may use it, since documents that open in parallel register their sub-types here.
class AssetSubTypeMgr {
public:
  static AssetSubTypeMgr& get();
  std::shared_ptr<const AssetSubType> assetSubType(
      const std::string& identifier) const;                    // ignores letter case; the identifier may be empty
  std::shared_ptr<const AssetSubType> defaultSubType() const;  // the sub-type with the empty identifier
  // Returns the sub-type that is registered under the identifier, and makes a new one only when there is none.
  std::shared_ptr<const AssetSubType> registerSubType(const AssetType* baseAssetType, const std::wstring& name,
                                                      const std::string& identifier, const std::string& addIn);

private:
  AssetSubTypeMgr();
  std::shared_ptr<const AssetSubType> find(const std::string& identifier) const;

  mutable LockWord m_lock;
  std::vector<std::shared_ptr<const AssetSubType>> m_subTypes;
};
}
