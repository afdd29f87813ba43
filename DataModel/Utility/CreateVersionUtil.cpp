/*
 * Builds one analytics report from the outcome and the error type and sends it.
 */
#include "DataModel/Utility/CreateVersionUtil.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Text.h"

namespace Qv {
void CreateVersionUtil::addAnalyticsReport(CreateVersionStatus status, std::wstring errorType) {
  static constexpr const wchar_t* outcomes[] = {L"Create Version Cancelled", L"Create Version Failed",
                                                L"Create Version Successful"};
  Analytics::Report report(L"CreateVersionCommand");
  report.application = ToIString(Application::get()->name());
  // The status is the index into outcomes, so the texts must keep the order of the enum: eFailed
  // is 1 and gives "Create Version Failed". For a value of 3 or more, option 0 is left out.
  if (const auto index = static_cast<std::size_t>(status); index < std::size(outcomes))
    report.setOption(0, outcomes[index], L"CreateVersion");
  report.setOption(1, errorType, L"ErrorType");
  Analytics::trackEvent(report);
}
}
