#pragma once

namespace Qv {
// While a SilentAssetScope lives, assets that its thread makes fire no events. Test fixtures use it.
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
