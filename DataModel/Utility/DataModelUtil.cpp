#include "DataModel/Utility/DataModelUtil.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/FeatureFlags.h"

namespace Qv::Utility {
std::wstring ChangeTypeToString(EChangeType type) {
  switch (type) {
    case EChangeType::eDirty: return L"Dirty";
    case EChangeType::eSmudge: return L"Smudge";
    default: return L"Clean";
  }
}

eComposition getDefaultComposition() { return openAsLatestEnabled() ? eComposition::eWorking : eComposition::eAsSaved; }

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
