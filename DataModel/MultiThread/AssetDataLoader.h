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
  // Loads only segments of these types.
  explicit AssetDataLoader(const std::unordered_map<Asset*, std::vector<SegmentType*>>&);

  // Loads all of the data, or nothing after a failure. The migrators of the segments and assets run, too. An asset that
  // has to be migrated is loaded as a whole.
  void load(Status&);
  // Runs the delayed migrators of the assets that are loaded. Then it drops migrators and helpers, unless a document
  // migrator still needs them.
  void finishLoad(Status&);
  void finishLoad();  // does the same for callers without a status: a failure becomes an Exception

private:
  std::vector<Segment*> segments() const;
  static void processAssetMigrate(const std::vector<Asset*>&, bool multiThreaded, Status&);

  std::vector<Asset*> m_assets;
  std::unordered_map<Asset*, std::vector<SegmentType*>> m_assetSegmentTypes;
  bool m_bBinary = true;
};
}
