#pragma once
// Loads the entity data that a set of assets still lacks, in one batch.
#include <unordered_map>
#include <vector>

namespace Qv {
class Asset;
class Document;
class Segment;
class SegmentType;
class Status;

class AssetDataLoader {
public:
  explicit AssetDataLoader(Document*);
  explicit AssetDataLoader(const std::vector<Document*>&);
  explicit AssetDataLoader(Asset*);
  explicit AssetDataLoader(const std::vector<Asset*>&);
  explicit AssetDataLoader(const std::unordered_map<Asset*, std::vector<SegmentType*>>&);  // only those types

  void load(Status&);  // all or nothing

private:
  std::vector<Segment*> segments() const;

  std::vector<Asset*> m_assets;
  std::unordered_map<Asset*, std::vector<SegmentType*>> m_assetSegmentTypes;
  bool m_bBinary = true;
};
}
