#pragma once
// With this, the application's tests make its configuration services fail. Any thread may use it.
#include "Platform/Graph/Cloud.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <string>

namespace Qv {
class IConfigTestUtil {
public:
  static IConfigTestUtil& get();
  virtual ~IConfigTestUtil();

  bool failConfigUpload() const { return m_bFailConfigUpload; }
  void failConfigUpload(bool fail) { m_bFailConfigUpload = fail; }
  bool failPIMConfigAssetDataMove() const { return m_bFailDataMove; }
  void failPIMConfigAssetDataMove(bool fail) { m_bFailDataMove = fail; }

  // Sets the response that takes the place of the service's when placeholders are made. If only one of the two is
  // given, the status code is 500, or the error code is "dummy". With neither of them, the service is asked.
  void mockPlaceholderResponse(std::optional<long> statusCode, const std::optional<std::string>& errorCode);
  std::optional<HTTPResponse> mockPlaceholderResponse() const;

protected:
  IConfigTestUtil() = default;

private:
  std::atomic<bool> m_bFailConfigUpload = false;
  std::atomic<bool> m_bFailDataMove = false;
  mutable std::mutex m_mutex;  // guards the response
  std::optional<HTTPResponse> m_placeholderResponse;
};
}
