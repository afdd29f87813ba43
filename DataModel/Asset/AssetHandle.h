#pragma once

namespace Qv {
class Asset;

// Remembers an asset that may be closed meanwhile, and never mistakes a later asset at the same address for it.
class AssetHandle {
public:
  explicit AssetHandle(Asset* asset);          // the asset must be in memory, or null
  Asset* get() const;                          // null once the asset has been closed
  Asset* address() const { return m_pAsset; }  // the asset's address, also after it has been closed
  friend bool operator==(const AssetHandle&, const AssetHandle&) = default;

private:
  Asset* m_pAsset;
  unsigned m_sessionWideID;
};
}
