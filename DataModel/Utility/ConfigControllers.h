#pragma once
// Scopes that switch a process-wide flag for the application's configuration features.

namespace Qv {
// While a scope made with true lives, changes make no new revision ids for configurations. Scopes nest.
class ConfigRevIdController {
public:
  explicit ConfigRevIdController(bool disable = true);
  ConfigRevIdController(const ConfigRevIdController&) = default;
  ConfigRevIdController& operator=(const ConfigRevIdController&) = default;
  ~ConfigRevIdController();
  static bool disableRevId();

private:
  bool m_bFormerValue;
  bool m_bRestore;
};

// While a scope lives, the cache is searched for a document before it is downloaded. Scopes don't nest: the first one
// that ends switches the flag off.
class ConfigTipDownloaderController {
public:
  ConfigTipDownloaderController();
  ConfigTipDownloaderController(const ConfigTipDownloaderController&) = delete;
  ConfigTipDownloaderController& operator=(const ConfigTipDownloaderController&) = delete;
  ~ConfigTipDownloaderController();
  static bool checkCacheForDoc();
};
}
