#pragma once

namespace Qv {
class Asset;

// Names an asset that may be closed meanwhile. A later asset at the same address is not taken for it.
class AssetHandle {
public:
  explicit AssetHandle(Asset* asset);          // The asset is in memory, or null.
  Asset* get() const;                          // Null once the asset has been closed.
  Asset* address() const { return m_pAsset; }  // The address that it was made from, whatever lies there now.
  friend bool operator==(const AssetHandle&, const AssetHandle&) = default;

private:
  Asset* m_pAsset;
  unsigned m_sessionWideID;
};
}
