/*
 * Holds two process-wide flags that the constructors of the controllers switch on and their
 * destructors set back.
 */
#include "DataModel/Utility/ConfigControllers.h"

#include <atomic>

namespace Qv {
namespace {
constinit std::atomic<bool> s_disableRevId = false;
constinit std::atomic<bool> s_checkCacheForDoc = false;
}

// The exchange runs only when disable is true. An inner scope then finds true and puts true back,
// so the flag stays on until the outer scope ends.
ConfigRevIdController::ConfigRevIdController(bool disable)
    : m_bFormerValue(disable && s_disableRevId.exchange(true)), m_bRestore(disable) {}

ConfigRevIdController::~ConfigRevIdController() {
  if (m_bRestore) s_disableRevId = m_bFormerValue;
}

bool ConfigRevIdController::disableRevId() { return s_disableRevId; }

ConfigTipDownloaderController::ConfigTipDownloaderController() { s_checkCacheForDoc = true; }
ConfigTipDownloaderController::~ConfigTipDownloaderController() { s_checkCacheForDoc = false; }
bool ConfigTipDownloaderController::checkCacheForDoc() { return s_checkCacheForDoc; }
}
