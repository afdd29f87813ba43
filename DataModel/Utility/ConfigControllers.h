#pragma once
// Scopes that switch a process-wide flag for the application's configuration features.

namespace Qv {
// Until the end of a scope that was made with true, changes make no new revision ids for configurations. Scopes nest.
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

// Until the end of a scope, the cache is searched for a document before that is downloaded. Scopes don't nest: the
// first one that ends switches the flag off.
class ConfigTipDownloaderController {
public:
  ConfigTipDownloaderController();
  ConfigTipDownloaderController(const ConfigTipDownloaderController&) = delete;
  ConfigTipDownloaderController& operator=(const ConfigTipDownloaderController&) = delete;
  ~ConfigTipDownloaderController();
  static bool checkCacheForDoc();
};
}
