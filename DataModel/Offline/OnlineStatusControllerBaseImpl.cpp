/*
 * Answers status queries and passes on requests for a change without keeping any state: the status
 * object or the cache is looked up again at each call, so it may be made after the controller.
 */
#include "DataModel/Offline/OnlineStatusControllerBaseImpl.h"

#include "DataModel/Offline/OfflineFileCache.h"

namespace Qv {
OnlineStatusController::EState OnlineStatusControllerBaseImpl::currentState() const {
  const IOfflineFileStatus* const status = IOfflineFileStatus::instance();
  // The cast carries over the bare number, so eOffline, which is 1, must be 1 in EState too.
  return status ? static_cast<EState>(status->offlineStatus()) : eUnknown;
}

void OnlineStatusControllerBaseImpl::goOnline(const ReasonInfo& reason, std::function<void(const ResultInfo&)> then) {
  OnlineStatusController::goOnline(reason, std::move(then));
}

OnlineStatusController::ResultInfo OnlineStatusControllerBaseImpl::goOnline(const ReasonInfo& reason) {
  OfflineFileCache* const cache = OfflineFileCache::get();
  return {.success = cache && cache->goOnline(reason)};
}

OnlineStatusController::ResultInfo OnlineStatusControllerBaseImpl::goOffline(const ReasonInfo& reason,
                                                                             const ResultInfo& result) {
  OfflineFileCache* const cache = OfflineFileCache::get();
  return {.success = cache && cache->goOffline(reason, result)};
}
}
