/*
 * Supplies the default behaviour of three replaceable services. The version service remembers the
 * highest cloud version reported for each lineage through updateCacheMap() and judges a version
 * URN against it; a mutex guards that map. The other two are stand-alone defaults: one reports a
 * cloud error instead of a graph, and the other ignores document events.
 */
#include "Platform/Graph/GraphServices.h"

#include "Platform/Base/ReplaceableServiceImpl.h"

#include <algorithm>
#include <charconv>

namespace Qv {
template class ReplaceableService<VersionPluginsService>;
template class ReplaceableService<DocDataPlugins>;
template class ReplaceableService<DocEventListener>;

namespace {
// The version number at the end of a version URN; 0 when there is none.
std::uint32_t versionOf(const std::string& urn) {
  static constexpr std::string_view c_mark = "version=";
  const std::size_t mark = urn.rfind(c_mark);
  if (mark == urn.npos) return 0;
  std::uint32_t version = 0;
  const char* const end = urn.data() + urn.size();
  const auto result = std::from_chars(urn.data() + mark + c_mark.size(), end, version);
  // Digits must fill the rest of the URN: "version=12" gives 12, but "version=12a", a missing
  // number or one beyond 32 bits gives 0.
  return result.ec == std::errc() && result.ptr == end ? version : 0;
}
}

VersionPluginsService::~VersionPluginsService() = default;

// True also for a document that is in no cloud, since that must stay savable.
bool VersionPluginsService::isCloudTip(const std::string& versionUrn) const {
  // An unknown state counts as the tip too; only a known newer version makes this false.
  return versionUrn.empty() || isOutOfDate(versionUrn) != EOutOfDateType::eOutOfDate;
}

EOutOfDateType VersionPluginsService::isOutOfDate(const std::string& id) const {
  return isOutOfDate(id, versionOf(id), 0);
}

EOutOfDateType VersionPluginsService::isOutOfDate(const std::string& id, std::uint32_t cloudVersion,
                                                  std::uint32_t) const {
  std::uint32_t latest = 0;
  if (cloudVersion == 0 || !getLatestKnownCloudNum(GDXUtility::lineageOf(id), latest)) return EOutOfDateType::eUnknown;
  // With 7 as the latest known version, 5 is out of date, while 7 and even 8 are up to date, since
  // the cache may lag behind.
  return cloudVersion < latest ? EOutOfDateType::eOutOfDate : EOutOfDateType::eUpToDate;
}

std::optional<bool> VersionPluginsService::isLatestMilestone(const std::string&, const std::string&) const {
  // No value means that the answer is unknown, which differs from a plain false.
  return std::nullopt;
}

bool VersionPluginsService::getLatestKnownCloudNum(const std::string& lineageUrn, std::uint32_t& number) const {
  std::lock_guard lock(m_mutex);
  const auto found = m_cloudVersions.find(lineageUrn);
  // The number keeps its old value when the lineage is unknown.
  if (found == m_cloudVersions.end()) return false;
  number = found->second;
  return true;
}

bool VersionPluginsService::getDesignName(const std::string&, std::wstring&) const { return false; }

void VersionPluginsService::updateCacheMap(const std::string& lineageUrn, std::uint32_t cloudVersion, std::uint32_t) {
  std::lock_guard lock(m_mutex);
  std::uint32_t& latest = m_cloudVersions[lineageUrn];
  // A new lineage starts at 0, and a late report of an older version can't lower the entry: 7
  // followed by 5 stays 7.
  latest = std::max(latest, cloudVersion);
}

DocDataPlugins::~DocDataPlugins() = default;
// Without a service there is no graph, and callers report that as a failure.
std::pair<std::shared_ptr<RelationshipGraph>, OperationResponseInfo> DocDataPlugins::createRG(
    const std::string&, const RelationshipGraphParams&) {
  OperationResponseInfo info;
  info.downloadStatus(eDownloadStatus::eCloudAPIError);
  return {nullptr, info};
}

DocEventListener::~DocEventListener() = default;
void DocEventListener::documentPreSave(const std::wstring&) {}
void DocEventListener::documentSaved(const std::wstring&) {}
void DocEventListener::documentFullyOpened(const std::wstring&) {}
void DocEventListener::relationshipGraphReady(std::shared_ptr<RelationshipGraph>) {}
}
