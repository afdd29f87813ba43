#pragma once
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"

#include <exception>

namespace Qv {
// Runs `work`. An exception becomes an error of the status, and the result is false. If the exception has no text, the
// error gets `unknownException`.
template <class Work>
bool catchInto(Status& status, const wchar_t* unknownException, Work work) {
  try {
    work();
    return true;
  } catch (const std::exception& e) {
    status.add(StatusCode::makeError(e));
  } catch (...) {
    status.addError(unknownException);
  }
  return false;
}

// Runs code of the application where an exception can't refuse anything any more and no caller takes a status. An
// exception becomes an alert.
template <class Work>
void catchAndAlert(Work work) noexcept {
  try {
    work();
  } catch (const std::exception& e) {
    QV_ALERT("Exception after a change: " + std::string(e.what()));
  } catch (...) {
    QV_ALERT("Unknown exception after a change");
  }
}
}
