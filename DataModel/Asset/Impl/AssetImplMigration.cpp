// Tells whether the data of an asset comes from an older version, and marks assets that a migration has changed.
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/AssetMigrators.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"

#include <algorithm>

namespace Qv {
bool AssetImpl::isMigrating() {
  if (m_bMigrating) return true;
  if (std::none_of(m_segments.begin(), m_segments.end(), [](const Segment* segment) { return segment->isMigrating(); }))
    return false;
  m_bMigrating = true;
  m_changeType = EChangeType::eSmudge;
  return true;
}

bool AssetImpl::isMigrated() {
  m_bMigrated = m_bMigrated ||
                (!m_segments.empty() && std::all_of(m_segments.begin(), m_segments.end(), [](const Segment* segment) {
                  return segment->impl()->isMigrated();
                }));
  return m_bMigrated;
}

void AssetImpl::markMigrated() {
  m_bMigrated = true;
  m_bMigrating = false;
  for (Segment* const segment : m_segments)
    if (segment->isMigrating()) segment->impl()->markMigrated();
}

void AssetImpl::clearMigrated() {
  m_bMigrated = false;
  for (Segment* const segment : m_segments) segment->impl()->clearMigrated();
}

// Migrators change entities without a transaction, which would tell what has changed. So the next save or backup writes
// the whole asset.
void AssetImpl::markChangedByMigration() {
  markMigrated();
  markChange(EChangeType::eSmudge, /*newRevision*/ false);
}

bool AssetImpl::isBehind() {
  return isMigrating() || m_persistedVersion < Document::latestPersistedVersion() ||
         m_pMigrators->maxNumbers().isBehind(m_pAssetType->maxMigratorNumbers()) ||
         std::any_of(m_segments.begin(), m_segments.end(),
                     [](const Segment* segment) { return !segment->isBulkLoaded() && segment->impl()->isBehind(); });
}

bool AssetImpl::canInitializeNow() const {
  return m_bInitialized && !m_bFullyInitializing && !m_pMigrators->isLoadingOrMigrating();
}

bool AssetImpl::awaitsMigrators() const { return !m_bSegmentsLoaded || m_pMigrators->isPending(); }
}
