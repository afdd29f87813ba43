/*
 * Turns notifications into lines of the application log and displays nothing itself. The
 * controller logs new and withdrawn notifications as state, while the old centre logs its messages
 * as failures. Both put the id first, so a withdrawal can be matched to its notification.
 */
#include "Platform/Base/Notifications.h"

#include "Platform/Base/AppLog.h"
#include "Platform/Base/ReplaceableServiceImpl.h"
#include "Platform/Base/Text.h"

namespace Qv {
// Explicit instantiation puts the template's members for both services into this file, so others
// can link to them.
template class ReplaceableService<NotificationCenterServerController>;
template class ReplaceableService<OldNotificationCenter>;

NotificationCenterServerController::~NotificationCenterServerController() = default;
void NotificationCenterServerController::createNotification(NotificationInfo info) {
  AppLogMgr::appLog(AppLogMgr::eState, formatText(L"[Notification] %1%: %2% %3%", info.id, info.title, info.message));
}
void NotificationCenterServerController::deleteToastNotification(const std::string& id) {
  AppLogMgr::appLog(AppLogMgr::eState, formatText(L"[Notification] %1% is withdrawn", id));
}

OldNotificationType OldNotificationType::makeByType(int type) { return {type}; }

OldNotificationCenter::~OldNotificationCenter() = default;
void OldNotificationCenter::sendNotification(const std::wstring& title, const std::wstring&,
                                             const std::wstring& message, const std::wstring&, const std::string& id,
                                             OldNotificationType, bool) {
  AppLogMgr::appLog(AppLogMgr::eFailure, formatText(L"[Notification] %1%: %2% %3%", id, title, message));
}
}
