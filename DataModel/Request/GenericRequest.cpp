/*
 * Runs a stored function as the edit of a request, provided that the base step has left no error.
 */
#include "DataModel/Request/GenericRequest.h"

namespace Qv {
RequestPtr GenericRequest::make(Asset* asset, Body body) {
  return RequestPtr(asset && body ? new GenericRequest(asset, std::move(body)) : nullptr);
}

void GenericRequest::onExecute(Status& status) {
  Request::onExecute(status);
  if (status.isError()) return;
  if (m_body)
    m_body(status);
  else
    status.addError(L"GenericRequest: bodyFunc is empty");
}
}
