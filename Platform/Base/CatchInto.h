#pragma once
#include "Platform/Base/Status.h"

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
}
