#pragma once

namespace Qv {
// Assets made while one lives announce nothing: fixtures build them so. For one thread.
class SilentAssetScope {
public:
  SilentAssetScope() { ++s_scopes; }
  ~SilentAssetScope() { --s_scopes; }
  SilentAssetScope(const SilentAssetScope&) = delete;
  SilentAssetScope& operator=(const SilentAssetScope&) = delete;
  static bool isActive() { return s_scopes != 0; }

private:
  static int s_scopes;
};
}
