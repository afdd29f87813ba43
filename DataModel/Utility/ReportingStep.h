#pragma once
// Reports the failures of steps of loading and saving, and passes them on.
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"

#include <string_view>

namespace Qv {
// Runs step() and calls report(text) with the text of any exception, which is then thrown again. An exception whose
// code begins with `unreported` is not reported. By default these are files that are too new, since that is no failure
// of the step.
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
