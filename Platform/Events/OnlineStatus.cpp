/*
 * Gives access to the current online status controller, supplies neutral answers for it, and
 * passes status events on to their sites. A controller made with the default constructor registers
 * itself in s_current and withdraws in its destructor; get() falls back to a permanent neutral
 * one, so callers need no null check.
 */
#include "Platform/Events/OnlineStatus.h"

namespace Qv {
constinit std::atomic<OnlineStatusController*> OnlineStatusController::s_current{nullptr};

// The newest controller takes over, and the one before it is not remembered.
OnlineStatusController::OnlineStatusController() { s_current = this; }
OnlineStatusController::~OnlineStatusController() {
  OnlineStatusController* self = this;
  // Clears the pointer only if it still names this object. If A and then B are made, ending A
  // leaves B current; ending B then leads get() to the neutral controller.
  s_current.compare_exchange_strong(self, nullptr);
}

OnlineStatusController* OnlineStatusController::get() {
  static auto* const neutral = new OnlineStatusController(Neutral{});
  OnlineStatusController* const current = s_current;
  return current ? current : neutral;
}

OnlineStatusController::EState OnlineStatusController::currentState() const { return eUnknown; }
void OnlineStatusController::goOnline(const ReasonInfo& reason, std::function<void(const ResultInfo&)> done) {
  // Despite the callback, nothing is deferred: done runs on the calling thread before this
  // returns, and it may be empty.
  const ResultInfo result = goOnline(reason);
  if (done) done(result);
}
OnlineStatusController::ResultInfo OnlineStatusController::goOnline(const ReasonInfo&) { return {}; }
OnlineStatusController::ResultInfo OnlineStatusController::goOffline(const ReasonInfo&, const ResultInfo&) {
  return {};
}
std::wstring OnlineStatusController::getScheduledMaintenanceTime() const { return {}; }
std::wstring OnlineStatusController::stateChangeReasonToString(const ReasonInfo& info) {
  switch (info.reason) {
    case eNoReason: return L"no reason";
    case eScheduledMaintenance: return L"scheduled maintenance";
  }
  // A reason without a case above shows its number, so 7 would read "reason 7".
  return L"reason " + std::to_wstring(info.reason);
}

void OnlineStatusEventSite::onlineStatusChanged(OnlineStatusChangeEvent*) {}
OnlineStatusEventSource::OnlineStatusEventSource() : EventSource("OnlineStatusEventSource", false) {}
OnlineStatusEventSource* OnlineStatusEventSource::get() {
  static auto* const source = new OnlineStatusEventSource;
  return source;
}
void OnlineStatusEventSource::subscribe(OnlineStatusEventSite* site) { EventSource::subscribe(site, nullptr); }
void OnlineStatusEventSource::unsubscribe(OnlineStatusEventSite* site) { EventSource::unsubscribe(site, nullptr); }
void OnlineStatusEventSource::fireOnlineStatusChanged(OnlineStatusChangeEvent* event) {
  fireToSites(*this, &OnlineStatusEventSite::onlineStatusChanged, event);
}

void CloudStatusEventSite::connectivityChanged(ConnectivityChangeEvent*) {}
void CloudStatusEventSite::immediateConnectivityChanged(ConnectivityChangeEvent*) {}
void CloudStatusEventSite::servicesStatusChanged(ServiceStatusChangeEvent*) {}
}
