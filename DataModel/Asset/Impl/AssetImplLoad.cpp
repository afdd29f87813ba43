// First use of an asset, and whether its data comes from an older version.
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"

#include <algorithm>

namespace Qv {
void AssetImpl::fullyInitializeIfNeeded(Status& status) {
  if (!QV_CHECK(m_bInitialized)) {
    const std::wstring text =
        formatText(StringTable::getLocalizedString("QvDataModel", "UninitializedAsset",
                                                   "Document : %1%, Asset: %2% is an uninitialized asset!"),
                   Strings::sanitizeName(m_pDocument->displayName()), m_name);
    status.addError(text);
    AppLogMgr::appLogEx(AppLogMgr::eFailure, text, "Qv::AssetImpl::fullyInitializeIfNeeded");
    return;
  }
  // Only an opened document has assets whose data is not loaded.
}

bool AssetImpl::isMigrating() {
  if (m_bMigrating) return true;
  m_bMigrating = std::any_of(m_segments.begin(), m_segments.end(), [](const Segment* s) { return s->isMigrating(); });
  if (m_bMigrating) m_changeType = EChangeType::eSmudge;
  return m_bMigrating;
}

void AssetImpl::refreshMigrating() {
  if (isMigrating()) m_bMigrating = false;
}

bool AssetImpl::isMigrated() {
  m_bMigrated = m_bMigrated ||
                (!m_segments.empty() && std::all_of(m_segments.begin(), m_segments.end(), [](const Segment* segment) {
                  return segment->impl()->isMigrated();
                }));
  return m_bMigrated;
}

void AssetImpl::clearMigrated() {
  m_bMigrated = false;
  for (Segment* const segment : m_segments) segment->impl()->clearMigrated();
}

void AssetImpl::dropMigrators() {
  m_assetMigratorMap.clear();
  m_delayedAssetMigratorMap.clear();
}
}
