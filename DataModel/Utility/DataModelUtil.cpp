#include "DataModel/Utility/DataModelUtil.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Links/LinkUtility.h"
#include "Platform/Base/Analytics.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Graph/GraphServices.h"

namespace Qv::Utility {
std::wstring ChangeTypeToString(EChangeType type) {
  switch (type) {
    case EChangeType::eDirty: return L"Dirty";
    case EChangeType::eSmudge: return L"Smudge";
    default: return L"Clean";
  }
}

eComposition getDefaultComposition() { return openAsLatestEnabled() ? eComposition::eWorking : eComposition::eAsSaved; }

bool hasNewerVersion(const Document* document) {
  try {
    const std::string url = ToHString(document->url());
    const std::uint32_t current = url.empty() ? 0 : LinkUtility::versionNumFromVersionURI(url);
    std::uint32_t latest = 0;
    return VersionPluginsService::get()->getLatestKnownCloudNum(ToHString(document->lineageId()), latest) &&
           current < latest;
  } catch (const std::exception&) {
    return false;
  }
}

void trackErrorCodes(const std::wstring& event, const std::wstring& property, const std::wstring& value,
                     const std::string& errorCode) {
  Analytics::Report report(event);
  report.add(property, value.empty() ? ToIString(errorCode) : value);
  Analytics::trackEvent(report);
}

bool isDocumentCompatibilityError(const Status& status, std::string& version) {
  const auto [found, error] = status.matchingError("Forward compatibility is not supported:");
  if (found) version = error.code().substr(error.code().find(':') + 1);
  return found;
}
}
