/*
 * Loads the blob folders and parts of the collected assets, on several threads if there is more
 * than one asset and parallel loading is possible. Each asset has its own status slot, so a
 * failure stays with its asset and the slots are merged in order at the end.
 */
#include "DataModel/MultiThread/BlobFolderAndPartLoader.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/MultiThread/ParallelLoad.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Parallel.h"
#include "Platform/Events/FeatureFlags.h"

namespace Qv {
BlobFolderAndPartLoader::BlobFolderAndPartLoader(Document* document) : m_assets(document->impl()->collectAllAssets()) {}

void BlobFolderAndPartLoader::load(Status& status) {
  std::vector<Status> statuses(m_assets.size());
  const auto loadRange = [&](const IndexRange& range) {
    for (std::size_t i = range.begin(); i != range.end(); ++i)
      catchInto(statuses[i], L"Got an unknown exception while loading blob folders and parts!",
                [&] { m_assets[i]->impl()->loadBlobFoldersAndParts(); });
  };
  const IndexRange all(0, m_assets.size());
  if (m_assets.size() > 1 && canLoadInParallel())
    parallelFor(all, "BlobFolderAndPartLoader", loadRange);
  else
    loadRange(all);
  // Must be read before the reset on the next line, which would wipe out the note.
  const auto [hasNote, note] = status.matchingNote("openForReferenceXAWithoutRG");
  status = {};
  for (const Status& one : statuses) status += one;
  if (hasNote && Utility::openAsLatestEnabled()) status.add(note);
}
}
