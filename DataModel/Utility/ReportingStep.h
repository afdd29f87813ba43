#pragma once
// Steps of loading and saving whose failures are reported before they go on.
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"

#include <string_view>

namespace Qv {
// Runs step() and tells report(text) what it throws. Exceptions whose code begins with `unreported` pass without a
// report; by default these are files that are too new, which is no failure of the step.
template <class Step, class Report>
void reportingStep(const wchar_t* unknown, Report report, Step step,
                   std::string_view unreported = Utility::forwardCompatibilityPrefix) {
  try {
    step();
  } catch (const Exception& e) {
    if (!e.code().starts_with(unreported)) report(e.message());
    throw;
  } catch (const std::exception& e) {
    report(ToIString(e.what()));
    throw;
  } catch (...) {
    report(L"Unknown exception");
    throw Exception(unknown);
  }
}
}
