#pragma once
// Generators of identifiers that the caller determines, in place of random ones.
#include "Platform/Base/Uuid.h"

#include <map>

namespace Qv {
class Asset;

class DataModelUuidGenerator : public UuidGenerator {  // gives the same identifier for the same seed
public:
  explicit DataModelUuidGenerator(const std::wstring& seed) : m_seed(seed) {}
  boost::uuids::uuid identifier() const { return generateSeededUuid(m_seed); }
  boost::uuids::uuid newRevisionIdentifier() { return UuidGenerator::generateSeededUuid(); }

private:
  std::wstring m_seed;
};

// Gives some assets the given identifiers, and all others random ones.
class AssetUuidGenerator : public UuidGenerator {
public:
  static AssetUuidGenerator* make(const std::map<Asset*, boost::uuids::uuid>& uuids) {
    return new AssetUuidGenerator(uuids);
  }
  boost::uuids::uuid getUuid(Asset* asset) const {
    const auto found = m_uuids.find(asset);
    return found == m_uuids.end() ? generateRandomUuid() : found->second;
  }

private:
  explicit AssetUuidGenerator(const std::map<Asset*, boost::uuids::uuid>& uuids) : m_uuids(uuids) {}
  std::map<Asset*, boost::uuids::uuid> m_uuids;
};
}
