/*
 * Gathers the segments of a set of assets, has them loaded in one batch and then runs the
 * migrators that are not delayed. The constructors only fill the asset list; load() does the work
 * and keeps enough of the former state to put it back after an error. finishLoad() is the second
 * step: it runs the delayed migrators and then lets go of what the migration needed.
 */
#include "DataModel/MultiThread/AssetDataLoader.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/AssetMigrators.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/MultiThread/ParallelLoad.h"
#include "DataModel/MultiThread/SegmentDataLoader.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactor/DMDocumentTransactor.h"
#include "DataModel/Utility/ValidateDereference.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Parallel.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Time.h"

#include <algorithm>
#include <map>

namespace Qv {
AssetDataLoader::AssetDataLoader(Document* document) : AssetDataLoader(std::vector<Document*>{document}) {}

AssetDataLoader::AssetDataLoader(const std::vector<Document*>& documents) {
  for (const Document* const document : documents) {
    const std::vector<Asset*> assets = document->impl()->collectAllAssets();
    m_assets.insert(m_assets.end(), assets.begin(), assets.end());
    // One document that is not binary turns this off for the whole batch: binary, not binary,
    // binary gives true, false, false.
    m_bBinary = m_bBinary && document->isBinary();
  }
}

AssetDataLoader::AssetDataLoader(Asset* asset) : m_assets{asset} {}
AssetDataLoader::AssetDataLoader(const std::vector<Asset*>& assets) : m_assets(assets) {}

AssetDataLoader::AssetDataLoader(const std::unordered_map<Asset*, std::vector<SegmentType*>>& types)
    : m_assetSegmentTypes(types) {
  for (const auto& [asset, _] : types) m_assets.push_back(asset);
}

std::vector<Segment*> AssetDataLoader::segments() const {
  std::vector<Segment*> segments;
  for (Asset* const asset : m_assets) {
    if (asset->impl()->migrators().isLoadingOrMigrating()) continue;  // called by a hook of the load that is running
    auto wanted = m_assetSegmentTypes.find(asset);
    // The end iterator means "no filter", so an asset that is behind gives all its segments, just
    // like an asset without an entry in the map.
    if (wanted != m_assetSegmentTypes.end() && asset->impl()->isBehind()) wanted = m_assetSegmentTypes.end();
    for (unsigned i = 0; i < asset->segments(); ++i) {
      Segment* const segment = asset->segment(i);
      const auto isWanted = [&] {
        const auto& types = wanted->second;
        return std::find(types.begin(), types.end(), segment->segmentType()) != types.end();
      };
      // The order of the two tests matters: isWanted() dereferences the iterator, which must not
      // happen at the end of the map.
      if (wanted == m_assetSegmentTypes.end() || isWanted()) segments.push_back(segment);
    }
  }
  return segments;
}

void AssetDataLoader::load(Status& status) {
  const bool multiThreaded = m_bBinary && canLoadInParallel();
  std::vector<Asset*> assets;  // the assets with something to load
  // Runs parallel to `assets`, as does the vector of counts below: index i is the same asset in
  // all three. They are filled before anything changes, since the rollback restores from them.
  std::vector<bool> wereLoaded;
  std::vector<unsigned> segmentCounts;
  std::map<const Document*, DMDocumentTransactor::Migrating> migrating;
  for (Asset* const asset : m_assets) {
    // The loaded flag alone does not rule an asset out: one that is marked as loaded but still
    // lacks segments is taken again.
    if (asset->impl()->migrators().isLoadingOrMigrating() ||
        (asset->segmentsLoaded() && !asset->impl()->lacksSegments()))
      continue;
    assets.push_back(asset);
    wereLoaded.push_back(asset->segmentsLoaded());
    segmentCounts.push_back(asset->segments());
    // Keyed by document, so three assets of one document that are behind still make one Migrating
    // object. It is declared before the loader and therefore outlives it, also during a rollback.
    if (asset->impl()->isBehind()) migrating.try_emplace(asset->document(), asset->document());
  }

  ScopedStatusMerger loading(status);
  // Stays outside the guarded block below, because the rollback needs the loader to release what
  // it has read.
  SegmentDataLoader loader(segments(), multiThreaded);
  catchInto(loading, L"Got an unknown exception when loading segment.", [&] {
    for (const Asset* const asset : assets) asset->impl()->migrators().create();
    loader.load(loading);
    if (loading.isError()) return;
    // The flags are set before the asset migrators run, so that these find their assets marked as
    // loaded.
    for (const Asset* const asset : assets) asset->impl()->segmentsLoaded(true);
    processAssetMigrate(assets, multiThreaded, loading);
  });
  if (!loading.isError()) {
    for (const auto& [document, _] : migrating) document->impl()->migrators().warnOfUnusedWork(loading);
    for (const Asset* const asset : assets) asset->impl()->migrators().accept();
    return;
  }
  // Reached only after an error. Each asset gets back its own former flag, which may have been
  // true if it merely lacked some segments.
  for (std::size_t i = 0; i < assets.size(); ++i) {
    assets[i]->impl()->migrators().abandon();
    assets[i]->impl()->segmentsLoaded(wereLoaded[i]);
  }
  loader.releaseLoadedData();
  // Drops the segments that were added during the failed load: an asset that had 5 and now has 7
  // is cut back from index 5 on.
  for (std::size_t i = 0; i < assets.size(); ++i) assets[i]->impl()->discardSegmentsFrom(segmentCounts[i]);
  for (const Asset* const asset : assets) LinkUtility::repairCopyForNextOpen(asset->document());
}

void AssetDataLoader::processAssetMigrate(const std::vector<Asset*>& loaded, bool multiThreaded, Status& status) {
  static const UniqueString* const timer = UniqueString::find("Qv::AssetDataLoader::processAssetMigrate", true);
  const Clock clock(timer);
  const auto hasWork = [](const Asset* asset) { return asset->impl()->migrators().hasDueMigrator(/*delayed*/ false); };
  // Threads are used only when at least two assets have a migrator due. With ten assets loaded and
  // work in one of them, the plain loop runs, and it stops at the first error.
  if (!multiThreaded || std::count_if(loaded.begin(), loaded.end(), hasWork) < 2) {
    for (auto asset = loaded.begin(); asset != loaded.end() && !status.isError(); ++asset) {
      const Utility::ValidateDereferenceDuringAssetLoad guard(/*enable*/ true, *asset);
      (*asset)->impl()->migrators().run(/*delayed*/ false, status);
    }
    return;
  }
  // Each asset writes to a status of its own, so the threads need no lock for it. Unlike the plain
  // loop, this one goes on to the other assets after an error. Merging by index afterwards keeps
  // the messages in asset order, whichever thread ends first.
  std::vector<Status> statuses(loaded.size());
  const ParallelComputingOpScopedLock parallel;
  parallelFor(IndexRange(0, loaded.size()), "_assetMigrator", [&](const IndexRange& range) {
    for (std::size_t i = range.begin(); i != range.end(); ++i)
      loaded[i]->impl()->migrators().run(/*delayed*/ false, statuses[i]);
  });
  for (const Status& one : statuses) status += one;
}

void AssetDataLoader::finishLoad() {
  Status status;
  finishLoad(status);
  if (status.isError()) throw Exception(status.toString());
}

void AssetDataLoader::finishLoad(Status& status) {
  for (Asset* const asset : m_assets) {
    const Utility::ValidateDereferenceDuringAssetLoad guard(/*enable*/ true, asset);
    asset->impl()->migrators().runDelayed(status);
  }
  // A loop of its own, so that nothing is dropped before the delayed migrators of all assets have
  // had their turn. Assets that an outer load is still working on keep their migrators.
  for (const Asset* const asset : m_assets)
    if (!asset->impl()->migrators().isLoadingOrMigrating() && !asset->document()->impl()->migrators().isNeeded())
      asset->impl()->migrators().drop();
}
}
