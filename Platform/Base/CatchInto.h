#pragma once
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"

#include <exception>

namespace Qv {
// Runs a unit of work whose exceptions become errors of the status; false when it threw. An exception without a text
// gets the given one.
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

// Runs code of the application where nothing can be refused any more and nobody takes a status: what it throws becomes
// an alert.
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
