/*
 * Keeps a single test object whose mocked response is set and read under one mutex.
 */
#include "DataModel/Utility/IConfigTestUtil.h"

#include "Platform/Streams/Json.h"

namespace Qv {
IConfigTestUtil& IConfigTestUtil::get() {
  static IConfigTestUtil instance;
  return instance;
}

IConfigTestUtil::~IConfigTestUtil() = default;

void IConfigTestUtil::mockPlaceholderResponse(std::optional<long> statusCode,
                                              const std::optional<std::string>& errorCode) {
  const std::lock_guard lock(m_mutex);
  // Cleared before the early return, so a call with neither value removes an earlier mock.
  m_placeholderResponse.reset();
  if (!statusCode && !errorCode) return;
  JSONNode body;
  // For example, status 404 without an error code gives a 404 response whose body has "dummy" as
  // its errorCode.
  body["errorCode"] = errorCode.value_or("dummy");
  m_placeholderResponse = HTTPResponse{body.stringify(/*indented*/ false), statusCode.value_or(500), {}};
}

std::optional<HTTPResponse> IConfigTestUtil::mockPlaceholderResponse() const {
  const std::lock_guard lock(m_mutex);
  return m_placeholderResponse;
}
}
